/**
 * The off-screen browsers of the agents. Each partition is a headless Chromium on a folder of its own, since one Chromium
 * process keeps several stores of cookies only with visible windows.
 */
import { createHash } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { AgentBrowser, BrowserHost } from '../../desktop-shell.ts'
import { PartitionBrowser } from './partition-browser.ts'

type Dependencies = {
  /** Answers the folder below which the partitions lie; asked whenever one is opened. */
  locateFolder: () => string
  findBrowser: () => string | null
}

export class AgentBrowsers implements BrowserHost {
  readonly #dependencies: Dependencies
  readonly #open = new Map<string, PartitionBrowser>()
  /** Partitions that are still saving or deleting their data; until then their folders refuse another process. */
  readonly #closing = new Map<string, Promise<void>>()
  #lastPageId = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  open(partition: string, { userAgent }: { userAgent: string }): AgentBrowser {
    if (this.#open.has(partition)) throw new Error(`The browser partition '${partition}' is already open`)
    const browser = new PartitionBrowser({
      folder: this.#locate(partition),
      folderFree: this.#closing.get(partition) ?? Promise.resolve(),
      findBrowser: this.#dependencies.findBrowser,
      userAgent,
      nextPageId: () => ++this.#lastPageId,
    })
    this.#open.set(partition, browser)
    return {
      newPage: (options) => browser.newPage(options),
      close: () => {
        if (this.#open.get(partition) === browser) this.#close(partition, browser)
      },
    }
  }

  remove(partition: string): Promise<void> {
    const folder = this.#locate(partition)
    const closed = this.#closing.get(partition) ?? Promise.resolve()
    const removal = closed.then(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
    this.#waitFor(
      partition,
      removal.catch(() => {}),
    )
    return removal
  }

  /** Resolves when every partition has saved its data. */
  async close(): Promise<void> {
    for (const [partition, browser] of this.#open) this.#close(partition, browser)
    await Promise.all(this.#closing.values())
  }

  #close(partition: string, browser: PartitionBrowser) {
    this.#open.delete(partition)
    this.#waitFor(partition, browser.close())
  }

  #waitFor(partition: string, end: Promise<void>) {
    const closing = end.finally(() => {
      if (this.#closing.get(partition) === closing) this.#closing.delete(partition)
    })
    this.#closing.set(partition, closing)
  }

  #locate(partition: string): string {
    return join(this.#dependencies.locateFolder(), folderNameOf(partition))
  }
}

/** Partition names hold ids from outside and characters that some systems refuse in a file name. */
function folderNameOf(partition: string): string {
  return createHash('sha256').update(partition).digest('hex').slice(0, 32)
}
