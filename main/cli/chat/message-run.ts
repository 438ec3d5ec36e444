/** One message to a coding CLI that ends with its answer. It is stopped when it has been silent for a while. */
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { plainFailure } from '../../plain-failure.ts'
import { isUnknownSessionError } from '../cli-errors.ts'
import type { CliProcess } from '../processes/cli-process.ts'
import type { CliProcesses } from '../processes/cli-processes.ts'
import { SilenceWatch } from '../processes/silence-watch.ts'
import type { SentPrompt } from '../prompts/sent-prompt.ts'
import type { Exchange } from './exchange.ts'
import type { Conversation, MessageEnd, MessageProgram, PreparedMessage } from './message-program.ts'
import type { CliSendOptions } from './send-options.ts'

/** The end is for the whole run to tell, and a tab learns nothing from how a session begins. */
const NOT_SHOWN: readonly NormalizedEvent['type'][] = ['task_complete', 'error']

type Options = {
  program: MessageProgram
  cliProcesses: CliProcesses
  exchange: Exchange
  onEvent: (event: NormalizedEvent) => void
  onConversation: (id: string) => void
  log: (message: string) => void
}

export class MessageRun {
  readonly #options: Options
  #process: CliProcess | undefined
  #isStopped = false
  #isSilent = false
  #silence: SilenceWatch | undefined

  constructor(options: Options) {
    this.#options = options
  }

  get exchange(): Exchange {
    return this.#options.exchange
  }

  get isStopped(): boolean {
    return this.#isStopped
  }

  /** Also keeps a program from starting. */
  stop(): void {
    this.#isStopped = true
    this.#process?.stop()
  }

  /** Answers how it ended; null when it was stopped before it began. */
  async answer(
    path: string,
    conversation: Conversation,
    prompt: SentPrompt,
    options: CliSendOptions,
  ): Promise<MessageEnd | null> {
    const { program, log } = this.#options
    this.#silence = new SilenceWatch(() => {
      log(`timeout — killing ${program.name} process`)
      this.#isSilent = true
      this.#process?.stop()
    })
    try {
      // What a run that is repeated told of its own conversation was never kept.
      for (let { id } = conversation; ; ) {
        const message = await program.prepare({ ...conversation, id }, prompt, options)
        if (this.#isStopped) {
          message.cleanUp?.()
          return null
        }
        const end = await this.#runOnce(path, { ...conversation, id }, message)
        if (end === 'anew') id = null
        else if (end !== 'again') return end
      }
    } catch (error) {
      return { type: 'error', message: plainFailure(errorMessage(error)), isError: true }
    } finally {
      this.#silence.end()
    }
  }

  async #runOnce(
    path: string,
    { id, folder }: Conversation,
    message: PreparedMessage,
  ): Promise<MessageEnd | 'again' | 'anew'> {
    const { program, cliProcesses, exchange, log } = this.#options
    const { args, environment, input, translator } = message
    log(`spawning: ${program.name} ${args.join(' ')}`)
    const command = { program: path, args, folder, environment }
    this.#process = cliProcesses.start(`${program.name}-manager`, command, {
      onLine: (line) => {
        this.#report(message, translator.translate(line))
        this.#silence?.hear(translator)
      },
      onErrorLine: (line) => {
        log(`stderr: ${line}`)
        message.onErrorLine?.(line)
      },
    })
    this.#process.write(input)
    this.#process.endInput()
    const end = await this.#process.ended
    message.cleanUp?.()
    this.#report(message, translator.end())
    if (this.#isStopped) return completed(exchange.answer, translator.sessionId)
    if (this.#isSilent) {
      return {
        type: 'error',
        message: `${program.title} was stopped after 5 minutes without a sign of life.`,
        isError: true,
      }
    }
    // A conversation that was stopped before its first answer was perhaps never kept.
    const hasBegun = exchange.answer !== '' || translator.hasCalledTool
    if (id && end.exitCode !== 0 && !hasBegun && isUnknownSessionError(end.errorText)) return 'anew'
    return message.shallRepeat?.() ? 'again' : message.judge(end, exchange)
  }

  #report({ translator }: PreparedMessage, events: NormalizedEvent[]) {
    if (translator.sessionId) this.#options.onConversation(translator.sessionId)
    for (const event of events) {
      if (NOT_SHOWN.includes(event.type)) continue
      this.#options.exchange.add(event)
      if (!this.#isStopped) this.#options.onEvent(event) // the tab has ended its answer
    }
  }
}

export function completed(
  answer: string,
  conversationId: string | null,
): Extract<MessageEnd, { type: 'task_complete' }> {
  return {
    type: 'task_complete',
    result: answer || 'Task completed',
    costUsd: 0,
    durationMs: 0,
    numTurns: 1,
    usage: {},
    sessionId: conversationId ?? '',
  }
}
