import { isNumber, recordOf } from '../../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../../files/json-record-file.ts'
import type { CliTokenUsage } from '../output/cli-token-usage.ts'

const isUsage = recordOf<CliTokenUsage>({ inputTokens: isNumber, outputTokens: isNumber, cachedInputTokens: isNumber })

/** Codex counts the tokens of a whole thread. What a thread had used before tells what a run has used. */
export class CodexThreadUsage {
  readonly #file: JsonRecordFile

  constructor(file: JsonRecordFile) {
    this.#file = file
  }

  read(threadId: string): CliTokenUsage | undefined {
    const usage = this.#file.read()[threadId]
    return isUsage(usage) ? usage : undefined
  }

  keep(threadId: string, usage: CliTokenUsage): void {
    this.#file.updateIfPossible({ [threadId]: usage })
  }
}
