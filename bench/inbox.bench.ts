/** The inbox as its user sees it, when many agents have worked for a long time. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import { type Figure, medianOf } from './figure.ts'
import { withCleanup } from './with-cleanup.ts'

/**
 * The titles of the figures spell out 5,000, and so does MARK_MANY, so a new number here has to be
 * carried into those places by hand.
 */
const DELIVERIES = 5_000
const LISTED = 500
const ROUNDS = 5

/**
 * Works in two stages on one running app: first with a thread for each delivery, then with a
 * rewritten file in which the 500 newest share one thread, so that a single dismissal concerns
 * them together.
 */
export async function measure(): Promise<Figure[]> {
  setUp()
  return withCleanup(async (context) => {
    const device = new Device(context)
    device.signIn()
    const folder = join(device.home, '.tarvio/users/user_1')
    fill(folder, (age) => age)
    device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
    const page = await findWindow(context, '/')
    await page.getByRole('button', { name: 'Agent Dashboard' }).click()
    // Goes to the agents first, since rows left from the round before would end the wait of
    // UNTIL_LISTED at once.
    const openInbox = async () => {
      await page.getByRole('button', { name: 'Agents', exact: true }).click()
      return time(page, `document.querySelector('[aria-label="Deliveries"]').click(); ${UNTIL_LISTED}`)
    }
    const times = { opening: [] as number[], listing: [] as number[], deleting: [] as number[] }
    for (let round = 0; round < ROUNDS; round++) {
      times.opening.push(await openInbox())
      times.listing.push(await time(page, 'await tarvio.listDeliveries({ archived: false })'))
      // Ids equal ages, so the rounds delete 4999, 4998 and so on down to 4995, the oldest. The
      // ids 0 to 499 stay untouched for the deletion below.
      times.deleting.push(await time(page, `await tarvio.deleteDelivery('${DELIVERIES - 1 - round}')`))
    }
    // The requests are sent without waiting for one another, and the time runs until the last has
    // been answered.
    const deletingAll = await time(
      page,
      `const ids = Array.from({ length: ${LISTED} }, (_, id) => String(id))
       await Promise.all(ids.map((id) => tarvio.deleteDelivery(id)))`,
    )

    // Ages 0 to 499 get thread 0, while age 500 keeps thread 500. The whole file is written anew,
    // so the deliveries deleted above are in it again.
    fill(folder, (age) => (age < LISTED ? 0 : age))
    await page.evaluate(MARK_MANY)
    await openInbox()
    await page.locator('.thread-row').first().hover()
    // The clock stops as soon as click() returns, so what counts is the work done synchronously in
    // the handlers, not what they leave for later.
    const dismissing = await time(page, `document.querySelector('[aria-label="Dismiss thread"]').click()`)
    const marking = await time(page, MARK_MANY)
    return [
      {
        figure: `opening the inbox with ${LISTED} deliveries`,
        measured: medianOf(times.opening),
        yardstick: 'the bare request',
        yardstickMeasured: medianOf(times.listing),
      },
      {
        figure: `deleting ${LISTED} of 5,000 deliveries`,
        measured: medianOf([deletingAll]),
        yardstick: 'deleting one',
        yardstickMeasured: medianOf(times.deleting),
      },
      {
        figure: `dismissing a thread of ${LISTED} deliveries, when the page holds 5,000 marks`,
        measured: medianOf([dismissing]),
        yardstick: 'writing the marks once',
        yardstickMeasured: medianOf([marking]),
      },
    ]
  })
}

/**
 * Runs the script inside an async function of the page, so it may use await, and the way between
 * this process and the page is not counted. The script must not declare startedAt itself.
 */
const time = (page: Page, script: string) =>
  page.evaluate<number>(`(async () => {
    const startedAt = performance.now()
    ${script}
    return performance.now() - startedAt
  })()`)

/**
 * Looks before it waits, then once per frame. It has no time limit of its own.
 */
const UNTIL_LISTED = `while (!document.querySelector('.thread-row')) await new Promise(requestAnimationFrame)`
/**
 * Replaces the whole entry with marks numbered 1 to 5,000. Their keys are random, so they match no
 * thread id that fill writes.
 */
const MARK_MANY = `localStorage.setItem(
  'tarvio-delivery-dismissed-map',
  JSON.stringify(Object.fromEntries(Array.from({ length: 5_000 }, (_, mark) => [crypto.randomUUID(), mark + 1]))),
)`

/** The newest first, each in the thread that `threadOf` gives it. */
function fill(folder: string, threadOf: (age: number) => number) {
  // 60 characters repeated 70 times make 4,200. A record holds them twice, in body and in content.
  const body = 'All is **well**, as [the report](https://example.com) says. '.repeat(70)
  const now = Date.now()
  const lines = Array.from({ length: DELIVERIES }, (_, age) => {
    const texts = { title: `Report ${age}`, body, content: `Report ${age}\n\n${body}` }
    const record = { id: `${age}`, agentId: `agent-${age % 20}`, agentName: 'Ann', ...texts, timestamp: now - age }
    return `${JSON.stringify({ ...record, threadId: `${threadOf(age)}`, sender: 'agent', archived: false })}\n`
  })
  mkdirSync(folder, { recursive: true })
  // The lines were made from the newest to the oldest. Reversed, the file ends with the newest, as
  // if deliveries had been appended over time.
  writeFileSync(join(folder, 'deliveries.jsonl'), lines.reverse().join(''))
}
