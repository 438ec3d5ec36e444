import { errorMessage } from '../../window-bridge/result.ts'
import type { CliDaemon } from '../cli/daemons/cli-daemon.ts'
import type { ExternalContext } from '../engine/index.ts'
import { withoutQuotedFiles } from '../model-text/quoted-text.ts'

type Daemon = Pick<CliDaemon, 'send' | 'stop'>

type Dependencies = {
  claudeDaemon: Daemon
  codexDaemon: Daemon
  geminiDaemon: Daemon
  log: (message: string) => void
}

/** `brokeOff`: it failed after it had used tools, so nobody else may carry the message out again. */
export type CliAnswer = { text: string; brokeOff?: true }

/** Lets messages that arrive from outside channels be answered by a coding CLI on this computer. */
export class CliDispatcher {
  readonly #daemons: Map<string, Daemon>
  readonly #log: (message: string) => void

  constructor({ claudeDaemon, codexDaemon, geminiDaemon, log }: Dependencies) {
    this.#daemons = new Map([
      ['claude-code', claudeDaemon],
      ['codex', codexDaemon],
      ['gemini-cli', geminiDaemon],
      ['gemini', geminiDaemon],
    ])
    this.#log = log
  }

  isCliModel(model: string): boolean {
    return this.#daemons.has(model)
  }

  /** Null when the CLI did nothing: it neither said anything nor used a tool. */
  async send(
    model: string,
    prompt: string,
    threadKey: string,
    externalContext: ExternalContext,
    onTurn?: () => void,
  ): Promise<CliAnswer | null> {
    const daemon = this.#daemons.get(model)
    if (!daemon) return null
    let text = ''
    const results: string[] = []
    let hasUsedTools = false
    const onToolCall = () => {
      hasUsedTools = true
    }
    try {
      for await (const event of daemon.send({ text: prompt, threadKey, externalContext, onTurn, onToolCall })) {
        if (event.type === 'text_chunk') text += event.text
        if (event.type === 'tool_call_complete' && event.result) results.push(event.result)
        if (event.type === 'error') throw new Error(event.message)
        if (event.type === 'session_dead') throw new Error(`it ended with ${event.signal ?? `code ${event.exitCode}`}`)
      }
    } catch (error) {
      this.#log(`[external-bridge] CLI dispatch (${model}) failed: ${errorMessage(error)}`)
      return hasUsedTools ? { text: '', brokeOff: true } : null
    }
    return text.trim() || hasUsedTools ? { text: withoutQuotedFiles(text, results) } : null
  }

  /** Only for this thread: others may be waiting, or being answered. */
  abort(model: string, threadKey: string): void {
    this.#log(`[external-bridge] aborting stalled CLI dispatch (${model})`)
    this.#daemons.get(model)?.stop(threadKey)
  }
}
