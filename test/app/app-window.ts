/** The windows of an app that was started with `TARVIO_DEVTOOLS_PORT`, as a test drives them. */
import type { TestContext } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'

export const DEVTOOLS_PORT = 9_333
const LONGEST_WAIT_MS = 20_000

/** Waits until this is the app's only window. */
export async function findWindow(t: TestContext, address: string): Promise<Page> {
  const deadline = Date.now() + LONGEST_WAIT_MS
  let seen: string[] = []
  while (Date.now() < deadline) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${DEVTOOLS_PORT}`).catch(() => null)
    const pages = browser?.contexts().flatMap((context) => context.pages()) ?? []
    seen = pages.map((page) => page.url())
    if (browser && seen.length === 1 && seen[0] === `http://tarvio.localhost${address}`) {
      t.after(() => browser.close())
      return pages[0]!
    }
    await browser?.close()
    await wait(100)
  }
  throw new Error(`The window ${address} never opened; there were ${seen.join(', ') || 'none'}`)
}
