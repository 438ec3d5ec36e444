import { errorMessage } from '../../window-bridge/result.ts'

/** One answer of a coding CLI that stays warm between messages. */
export interface CliDaemon {
  send(prompt: string, threadKey: string, externalContext: unknown): AsyncIterable<{ type: string; text?: string }>
  stop(): void
}

type Dependencies = {
  claudeDaemon: CliDaemon
  codexDaemon: CliDaemon
  geminiDaemon: CliDaemon
  log: (message: string) => void
}

/** Lets messages that arrive from outside channels be answered by a coding CLI on this computer. */
export class CliDispatcher {
  readonly #daemons: Map<string, CliDaemon>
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

  /** Null when the CLI failed or said nothing. */
  async send(
    model: string,
    prompt: string,
    threadKey: string,
    externalContext: unknown,
  ): Promise<{ text: string } | null> {
    const daemon = this.#daemons.get(model)
    if (!daemon) return null
    let text = ''
    try {
      for await (const event of daemon.send(prompt, threadKey, externalContext)) {
        if (event.type === 'text_chunk') text += event.text ?? ''
      }
    } catch (error) {
      this.#log(`[external-bridge] CLI dispatch (${model}) failed: ${errorMessage(error)}`)
      return null
    }
    return text.trim() ? { text } : null
  }

  abort(model: string): void {
    this.#log(`[external-bridge] aborting stalled CLI dispatch (${model})`)
    this.#daemons.get(model)?.stop()
  }
}
