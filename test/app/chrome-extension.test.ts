import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { findInstalledBrowser } from '../../desktop/chromium/installed-browser.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { startOutside } from '../fakes/outside.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const PAGE = '<title>Roses</title><p>All of them red'

/** The user's own browser, with the extension that the app has put there. */
function startBrowser({ home }: Device, address: string): ChildProcess {
  const flags = ['--headless=new', '--no-sandbox', '--no-first-run', '--disable-gpu']
  const extension = join(home, '.config/Tarvio/chrome-extension/tarvio-browser')
  const profile = join(home, '.config/chromium')
  return spawn(
    findInstalledBrowser()!,
    [...flags, `--load-extension=${extension}`, `--user-data-dir=${profile}`, address],
    { env: { ...process.env, HOME: home }, stdio: 'ignore' },
  )
}

test("the tabs of the user's own browser are there for a prompt, also after a reconnect", async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const site = createServer((_request, response) => {
    response.setHeader('content-type', 'text/html').end(PAGE)
  }).listen(0, '127.0.0.1')
  t.after(() => site.close())
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  await device.waitForLog('chrome extension bundle ready')
  const browser = startBrowser(device, `http://127.0.0.1:${(site.address() as AddressInfo).port}`)
  const ended = once(browser, 'exit')
  t.after(async () => {
    browser.kill()
    await ended
  })
  const findTab = async () => {
    for (;;) {
      const reply = await page.evaluate(() => tarvio.listChromeTabs())
      const tab = 'tabs' in reply && reply.tabs.find(({ title }) => title === 'Roses')
      if (tab) return tab
      await page.waitForTimeout(200)
    }
  }
  await findTab()
  assert.deepEqual(await page.evaluate(() => tarvio.reconnectChromeBridge()), { connected: true })
  const { tabId } = await findTab()
  const text = await page.evaluate((id) => tarvio.readTab(id), tabId)
  assert.partialDeepStrictEqual(text, { text: 'All of them red', truncated: false })
  const picture = await page.evaluate((id) => tarvio.screenshotTab(id), tabId)
  assert('imageBase64' in picture && Buffer.from(picture.imageBase64, 'base64').length > 1_000)
})
