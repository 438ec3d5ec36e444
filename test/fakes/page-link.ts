/** Stands for the main process behind a page's bridge: it keeps what the page sends and answers what a test scripts. */
import type { PageLink } from '../../window-bridge/page-link.ts'

type Listener = (...args: unknown[]) => void
type Answer = (...args: unknown[]) => unknown

export class FakePageLink implements PageLink {
  readonly platform = 'linux'
  /** Requests and messages in the order they came, each as its channel and its arguments. */
  readonly sent: unknown[][] = []
  readonly #answers = new Map<string, Answer>()
  readonly #listeners = new Map<string, Set<Listener>>()

  answer(channel: string, answer: Answer): void {
    this.#answers.set(channel, answer)
  }

  push(channel: string, ...args: unknown[]): void {
    for (const run of this.#listeners.get(channel) ?? []) run(...args)
  }

  async request(channel: string, args: unknown[]): Promise<unknown> {
    this.sent.push([channel, ...args])
    const answer = this.#answers.get(channel)
    if (!answer) throw new Error(`No handler registered for '${channel}'`)
    return answer(...args)
  }

  message(channel: string, args: unknown[]): void {
    this.sent.push([channel, ...args])
  }

  on(channel: string, run: Listener): () => void {
    const listeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, listeners.add(run))
    return () => listeners.delete(run)
  }
}
