/** What pages were told of the costs of calls. */
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/** The app saves them so often, and whenever it ends in order. */
const SAVED_EVERY_MS = 30_000
const LATEST = 300

export class BookedCosts {
  /** The entry's text, and when it was booked. */
  readonly #told = new Map<string, number>()

  async hear(page: Page): Promise<void> {
    for (const [entry, bookedAt] of await readCosts(page)) this.#told.set(entry, bookedAt)
  }

  /** After a start. `endedInOrder`: nothing may be missing. */
  async findFaults(page: Page, endedInOrder: boolean): Promise<string[]> {
    const told = [...this.#told].slice(-LATEST)
    const newest = told.at(-1)?.[1] ?? 0
    const found = new Map(await readCosts(page))
    const lost = told.filter(
      ([entry, bookedAt]) => !found.has(entry) && (endedInOrder || bookedAt < newest - 1.5 * SAVED_EVERY_MS),
    )
    for (const [entry] of told) if (!found.has(entry)) this.#told.delete(entry)
    return lost.length > 0 ? [`${lost.length} costs are lost, such as ${lost[0]![0]}`] : []
  }
}

async function readCosts(page: Page): Promise<[entry: string, bookedAt: number][]> {
  const entries = await page.evaluate((count) => tarvio.getUsageEntries(count), 2 * LATEST)
  return entries.map((entry) => [JSON.stringify(entry), entry.timestamp])
}
