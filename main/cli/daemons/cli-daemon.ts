/**
 * Answers messages that come from outside the chat tabs with a coding CLI, one after the other. Each is a message of a thread, whose
 * conversation goes on.
 */
import type { EventOfType, NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { ExternalContext } from '../../engine/index.ts'
import { isConversationRefused } from '../cli-errors.ts'
import type { ExternalBridgeContext } from '../external-bridge-context.ts'
import type { CliThreads } from './cli-threads.ts'

export type DaemonMessage = {
  text: string
  /** Of the conversation outside. */
  threadKey?: string
  /** By which the CLI knows the conversation, for those who know it. */
  sessionId?: string
  externalContext?: ExternalContext
  /** Until then, others were being answered. */
  onTurn?: () => void
  /** Also for those tools of which no event tells. What was begun with one must not be done again by somebody else. */
  onToolCall?: () => void
}

/** What each CLI does in its own way. */
export interface DaemonProgram {
  readonly isAlive: boolean
  /**
   * Ends with a `task_complete`, an `error` or a `session_dead`, with the last also when it is stopped. A conversation that is gone
   * begins anew.
   */
  answer(
    message: Pick<DaemonMessage, 'text' | 'onToolCall'>,
    conversation: string | null,
    stopped: AbortSignal,
  ): AsyncIterable<NormalizedEvent>
  /** Ends what stays up between two messages. */
  stop?(): void
  /** For what stays up: its next message needs the tools of the services that are connected now. */
  notifyConnectorStateChanged?(): void
}

type Dependencies = {
  program: DaemonProgram
  threads: CliThreads
  externalBridgeContext: ExternalBridgeContext
}

type Send = { threadKey: string | undefined; stopped: AbortController }

export class CliDaemon {
  readonly #dependencies: Dependencies
  /** The first one is being answered. */
  readonly #sends: Send[] = []
  #turn = Promise.withResolvers<void>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  get isAlive(): boolean {
    return this.#dependencies.program.isAlive
  }

  async *send(message: DaemonMessage): AsyncGenerator<NormalizedEvent> {
    const { program, threads, externalBridgeContext } = this.#dependencies
    const { threadKey, sessionId, externalContext } = message
    const send = { threadKey, stopped: new AbortController() }
    const { signal } = send.stopped
    let release = () => {}
    this.#sends.push(send)
    try {
      while (this.#sends[0] !== send && !signal.aborted) await this.#turn.promise
      if (signal.aborted) return yield sessionDead(null, null)
      if (externalContext) {
        release = await externalBridgeContext.hold(externalContext)
        if (signal.aborted) return yield sessionDead(null, null)
      }
      message.onTurn?.()
      const conversation = sessionId ?? (threadKey ? threads.find(threadKey) : null)
      for await (const event of program.answer(message, conversation, signal)) {
        // What was stopped may belong to an account that has left.
        if (threadKey && !signal.aborted) {
          if (event.type === 'error' && isConversationRefused(event.message)) threads.save(threadKey, null)
          else if ('sessionId' in event && event.sessionId) threads.save(threadKey, event.sessionId)
        }
        yield event
      }
    } finally {
      release()
      this.#sends.splice(this.#sends.indexOf(send), 1)
      this.#passTurn()
    }
  }

  notifyConnectorStateChanged(): void {
    this.#dependencies.program.notifyConnectorStateChanged?.()
  }

  /** For one thread, or for all, also for what still waits for its turn. */
  stop(threadKey?: string): void {
    const isMeant = (send: Send) => threadKey === undefined || send.threadKey === threadKey
    const current = this.#sends[0]
    for (const send of this.#sends) if (isMeant(send)) send.stopped.abort()
    if (!current || isMeant(current)) this.#dependencies.program.stop?.()
    this.#passTurn()
  }

  #passTurn() {
    this.#turn.resolve()
    this.#turn = Promise.withResolvers()
  }
}

export function sessionDead(exitCode: number | null, signal: string | null): EventOfType<'session_dead'> {
  return { type: 'session_dead', exitCode, signal, stderrTail: [] }
}

export function isEnd({ type }: NormalizedEvent): boolean {
  return type === 'task_complete' || type === 'error' || type === 'session_dead'
}
