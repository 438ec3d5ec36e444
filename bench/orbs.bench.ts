/** What it costs an orb to speak with the app, and that its neighbours cost it nothing. */
import type { Page } from 'playwright-core'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import { createOrbManifest } from '../window-bridge/orbs-fixture.ts'
import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'
import { type Figure, timeInTurns } from './figure.ts'
import { withCleanup } from './with-cleanup.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const CALLS = 1_000
const ROUNDS = 5

export async function measure(): Promise<Figure[]> {
  setUp()
  return withCleanup(async (context) => {
    const device = new Device(context)
    device.signIn()
    device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
    const page = await findWindow(context, '/')
    await install(page, 'orb-0')
    // Has to come before the loop, while orb-0 is the only one installed here. The loop starts at
    // 1 because orb-0 stays, so numbers 1 to 99 make the 99 others.
    const alone = await measureCalls(page, 'beside no other')
    for (let number = 1; number < 100; number++) await install(page, `orb-${number}`)
    return [...alone, ...(await measureCalls(page, 'beside 99 others'))]
  })
}

function install(page: Page, id: string) {
  const manifest = createOrbManifest({ id, permissions: { database: true } })
  // The function runs in the page and sees nothing of this module, so the orb is handed over as
  // its argument.
  return page.evaluate((orb) => tarvio.installOrb(orb), { manifest, panelHtml: '<p>', iconSvg: '<svg>' })
}

async function measureCalls(page: Page, where: string): Promise<Figure[]> {
  // The loop runs inside the page, so 1,000 calls cost a single trip from the bench to it. Each
  // call waits for the one before, which makes the figure a sum of single calls, not of calls at
  // once.
  const get = () =>
    page.evaluate(async (calls) => {
      for (let call = 0; call < calls; call++) await tarvio.orbBridge('orb-0', 'storage', 'get', { key: 'a' })
    }, CALLS)
  const query = () =>
    page.evaluate(async (calls) => {
      for (let call = 0; call < calls; call++) await tarvio.orbBridge('orb-0', 'db', 'query', { sql: 'SELECT 1' })
    }, CALLS)
  const plain = () =>
    page.evaluate(async (calls) => {
      for (let call = 0; call < calls; call++) await tarvio.getTheme()
    }, CALLS)
  const [stored, queried, asked] = await timeInTurns(ROUNDS, get, query, plain)
  // The plain requests are timed anew for each place, so both figures are compared with requests
  // made beside the same number of orbs.
  const yardstick = { yardstick: 'as many plain requests of a page', yardstickMeasured: asked! }
  return [
    { figure: `1,000 values that an orb reads ${where}`, measured: stored!, ...yardstick },
    { figure: `1,000 queries of an orb ${where}`, measured: queried!, ...yardstick },
  ]
}
