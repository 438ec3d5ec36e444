/** Codex and Gemini run once for each message from outside and then end. */
import { setTimeout as wait } from 'node:timers/promises'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { isUnknownSessionError } from '../cli-errors.ts'
import type { CliRunTranslator } from '../output/cli-line.ts'
import type { CliProcess } from '../processes/cli-process.ts'
import type { CliProcesses } from '../processes/cli-processes.ts'
import { SilenceWatch } from '../processes/silence-watch.ts'
import { type DaemonMessage, type DaemonProgram, isEnd, sessionDead } from './cli-daemon.ts'
import { EventQueue } from './event-queue.ts'

/** For a program that has answered and still saves the conversation. */
const END_TIMEOUT_MS = 2_000

export type DaemonRun = {
  args: string[]
  environment: NodeJS.ProcessEnv
  /** Stands on the program's standard input. */
  input: string
  translator: Pick<CliRunTranslator, 'translate' | 'end' | 'hasCalledTool' | 'isToolAtWork'>
}

type Dependencies = {
  name: string
  programs: LocalPrograms
  cliProcesses: CliProcesses
  homeFolder: string
  /** Answers what the user has to do first, where that is so. */
  prepare: (text: string, conversation: string | null) => DaemonRun | string
  log: (message: string) => void
}

export class RunDaemonProgram implements DaemonProgram {
  readonly #dependencies: Dependencies
  /** The program was there when it was last looked for. */
  isAlive = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async *answer(
    message: Pick<DaemonMessage, 'text' | 'onToolCall'>,
    conversation: string | null,
    stopped: AbortSignal,
  ): AsyncGenerator<NormalizedEvent> {
    const { name, programs, prepare } = this.#dependencies
    const path = await programs.findWithLoginShell(name)
    this.isAlive = path !== null
    if (!path) return yield failure(`${name.replace(/^./, (first) => first.toUpperCase())} binary not found`)
    const run = prepare(message.text, conversation)
    if (typeof run === 'string') return yield failure(run)
    if (stopped.aborted) return yield sessionDead(null, null)

    const events = new EventQueue<NormalizedEvent>()
    const process = this.#start(path, run, events, stopped, () => silence.hear(run.translator))
    const silence = new SilenceWatch(() => process.stop())
    const stop = () => process.stop()
    stopped.addEventListener('abort', stop)
    try {
      for (let hasBegun = false; ; hasBegun = true) {
        const event = await events.take()
        if (run.translator.hasCalledTool) message.onToolCall?.()
        if (conversation && !hasBegun && isEnd(event) && isUnknownSessionError((await process.ended).errorText)) break
        yield event
        if (isEnd(event)) return
      }
    } finally {
      silence.end()
      stopped.removeEventListener('abort', stop)
      await Promise.race([process.ended, wait(END_TIMEOUT_MS, undefined, { ref: false })])
      process.stop()
    }
    yield* this.answer(message, null, stopped)
  }

  #start(
    path: string,
    run: DaemonRun,
    events: EventQueue<NormalizedEvent>,
    stopped: AbortSignal,
    onLineRead: () => void,
  ): CliProcess {
    const { name, cliProcesses, homeFolder, log } = this.#dependencies
    const { args, environment, input, translator } = run
    const pushAll = (translated: NormalizedEvent[]) => {
      for (const event of translated) events.push(event)
    }
    log(`[${name}-daemon] spawning: ${name} ${args.join(' ')}`)
    const process = cliProcesses.start(
      `${name}-daemon`,
      { program: path, args, environment, folder: homeFolder },
      {
        onLine: (line) => {
          pushAll(translator.translate(line))
          onLineRead()
        },
        onErrorLine: (line) => log(`[${name}-daemon] stderr: ${line}`),
      },
    )
    process.write(input)
    process.endInput()
    process.ended.then(({ exitCode, signal, startFailure }) => {
      if (startFailure) events.push(failure(`${name} spawn error: ${startFailure}`))
      else if (!stopped.aborted) pushAll(translator.end())
      events.push(sessionDead(exitCode, signal))
    })
    return process
  }
}

function failure(message: string): NormalizedEvent {
  return { type: 'error', message, isError: true }
}
