import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { type ExternalContext, isExternalContext } from '../engine/external-context.ts'
import { readJsonFile } from '../files/read-json-file.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'

export const EXTERNAL_BRIDGE_CONTEXT_FILE = 'external-bridge-context.json'
const LIFETIME_MS = 600_000

type Dependencies = { locateFile: () => string; now: () => number }

/** Tells what a coding CLI starts, such as its MCP servers, for which message from outside it works. */
export class ExternalBridgeContext {
  readonly #dependencies: Dependencies
  #lastHold: Promise<void> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * There is one file, so messages of two people are answered one after the other, also by different CLIs: what one of them asks
   * for would otherwise reach the other. Answers the function that lets the next one go on.
   */
  async hold(context: ExternalContext): Promise<() => void> {
    const hold = Promise.withResolvers<void>()
    const before = this.#lastHold
    this.#lastHold = before.then(() => hold.promise)
    await before
    const release = () => {
      this.clearExternalBridgeContext()
      hold.resolve()
    }
    try {
      this.writeExternalBridgeContext(context)
      return release
    } catch (error) {
      release()
      throw error
    }
  }

  writeExternalBridgeContext({ connector, accountId, threadKey, sourceMessageId }: ExternalContext): void {
    const { locateFile, now } = this.#dependencies
    const content = { connector, accountId, threadKey, sourceMessageId, expiresAt: now() + LIFETIME_MS }
    writeFileAtomically(locateFile(), JSON.stringify(content), 0o600)
  }

  clearExternalBridgeContext(): void {
    rmSync(this.#dependencies.locateFile(), { force: true })
  }
}

/** For the programs that a CLI has started. null when it answers no message from outside. */
export function readExternalBridgeContext(tarvioRoot: string, now: number): ExternalContext | null {
  const file = readJsonFile(join(tarvioRoot, EXTERNAL_BRIDGE_CONTEXT_FILE))
  if (!file.ok || !isExternalContext(file.value)) return null
  const { connector, accountId, threadKey, sourceMessageId, expiresAt } = file.value as ExternalContext & {
    expiresAt?: number
  }
  if ((expiresAt ?? 0) < now) return null
  return { connector, accountId, threadKey, ...(sourceMessageId && { sourceMessageId }) }
}
