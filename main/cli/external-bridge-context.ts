import { rmSync } from 'node:fs'
import type { ExternalContext } from '../engine/external-context.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'

const LIFETIME_MS = 600_000

type Dependencies = { locateFile: () => string; now: () => number }

/** Tells what a coding CLI starts, such as its MCP servers, for which message from outside it works. */
export class ExternalBridgeContext {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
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
