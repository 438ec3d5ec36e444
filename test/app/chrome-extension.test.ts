/*
 * Runs the whole app next to a user's browser with the extension that the app has put into its
 * home folder, while a fake of the outside services plays the model. A single test goes from the
 * connection, through an update of the extension and the reading of a tab, to a chat question that
 * hands a task to the browser. The later steps need the earlier ones: the replay and the dashboard
 * show the run that the question has caused. A local site supplies the pages and records the
 * addresses asked for.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, type ChatStep, chat, startOutside } from '../fakes/outside.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow, pushToPage } from './app-window.ts'
import { Device } from './device.ts'
import { startUsersBrowser } from './users-browser.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const PAGE = '<title>Roses</title><p>All of them red'
/**
 * Sending the form leads to "/found" with the words in the query, where a space becomes "+": "red
 * roses" arrives as "/found?q=red+roses".
 */
const SHOP = `<title>Shop</title><form action="/found"><input name="q" placeholder="Search"><button>Go</button></form>
  <a href="/found?q=tulips" target="_blank">Tulips</a>`

/** The chat hands the task on; in the browser, the model takes one step after the other. */
function playShopper(shop: string): Answer {
  // The four steps are used up one per call, and the replay further down counts them as "Step 1 /
  // 4".
  const steps: ChatStep[] = [
    { name: 'open_tab', args: { url: shop } },
    { name: 'browser_type', args: { text: 'red roses', submit: true } },
    { name: 'browser_read', args: {} },
    { name: 'done', args: { summary: 'They cost 12 euros.' } },
  ]
  return (call, response) => {
    const { messages, tools = [] } = call.body as {
      messages: { role: string }[]
      tools?: { function: { name: string } }[]
    }
    // The chat and the browser task call the same address. The tool "tabs_context" among those
    // offered marks a call of the browser task, and that gets the next step.
    if (tools.some((tool) => tool.function.name === 'tabs_context')) return chat([steps.shift()!])(call, response)
    // A last message from a tool means that the task handed on has come back, so the chat gives
    // its final answer; before that it asks for the task.
    const isDone = messages.at(-1)?.role === 'tool'
    const task = { name: 'control_browser', args: { instruction: 'Find the price of red roses' } }
    return chat([isDone ? 'Red roses cost 12 euros.' : task])(call, response)
  }
}

test("the tabs of the user's own browser are there for a prompt, and the chat works in tabs of its own beside them", async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const visited: string[] = []
  // Anything but "/" and "/shop" gets the page with the price, so the search needs no path of its
  // own.
  const site = createServer(({ url = '' }, response) => {
    visited.push(url)
    const found = '<title>Found</title><p>Red roses: 12 euros'
    response.setHeader('content-type', 'text/html').end(url === '/' ? PAGE : url === '/shop' ? SHOP : found)
  }).listen(0, '127.0.0.1')
  t.after(() => site.close())
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  // The extension is loaded from the home folder of the app, so the browser must not start before
  // its files are complete.
  await device.waitForLog('chrome extension bundle ready')
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const extension = join(device.home, '.config/Tarvio/chrome-extension/tarvio-browser')
  const browser = startUsersBrowser(device.home, extension, address)
  const ended = once(browser, 'exit')
  t.after(async () => {
    browser.kill()
    await ended
  })
  // The reply has no tabs while no browser is connected, and the page may not have its title yet,
  // so this asks again every 200 ms until "Roses" turns up.
  const findTab = async () => {
    for (;;) {
      const reply = await page.evaluate(() => tarvio.listChromeTabs())
      const tab = 'tabs' in reply && reply.tabs.find(({ title }) => title === 'Roses')
      if (tab) return tab
      await page.waitForTimeout(200)
    }
  }
  // Makes sure that the first version of the extension is connected before its files change.
  await findTab()
  const manifest = join(extension, 'manifest.json')
  writeFileSync(manifest, readFileSync(manifest, 'utf8').replace('1.0.0', '1.0.1')) // as an update of the app does
  assert.deepEqual(await page.evaluate(() => tarvio.reconnectChromeBridge()), { connected: true })
  await device.waitForLog('1.0.1')
  // Looked up anew, because the extension has started again since the last search.
  const { tabId } = await findTab()
  const text = await page.evaluate((id) => tarvio.readTab(id), tabId)
  assert.partialDeepStrictEqual(text, { text: 'All of them red', truncated: false })
  const picture = await page.evaluate((id) => tarvio.screenshotTab(id), tabId)
  // The size rules out an empty picture without depending on what exactly is in it.
  assert('imageBase64' in picture && Buffer.from(picture.imageBase64, 'base64').length > 1_000)

  // The fake model must be ready before the question is sent, as the first call follows right on
  // that.
  outside.on('POST api.openai.com/v1/chat/completions', playShopper(`${address}/shop`))
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
  await page.getByRole('button', { name: 'Tab Connector' }).click()
  // Shares the user's tab with the chat; its text has to be found in the calls to the model later.
  await page.getByRole('button', { name: 'Roses' }).click()
  await expectAccessible(page)
  await page.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('textbox').fill('What do red roses cost?')
  await page.keyboard.press('Enter')
  await page.getByText('Red roses cost 12 euros.').waitFor()
  await page.getByRole('button', { name: 'Thought' }).click()
  await page.getByRole('button', { name: 'Replay trace' }).click()
  await page.getByText('Step 1 / 4').waitFor()
  const run = {
    agentId: 'mcp-agent',
    runId: 'run',
    status: 'active',
    actionCount: 1,
    pageUrl: 'https://www.example.com/',
  }
  await pushToPage(page, 'tarvio:browser-activity-update', { ...run, startedAt: Date.now(), latestAt: Date.now() })
  await page.getByText('navigate → example.com').waitFor()
  await expectAccessible(page)
  await page.getByRole('button', { name: 'Dismiss' }).click()
  await page.getByText('navigate → example.com').waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Hide replay' }).click()
  assert(visited.includes('/found?q=red+roses'))
  assert.match(JSON.stringify(outside.calls), /All of them red/, 'the shared tab goes with the question')
  const tabs = await page.evaluate(() => tarvio.listChromeTabs())
  assert('tabs' in tabs)
  // The tab opened for the shop now shows the page found, and it stands beside the user's tab,
  // which was not used for the task.
  assert.deepEqual(tabs.tabs.map(({ title }) => title).sort(), ['Found', 'Roses'], "the user's own tab stays")

  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('button', { name: 'Activity' }).click()
  await page.getByText('1 task · 1 completed').waitFor()
  // Goes from the first step, open_tab, to the second, browser_type, which is shown as "Browser
  // type".
  await page.getByRole('button', { name: 'Next step' }).click()
  await page.getByText('Browser type').waitFor()
  await expectAccessible(page)
})
