/**
 * Where the pages' calls arrive. Each subsystem registers what it answers in a file beside its service; a channel has at
 * most one answer, so that two subsystems can never claim the same request unnoticed.
 */
import type { AppWindow, PageCalls } from '../../desktop/desktop-shell.ts'
import type { ChannelName } from '../../window-bridge/ipc.ts'
import type { MessageOn, RequestOn } from '../../window-bridge/messages.ts'
import { answerPlainly } from './answer-plainly.ts'
import { findFailureRecord } from './argument-failures.ts'
import { findArgumentFault } from './page-call-checks.ts'

type Reply<Call extends (...args: never[]) => unknown> = ReturnType<Call> | Promise<Awaited<ReturnType<Call>>>

/** Answers a request of the pages. What the answer throws is what the page's promise rejects with. */
export type AnswerRequest = <Channel extends ChannelName>(
  channel: Channel,
  answer: (...args: Parameters<RequestOn<Channel>>) => Reply<RequestOn<Channel>>,
) => void

/** The same for the few requests whose answer depends on the window that asks. */
export type AnswerWindowRequest = <Channel extends ChannelName>(
  channel: Channel,
  answer: (from: AppWindow, ...args: Parameters<RequestOn<Channel>>) => Reply<RequestOn<Channel>>,
) => void

export type ListenToPages = <Channel extends ChannelName>(
  channel: Channel,
  run: (from: AppWindow, ...args: MessageOn<Channel>) => void,
) => void

type StoredAnswer = (from: AppWindow, ...args: unknown[]) => unknown

export class PageCallRegistry implements PageCalls {
  readonly #answers = new Map<string, StoredAnswer>()
  readonly #listeners = new Map<string, StoredAnswer[]>()

  readonly answer: AnswerRequest = (channel, answer) => {
    this.#store(channel, (_from, ...args) => (answer as (...args: unknown[]) => unknown)(...args))
  }

  readonly answerWindow: AnswerWindowRequest = (channel, answer) => {
    this.#store(channel, answer as StoredAnswer)
  }

  readonly listen: ListenToPages = (channel, run) => {
    this.#listeners.set(channel, [...(this.#listeners.get(channel) ?? []), run as StoredAnswer])
  }

  /**
   * A page may have calls on their way when its window goes. They are not carried out: at a sign-out they would change what
   * belongs to the next account.
   */
  async request(from: AppWindow, channel: string, args: unknown[]): Promise<unknown> {
    if (from.gone) throw new Error('The window is closed')
    const answer = this.#answers.get(channel)
    if (!answer) throw new Error(`No handler registered for '${channel}'`)
    const fault = findArgumentFault(channel, args)
    if (fault) {
      const failure = findFailureRecord(channel, fault)
      if (failure) return failure
      throw new Error(fault)
    }
    return answerPlainly(channel, () => answer(from, ...args))
  }

  message(from: AppWindow, channel: string, args: unknown[]): void {
    const listeners = this.#listeners.get(channel)
    if (from.gone || !listeners) return
    const fault = findArgumentFault(channel, args)
    if (fault) console.error(`[window] ${fault}`)
    else for (const run of listeners) run(from, ...args)
  }

  #store(channel: string, answer: StoredAnswer) {
    if (this.#answers.has(channel)) throw new Error(`'${channel}' already has a handler`)
    this.#answers.set(channel, answer)
  }
}
