import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { startOutside } from '../fakes/outside.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { type Cleanup, Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/**
 * The app of somebody who has signed in and has a key of OpenAI. The test answers what it asks of the web. `prepare` sees the
 * computer before the app starts, and may add to its environment.
 */
export async function openApp(t: Cleanup, prepare: (device: Device) => NodeJS.ProcessEnv = () => ({})) {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const ownPlaces = { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }
  const environment = { ...ownPlaces, ...prepare(device) }
  const launch = () => device.launch([], environment)
  const app = launch()
  const page = await findWindow(t, '/')
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
  return { outside, device, launch, app, page }
}
