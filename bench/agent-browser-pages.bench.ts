/** The pages on which the user watches the browsers of agents, works in them and looks back at what was done there. */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { AgentBrowsers } from '../desktop/chromium/agent-browsers/index.ts'
import { findInstalledBrowser } from '../desktop/chromium/installed-browser.ts'
import { createTestConfig } from '../main/agents/runtime/run/runtime-fixture.ts'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import { findProcess } from '../test/endurance/left-behind.ts'
import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'
import { type Figure, medianOf } from './figure.ts'
import { typeInto } from './typing.ts'
import { withCleanup } from './with-cleanup.ts'
import { workOf } from './work-of.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/**
 * How many presses are timed in each place, in the panel and in a page driven directly. The figure
 * is the median of these nine.
 */
const PRESSES = 9
const RUNS = 200
const STEPS = 50
const TRANSCRIPT_LINES = 2_000
const TOOL_ANSWER = 'x'.repeat(10_000)
const MINUTE_MS = 60_000
const WATCH_MS = 15_000
const COMPOSER = '[aria-label="Message"]'
/**
 * The page fetches /pressed on each mouse press, which is how the server learns that a press has
 * arrived. Its hue changes every 50 ms, so there is something new to picture all the time: at a
 * ninth of a degree per millisecond, a full turn of 360 degrees takes 3.24 seconds. The body fills
 * the height of the view, so that a press anywhere in it is noticed.
 */
const MOVING_PAGE = `<body onmousedown="fetch('/pressed')" style="margin: 0; height: 100vh; background: conic-gradient(red, blue, lime, red)">
  <script>setInterval(() => document.body.style.filter = 'hue-rotate(' + performance.now() / 9 + 'deg)', 50)</script>`

/**
 * The app is launched twice, first with 100 agents and then with 5, and the second launch also
 * serves the other figures. The entries of the returned array are evaluated in order, so the
 * Browsers page with 5 agents is measured before measurePanel and measureReplay fill the folders
 * of agents 0, 1 and 2.
 */
export async function measure(): Promise<Figure[]> {
  setUp()
  // Awaited before the second launch, as both apps are given the same DEVTOOLS_PORT.
  const many = await inApp(100, (page, device) => measureBrowsersPage(page, device))
  return inApp(5, async (page, device) => [
    {
      figure: 'work of the main process while the Browsers page shows 100 agents',
      measured: many,
      yardstick: '5 agents',
      yardstickMeasured: await measureBrowsersPage(page, device),
    },
    ...(await measurePanel(page, device)),
    ...(await measureReplay(page, device)),
  ])
}

/** Agents are called "Agent 0", "Agent 1" and so on. */
async function inApp<Answer>(agents: number, run: (page: Page, device: Device) => Promise<Answer>): Promise<Answer> {
  return withCleanup(async (context) => {
    const device = new Device(context)
    device.signIn()
    // The folders are written before the launch, so that the agents are there when the app starts.
    for (let number = 0; number < agents; number++) {
      const folder = folderOf(device, number)
      mkdirSync(folder, { recursive: true })
      const config = { ...createTestConfig(), id: `agent-${number}`, name: `Agent ${number}` }
      writeFileSync(join(folder, 'config.json'), JSON.stringify(config))
    }
    device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
    const page = await findWindow(context, '/')
    await wait(3_000) // until it has come to rest
    return await run(page, device)
  })
}

/**
 * The last part has to match the id that inApp writes into config.json: agent 3 has the id agent-3
 * and lives in the folder agent-3.
 */
const folderOf = (device: Device, agent: number) => join(device.home, '.tarvio/users/user_1/agents', `agent-${agent}`)
const workOfApp = (device: Device, milliseconds: number) =>
  workOf([findProcess(device.home, 'main/index.')!], milliseconds)

/**
 * The second button is looked up within the navigation, so that a button of the same name
 * elsewhere in the window is not taken for it.
 */
async function openDashboard(page: Page, name: string) {
  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('navigation', { name: 'Dashboard pages' }).getByRole('button', { name }).click()
}

async function measureBrowsersPage(page: Page, device: Device): Promise<string> {
  await openDashboard(page, 'Browsers')
  // Work is counted once at least four glances have a picture, with 100 agents as with 5, so that
  // both figures are taken of a page that already shows something.
  await page.waitForFunction(`document.querySelectorAll('.browser-glance img[src^="data:"]').length >= 4`)
  return workOfApp(device, WATCH_MS)
}

