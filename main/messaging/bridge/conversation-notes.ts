import { disarmAttachmentMarkers } from '../../../window-bridge/attachment-markers.ts'
import { subjectsOf } from '../../../window-bridge/public-text.ts'
import { cutText } from '../../cut-text.ts'
import { withoutSpeakers } from '../../model-text/quoted.ts'

const MAX_EXCHANGES = 10
const MAX_TEXT_LENGTH = 2_000

/** What the bridge remembers of a conversation while the app runs. */
export class ConversationNotes {
  /** What was written about: the answer to "Since when?" may speak of it, too. */
  readonly subjects = new Set<number>()
  readonly #exchanges: { partner: string; text: string }[] = []

  noteQuestion(text: string): void {
    for (const subject of subjectsOf([text])) this.subjects.add(subject)
  }

  noteAnswer(partner: string, question: string, answer: string): void {
    const write = (text: string) =>
      withoutSpeakers(disarmAttachmentMarkers(cutText(text, MAX_TEXT_LENGTH), () => false))
    this.#exchanges.push({ partner, text: `User: ${write(question)}\n\nAssistant: ${write(answer)}` })
    this.#exchanges.splice(0, this.#exchanges.length - MAX_EXCHANGES)
  }

  /** Each partner knows only what it has answered itself, and a "yes" may be meant for another one. */
  newsFor(partner: string): string[] {
    const last = this.#exchanges.findLastIndex((exchange) => exchange.partner === partner)
    return this.#exchanges.slice(last + 1).map(({ text }) => text)
  }
}
