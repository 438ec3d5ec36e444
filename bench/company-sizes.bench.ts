/** The whole app of somebody with few and with many agents: what must not grow with each of them. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import { findProcess } from '../test/endurance/left-behind.ts'
import { type Figure, medianOf } from './figure.ts'
import { FIRST_START_IS_DONE, storeCompany } from './org-board.bench.ts'
import { withCleanup } from './with-cleanup.ts'
import { familyOf, workOf } from './work-of.ts'

/**
 * FEW becomes 10 and MORE the other three sizes, each of which is compared with FEW.
 */
const [FEW, ...MORE] = [10, 100, 1_000, 10_000] as const
/**
 * Divisions are rounded up, so the smallest company still has one: 10 agents give 1 division, 100
 * give 2 and 10,000 give 200.
 */
const AGENTS_FOR_DIVISION = 50
const CHANGES = 5
/** Faster ones are joined, so that pages don't do nothing else. */
const BETWEEN_CHANGES_MS = 2_000
const IDLE_AFTER_MS = 10_000
const IDLE_MS = 10_000

export async function measure(): Promise<Figure[]> {
  setUp()
  // Measured once and used as the yardstick of every larger company.
  const few = await measureCompany(FEW)
  const figures: Figure[] = []
  for (const agents of MORE) {
    for (const [figure, measured] of Object.entries(await measureCompany(agents))) {
      // The names of the figures depend on the platform and not on the size, so each name found
      // for a larger company is in `few` too.
      const yardstickMeasured = few[figure]!
      figures.push({
        figure: `${figure}, with ${agents} agents`,
        measured,
        yardstick: `with ${FEW}`,
        yardstickMeasured,
      })
    }
  }
  return figures
}

async function measureCompany(agents: number): Promise<Record<string, string>> {
  return withCleanup(async (context) => {
    const device = new Device(context)
    device.signIn()
    storeCompany(device.home, { agents, divisions: Math.ceil(agents / AGENTS_FOR_DIVISION) })
    const launch = async () => {
      const startedAt = performance.now()
      const app = device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
      const page = await findWindow(context, '/')
      await page.getByLabel('Message', { exact: true }).waitFor()
      return { app, page, time: performance.now() - startedAt }
    }
    // The first start on a new device does work that later ones don't repeat. It is awaited
    // through the log and its time is dropped; the second launch gives the figures.
    const first = await launch()
    await device.waitForLog(FIRST_START_IS_DONE)
    await first.app.terminate()
    const { page, time } = await launch()
    // Taken before anything is clicked, so the Agents page isn't open yet. On other platforms the
    // two idle figures are left out for every size.
    const idle = process.platform === 'linux' ? await measureIdleApp(findProcess(device.home, 'main/index.')!) : {}
    const openedAt = performance.now()
    await page.getByRole('button', { name: 'Agent Dashboard' }).click()
    await page.getByRole('button', { name: 'Agents', exact: true }).click()
    await page.locator('tbody tr').first().waitFor()
    // The properties are evaluated from top to bottom: the time for opening the page is read
    // before timeChanges begins. Moved below it, it would include all the changes and their waits.
    return {
      'start to a usable chat': medianOf([time]),
      'opening the Agents page': medianOf([performance.now() - openedAt]),
      'a change of an agent until the page shows it': medianOf(await timeChanges(page)),
      ...idle,
    }
  })
}

/** Of the agent that the table shows first. */
function timeChanges(page: Page): Promise<number[]> {
  // The code is a string, in which the two constants are filled in before it reaches the page.
  // agent.name keeps its first value, so the names are `Ann (0)`, `Ann (1)` and so on. Each is new
  // to the table, and the loop can't end on the text of an earlier round. The clock covers the
  // update and the drawing, checked once per frame, but not the pause after it.
  return page.evaluate(`(async () => {
    const shown = () => document.querySelector('tbody').textContent
    const agent = (await tarvio.listAgents()).find(({ name }) => shown().includes(name))
    const times = []
    for (let round = 0; round < ${CHANGES}; round++) {
      const startedAt = performance.now()
      const name = agent.name + ' (' + round + ')'
      await tarvio.updateAgent(agent.id, { name })
      while (!shown().includes(name)) await new Promise(requestAnimationFrame)
      times.push(performance.now() - startedAt)
      await new Promise((next) => setTimeout(next, ${BETWEEN_CHANGES_MS}))
    }
    return times
  })()`)
}

async function measureIdleApp(pid: number): Promise<Record<string, string>> {
  // Lets the work after the start die down before the idle time is measured.
  await wait(IDLE_AFTER_MS)
  // The memory is read after the processor time has been observed for IDLE_MS, since the first
  // property is awaited before the second is evaluated.
  return {
    'processor time of the idle app': await workOf([pid], IDLE_MS),
    'memory of the idle app': familyOf(pid).memory,
  }
}
