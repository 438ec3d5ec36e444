/** The marketplace of connectors with few and with very many apps, and the app's start with a worker that takes its time. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import { json, startOutside } from '../test/fakes/outside.ts'
import { type Figure, medianOf } from './figure.ts'
import { withCleanup } from './with-cleanup.ts'

const FEW = 60
const MANY = 3_000
const REST_MS = 4_000
const SLOW_MS = 8_000
const ROUNDS = 3

export async function measure(): Promise<Figure[]> {
  setUp()
  const many = await inApp({ apps: MANY }, useMarketplace)
  const few = await inApp({ apps: FEW }, useMarketplace)
  const starts = { slow: [] as number[], quick: [] as number[] }
  // Slow and quick starts alternate, so a machine that gets slower or faster meanwhile affects
  // both medians.
  for (let round = 0; round < ROUNDS; round++) {
    starts.slow.push(await inApp({ apps: FEW, pause: SLOW_MS }, timeStart))
    starts.quick.push(await inApp({ apps: FEW }, timeStart))
  }
  const compare = (figure: string, of: keyof typeof many): Figure => ({
    figure: `${figure} with ${MANY} apps`,
    measured: many[of],
    yardstick: `with ${FEW}`,
    yardstickMeasured: few[of],
  })
  return [
    compare('the marketplace of connectors shows its first cards', 'shown'),
    compare('longest pause of the page meanwhile and until all cards are drawn', 'drawing'),
    compare('longest pause while one types a search and clears it', 'searching'),
    {
      figure: `the chat stands after a start with a worker that answers after ${SLOW_MS / 1_000} s`,
      measured: medianOf(starts.slow),
      yardstick: 'with one that answers at once',
      yardstickMeasured: medianOf(starts.quick),
    },
  ]
}

type Worker = { apps: number; pause?: number }

/**
 * startedAt is taken just before the launch, on the clock of this process. timeStart needs it;
 * useMarketplace takes its times inside the page and leaves it out.
 */
type Look<Seen> = (page: Page, startedAt: number) => Promise<Seen>

/**
 * Every call gets its own service and its own device, so no list kept from an earlier run can
 * shorten the next one.
 */
async function inApp<Seen>({ apps, pause = 0 }: Worker, look: Look<Seen>): Promise<Seen> {
  return withCleanup(async (context) => {
    const outside = await startOutside()
    context.after(outside.stop)
    const items = Array.from({ length: apps }, (_, at) => ({
      name_slug: `app_${at}`,
      name: `App ${at}`,
      img_src: `${outside.base}/picture`,
    }))
    // Both lists wait for the same pause before they answer. There are no accounts, so the
    // marketplace has apps to offer but none that is connected.
    for (const [list, answer] of Object.entries({ apps: { items }, accounts: { items: [] } })) {
      outside.on(`GET worker/pipedream/${list}`, async (call, response) => {
        await wait(pause)
        await json(answer)(call, response)
      })
    }
    const device = new Device(context)
    device.signIn()
    const startedAt = performance.now()
    device.launch([], { TARVIO_WORKER_URL: `${outside.base}/worker`, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
    return await look(await findWindow(context, '/'), startedAt)
  })
}

async function timeStart(page: Page, startedAt: number) {
  await page.getByRole('textbox', { name: 'Message' }).waitFor()
  return performance.now() - startedAt
}

async function useMarketplace(page: Page) {
  await wait(REST_MS) // the app's own work after its start
  await page.getByRole('button', { name: 'Open connectors' }).click()
  // Measures how long the page is blocked. Each message waits for its turn in the page's event
  // loop, and the next is sent 5 ms later, so a free page gives gaps of about 5 ms and a task of
  // 80 ms gives one of at least 80. The outer braces keep `before` and the ports local, while
  // `pauses` is global because later calls read it.
  await page.evaluate(`{
    globalThis.pauses = []
    let before = performance.now()
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      const now = performance.now()
      pauses.push(now - before)
      before = now
      setTimeout(() => port2.postMessage(0), 5)
    }
    port2.postMessage(0)
  }`)
  await page.locator('.kit-popover-footer button').waitFor()
  // splice(0) returns the gaps and empties the list, so each call covers the time since the one
  // before. medianOf gets a single number here and just puts it into the form of a figure.
  const longestPause = async () => medianOf([Math.max(...(await page.evaluate<number[]>('pauses.splice(0)')))])
  // The click and the clock are both in the page, so the connection to the browser adds nothing.
  // The first look comes right after the click and the others once per frame.
  const shown = await page.evaluate<number>(`new Promise((resolve) => {
    const startedAt = performance.now()
    document.querySelector('.kit-popover-footer button').click()
    const look = () => {
      if (document.querySelector('[aria-label="Browse all tools"] .kit-card')) resolve(performance.now() - startedAt)
      else requestAnimationFrame(look)
    }
    look()
  })`)
  // Cards may still be drawn after the first is there; the rest gives them time to fall into the
  // pause that is read next.
  await wait(REST_MS)
  const drawing = await longestPause()
  await page.getByPlaceholder('Search integrations…').pressSequentially('app 1', { delay: 120 })
  // One Backspace for each of the five characters typed, so the search ends empty and the full
  // list has to be drawn again.
  for (const _letter of 'app 1') await page.keyboard.press('Backspace', { delay: 60 })
  await wait(REST_MS)
  // Only the last pause is still to be read: it covers typing, clearing and the rest after them.
  return { shown: medianOf([shown]), drawing, searching: await longestPause() }
}
