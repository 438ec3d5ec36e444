/** The windows of an app that was started with `TARVIO_DEVTOOLS_PORT`, as a test drives them. */
import { setTimeout as wait } from 'node:timers/promises'
import { chromium, type Locator, type Page } from 'playwright-core'
import { cutIntoPieces } from '../../desktop/chromium/text-pieces.ts'
import { type Cleanup, MAX_WAIT_MS } from './device.ts'

export const DEVTOOLS_PORT = 9_333

/**
 * Waits until this is the app's only window, or one of these. Escape in the message field hides it where nobody sees it: its
 * page still takes itself to be visible then, but draws only one frame a second.
 */
export async function findWindow(t: Cleanup, ...addresses: string[]): Promise<Page> {
  const deadline = Date.now() + MAX_WAIT_MS
  let seen: string[] = []
  while (Date.now() < deadline) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${DEVTOOLS_PORT}`).catch(() => null)
    const pages = browser?.contexts().flatMap((context) => context.pages()) ?? []
    seen = pages.map((page) => page.url())
    if (browser && seen.length === 1 && addresses.some((address) => seen[0] === `http://tarvio.localhost${address}`)) {
      t.after(() => browser.close())
      pages[0]!.setDefaultTimeout(MAX_WAIT_MS)
      return pages[0]!
    }
    await browser?.close()
    await wait(100)
  }
  throw new Error(`The window ${addresses.join(' or ')} never opened; there were ${seen.join(', ') || 'none'}`)
}

/** As a finger does on a touch screen. */
export async function tap(target: Locator) {
  await target.waitFor()
  const { x, y, width, height } = (await target.boundingBox())!
  const devtools = await target.page().context().newCDPSession(target.page())
  const touchPoints = [{ x: x + width / 2, y: y + height / 2 }]
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
}

/** What the page sends to the main process from now on. */
export async function hearPage(page: Page): Promise<() => Promise<{ channel: string; args: unknown[] }[]>> {
  await page.evaluate(`{
    globalThis.calls = []
    const dispatch = document.dispatchEvent
    document.dispatchEvent = function (event) {
      if (typeof event.detail === 'string') calls.push(event.detail)
      return dispatch.call(this, event)
    }
  }`)
  return async () => ((await page.evaluate('calls.splice(0)')) as string[]).map((call) => JSON.parse(call))
}

/** Gives the page what the main process could push. */
export async function pushToPage(page: Page, channel: string, ...args: unknown[]) {
  const { push, end } = await openPushes(page)
  await push(channel, ...args)
  await end()
}

/** For many pushes in a short time. */
export async function openPushes(page: Page) {
  const devtools = await page.context().newCDPSession(page)
  const worlds: { id: number; name: string }[] = []
  devtools.on('Runtime.executionContextCreated', ({ context }) => worlds.push(context))
  await devtools.send('Runtime.enable')
  const contextId = worlds.find(({ name }) => name === 'tarvio-host')!.id
  return {
    async push(channel: string, ...args: unknown[]) {
      for (const piece of cutIntoPieces(JSON.stringify([{ channel, args }]))) {
        const expression = `receiveFromApp(${JSON.stringify(piece)})`
        const { exceptionDetails } = await devtools.send('Runtime.evaluate', { contextId, expression })
        if (exceptionDetails) throw new Error(`'${channel}' did not reach the page: ${exceptionDetails.text}`)
      }
    },
    end: () => devtools.detach(),
  }
}
