/**
 * What pages ask, say or want in windows of the browser's own, such as dialogs. Nobody sees those here: they are answered at once,
 * and both the agent and the user who looks on are told.
 */
import { cutText } from '../../cut-text.ts'
import type { Dialog } from './browser-tab.ts'

const MAX_UNTOLD = 3
const MAX_LENGTH = 300
const SHOWN_MS = 15_000
/** Until then, a second click is only the other half of a double click. */
const READING_MS = 1_500
const VALID_MS = 60_000
const INPUT_MS = 5_000

export class PageNotices {
  #untold: string[] = []
  #latest = { text: '', at: 0 }
  /** Whether something is really wanted, which was answered no. The time is 0 where the agent was asked. */
  #declined = { question: '', toldUserAt: 0 }
  #userActedAt = 0

  // ---- what happens

  noteDialog(dialog: Dialog, wasAccepted: boolean): void {
    this.note(describeDialog(dialog, wasAccepted))
    if (dialog.type !== 'confirm' || wasAccepted) return
    this.#declined = { question: quote(dialog.message), toldUserAt: this.#isUserAtWork ? Date.now() : 0 }
    if (this.#isUserAtWork) this.#latest.text += ' For yes, do the same again.'
  }

  noteDownload(url: string): void {
    this.note(`The page offered a file to download, which is refused here: ${cutText(url, MAX_LENGTH)}`)
  }

  noteUpload(): void {
    this.note('The page asked for a file, and got none: none can be chosen here.')
  }

  note(text: string): void {
    this.#untold = [...this.#untold, text].slice(-MAX_UNTOLD)
    this.#latest = { text, at: Date.now() }
  }

  noteUserInput(): void {
    this.#userActedAt = Date.now()
  }

  // ---- for the agent

  beginAction(): void {
    this.#declined = { question: '', toldUserAt: 0 }
    this.#userActedAt = 0
  }

  takeUntold(): string[] {
    return this.#untold.splice(0)
  }

  /** What the page has asked over the agent's last action, and was answered no. */
  get declinedQuestion(): string {
    return this.#declined.question
  }

  // ---- for the user

  get latest(): string {
    return Date.now() - this.#latest.at < SHOWN_MS ? this.#latest.text : ''
  }

  /** The user has read what the page asks, and does the same again. */
  isConfirmedByUser({ message }: Dialog): boolean {
    const { question, toldUserAt } = this.#declined
    const since = Date.now() - toldUserAt
    return this.#isUserAtWork && question === quote(message) && since > READING_MS && since < VALID_MS
  }

  get #isUserAtWork(): boolean {
    return Date.now() - this.#userActedAt < INPUT_MS
  }
}

function describeDialog({ type, message }: Dialog, wasAccepted: boolean): string {
  if (type === 'alert') return `The page said: ${quote(message)}`
  if (type === 'beforeunload') return 'The page asked whether to leave it, and was answered yes.'
  return `The page asked: ${quote(message)}, and was answered ${wasAccepted ? 'yes' : 'no'}.`
}

const quote = (message: string) => JSON.stringify(cutText(message, MAX_LENGTH))