async function measurePanel(page: Page, device: Device): Promise<Figure[]> {
  // The server calls whatever function is here when /pressed is fetched. Each round puts its own
  // resolver in place, and until the first round a press does nothing.
  let pressed = () => {}
  const site = createServer((request, response) => {
    if (request.url === '/pressed') pressed()
    // The answer to /pressed is the same page, which does no harm, as the fetch ignores it.
    response.setHeader('content-type', 'text/html').end(MOVING_PAGE)
  })
  await once(site.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  // Answers the median time from a press until the server hears of it. Both ways of pressing go
  // through this function, so that they differ only in how the press reaches the page. Letting go
  // of the button comes after the clock is read and is not part of the time.
  const timePresses = async (press: () => Promise<unknown>, letGo: () => Promise<unknown>) => {
    const times: number[] = []
    for (let round = 0; round < PRESSES; round++) {
      const { promise, resolve } = Promise.withResolvers<void>()
      // Has to be in place before the press. Otherwise the request could reach the resolver of the
      // round before, and this round would wait forever.
      pressed = resolve
      const startedAt = performance.now()
      // A round ends when both have happened: the call that presses has returned, and the page's
      // request has arrived.
      await Promise.all([press(), promise])
      times.push(performance.now() - startedAt)
      await letGo()
    }
    return medianOf(times)
  }
  try {
    // Written before either measurement of work, so that the transcript is equally long with the
    // panel closed and open. The 2,000 tool answers of 10,000 characters make up the 20 MB.
    fillTranscript(join(folderOf(device, 0), 'transcript.jsonl'))
    await page.getByRole('button', { name: 'Agent Dashboard' }).click()
    // The yardsticks have to be taken now, while the panel has not been opened yet.
    const closedKey = await typeInto(page, COMPOSER)
    const closedWork = await workOfApp(device, MINUTE_MS)
    await openDashboard(page, 'Browsers')
    await page.getByRole('button', { name: 'Open the browser of Agent 0', exact: true }).click()
    // Pressing the mouse later takes no position and happens where the pointer was last, so the
    // pointer is put over the picture.
    await page.locator('.live-page').hover()
    // Counted before the moving page is loaded, so its constant change is not part of this figure.
    // The key and the presses below are timed with it.
    const openWork = await workOfApp(device, MINUTE_MS)
    // The function runs in the window and can't see variables from here, so the address is handed
    // over as an argument.
    await page.evaluate((url) => tarvio.embeddedBrowserNavigateUrl('agent-0', url), address)
    const openKey = await typeInto(page, COMPOSER)
    const presses = await timePresses(
      () => page.mouse.down(),
      () => page.mouse.up(),
    )
    await page.getByRole('button', { name: 'Close the browser panel' }).click()
    return [
      {
        figure: 'a press in the picture of an agent’s page, until the page has it',
        measured: presses,
        yardstick: 'the same press sent to a page directly',
        yardstickMeasured: await timeDirectPresses(address, timePresses),
      },
      {
        figure: 'a key in the composer beside an agent’s page that moves',
        measured: openKey,
        yardstick: 'with the panel closed',
        yardstickMeasured: closedKey,
      },
      {
        figure: 'work of the main process in a minute beside an agent with 20 MB of transcript',
        measured: openWork,
        yardstick: 'with the panel closed',
        yardstickMeasured: closedWork,
      },
    ]
  } finally {
    // Closing only refuses new connections. Those that browsers keep open would hold the server
    // up, so they are ended as well. The direct presses need the server too, and they are awaited
    // in the returned figures before this runs.
    site.close()
    site.closeAllConnections()
  }
}

type TimePresses = (press: () => Promise<unknown>, letGo: () => Promise<unknown>) => Promise<string>

/**
 * Presses in a page of a separate browser, past the app and its panel, with the caller's
 * timePresses and the same server. The folder and the browser exist only for this yardstick.
 */
async function timeDirectPresses(address: string, timePresses: TimePresses): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'agent-browsers-'))
  const browsers = new AgentBrowsers({ locateFolder: () => folder, findBrowser: findInstalledBrowser })
  try {
    const { devtools } = await browsers
      .open('bench', { userAgent: 'Bench' })
      .newPage({ width: 1280, height: 800, framesPerSecond: 8 })
    await devtools.send('Page.navigate', { url: address })
    // The answer to Page.navigate does not wait until the page has loaded, and a press before that
    // would not be reported.
    await wait(1_000)
    // The point lies near the middle of the 1280 by 800 view, well within the body that listens.
    const send = (type: string) =>
      devtools.send('Input.dispatchMouseEvent', { type, x: 600, y: 400, button: 'left', clickCount: 1 })
    // The await matters: without it the browser would be closed below while the presses are still
    // under way.
    return await timePresses(
      () => send('mousePressed'),
      () => send('mouseReleased'),
    )
  } finally {
    // The browser goes first, as it was given this folder, which is deleted next.
    await browsers.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

function fillTranscript(path: string) {
  const chat = { source: 'agent_message', requestedBy: 'user', displayMode: 'chat' }
  const lines = Array.from({ length: TRANSCRIPT_LINES }, (_, number) => {
    const timestamp = new Date(number * 1_000).toISOString()
    const said = { ...chat, timestamp, role: number % 2 ? 'assistant' : 'user', content: `Line ${number}` }
    const tool = { timestamp, role: 'tool', content: TOOL_ANSWER, displayMode: 'hidden' }
    return `${JSON.stringify(said)}\n${JSON.stringify(tool)}\n`
  })
  writeFileSync(path, lines.join(''))
}

async function measureReplay(page: Page, device: Device): Promise<Figure[]> {
  // The window's own screenshot serves as the picture of every recorded step, which gives the
  // files a realistic size.
  const picture = await page.screenshot({ type: 'jpeg' })
  // Agent 1 gets a single run of 50 steps and agent 2 gets 200 runs, which makes 10,000 entries.
  fillRecordings(folderOf(device, 1), 1, picture)
  fillRecordings(folderOf(device, 2), RUNS, picture)
  await openDashboard(page, 'Chat')
  const open = async (agent: number) => {
    await page.getByRole('button', { name: `Agent ${agent}`, exact: true }).click()
    // The clock runs within the page, so the way from here to the page and back is not counted. It
    // looks for a step right after the click and then once per frame, until the first one is
    // drawn.
    const time = await page.evaluate<number>(`new Promise((resolve) => {
      const startedAt = performance.now()
      const look = () =>
        document.querySelector('.replay-run [data-step]') ? resolve(performance.now() - startedAt) : requestAnimationFrame(look)
      ;[...document.querySelectorAll('[role="tab"]')].find((tab) => tab.textContent === 'Browser').click()
      look()
    })`)
    await wait(2_000) // its pictures
    const session = await page.context().newCDPSession(page)
    // What is no longer in use would otherwise count as memory of the page.
    await session.send('HeapProfiler.collectGarbage')
    const { usedSize } = await session.send('Runtime.getHeapUsage')
    await session.detach()
    return { time: `${time.toFixed(0)} ms`, memory: `${(usedSize / 1e6).toFixed(1)} MB` }
  }
  const one = await open(1)
  const all = await open(2)
  return [
    {
      figure: `the first of ${RUNS} recorded runs of ${STEPS} steps`,
      measured: all.time,
      yardstick: 'the only one',
      yardstickMeasured: one.time,
    },
    {
      figure: 'memory of the page that shows them',
      measured: all.memory,
      yardstick: 'of the only one',
      yardstickMeasured: one.memory,
    },
  ]
}

/** Most pictures are missing, which costs the page nothing: only those near the view are asked for. */
function fillRecordings(agentFolder: string, runs: number, picture: Buffer) {
  const folder = join(agentFolder, 'browser-recordings')
  mkdirSync(join(folder, 'screenshots'), { recursive: true })
  const lines: string[] = []
  for (let run = 0; run < runs; run++) {
    for (let step = 0; step < STEPS; step++) {
      const screenshotFile = `${run}-${step}.jpg`
      // With 200 runs only runs 190 to 199 get files, 500 in all. With a single run the bound is
      // negative, so all of its 50 steps have their picture.
      if (run >= runs - 10) writeFileSync(join(folder, 'screenshots', screenshotFile), picture)
      const page = { pageTitle: 'Shop', pageUrl: 'https://example.com/' }
      // Steps are a second apart and runs a thousand seconds, so step 3 of run 2 has 2,003,000. As
      // 50 steps span less than a minute, runs never overlap.
      const entry = { ts: run * 1e6 + step * 1e3, action: 'click', params: { index: step }, ...page }
      lines.push(JSON.stringify({ ...entry, screenshotFile, runId: `run-${run}` }))
    }
  }
  writeFileSync(join(folder, 'index.jsonl'), `${lines.join('\n')}\n`)
}
