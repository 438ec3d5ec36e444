/** How soon the window is there after a start of the whole app, and how quickly its page speaks with the main process. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import { findInstalledBrowser } from '../desktop/chromium/installed-browser.ts'
import { setUp } from '../scripts/setup.ts'
import { Device } from '../test/app/device.ts'
import { type Figure, medianOf, timeInTurns } from './figure.ts'
import { withCleanup } from './with-cleanup.ts'
import { familyOf, workOf } from './work-of.ts'

const LAUNCHES = 9
/**
 * One deadline for both waits in findDrawnPage: the port file and the first drawing share these 20
 * seconds.
 */
const MAX_LAUNCH_MS = 20_000
const IDLE_AFTER_MS = 15_000
const IDLE_MS = 20_000
/**
 * A worker that answers every message with `true`. Messages and answers keep their order, so the
 * oldest entry in `waiting` belongs to the answer that arrives, even with 10,000 under way. The
 * braces keep `worker` and `waiting` local, while askWorker is global for later calls.
 */
const START_WORKER = `{
  const worker = new Worker(URL.createObjectURL(new Blob(['onmessage = () => postMessage(true)'])))
  const waiting = []
  worker.onmessage = () => waiting.shift()()
  globalThis.askWorker = (text) => new Promise((answer) => {
    waiting.push(answer)
    worker.postMessage(text)
  })
}`
const LONG_TEXT = 1_000_000
const LARGE_FILE_BYTES = 100_000_000
const TEXTS = {
  'a program': 'if (name === "a") {\n  list.push("b")\n}\n',
  Chinese: '这是一个很长的文本。',
  emoji: '😀🎉 ok ',
}

export async function measure(): Promise<Figure[]> {
  setUp()
  return withCleanup(async (context) => {
    const device = new Device(context)
    device.signIn()
    await launchApp(device) // the first one fills the caches
    const launches: { app: number[]; browser: number[] } = { app: [], browser: [] }
    // App and browser take turns, so changes in the machine's speed reach both medians.
    for (let round = 0; round < LAUNCHES; round++) {
      launches.app.push(await launchApp(device))
      launches.browser.push(await launchBrowser(device))
    }
    let bridge: Figure[] = []
    // launchApp returns only its time, so the callback hands its figures out through `bridge`.
    // measureBridge must come before measureTexts, because it starts the worker that askWorker
    // needs.
    await launchApp(device, async (page) => {
      bridge = [...(await measureBridge(page)), ...(await measureTexts(page)), await measureAttachment(page)]
    })
    const launch = { figure: 'launch to a usable window', measured: medianOf(launches.app) }
    const yardstick = 'the same browser opening an empty page'
    return [
      { ...launch, yardstick, yardstickMeasured: medianOf(launches.browser) },
      ...(await measureIdle(device)),
      ...bridge,
    ]
  })
}

/** Answers after how many milliseconds the window has shown something. */
async function launchApp(device: Device, use?: (page: Page, pid: number) => Promise<void>): Promise<number> {
  const profile = join(device.home, '.config/Tarvio/chromium/windows')
  // The file of an earlier run would otherwise be found at once and lead to a port where nobody
  // listens any more.
  rmSync(join(profile, 'DevToolsActivePort'), { force: true })
  // Wall-clock time, because findFirstDrawing answers in it too. performance.now() counts from a
  // different moment in each process and couldn't be subtracted.
  const startedAt = Date.now()
  const app = device.launch([], { TARVIO_DEVTOOLS_PORT: '0' })
  const { page, drawnAt } = await findDrawnPage(profile)
  // The start has been timed by now, so whatever the callback does doesn't change the result.
  await use?.(page, app.pid)
  await app.terminate()
  return drawnAt - startedAt
}

async function launchBrowser({ home }: Device, use?: (pid: number) => Promise<void>): Promise<number> {
  const profile = join(home, 'browser')
  rmSync(join(profile, 'DevToolsActivePort'), { force: true })
  // Port 0 lets the browser choose a free port, which it writes into DevToolsActivePort in its
  // profile.
  const flags = ['--headless=new', '--no-sandbox', '--no-first-run', '--remote-debugging-port=0']
  const startedAt = Date.now()
  // The page holds a single dash because the first contentful paint is reported only when there is
  // content to paint.
  const browser = spawn(findInstalledBrowser()!, [...flags, `--user-data-dir=${profile}`, 'data:text/html,-'], {
    stdio: 'ignore',
  })
  const { page, drawnAt } = await findDrawnPage(profile)
  await use?.(browser.pid!)
  // The listener is there before the browser is told to close, as an exit during that call would
  // otherwise be missed and the wait never end.
  const ended = once(browser, 'exit')
  await (await page.context().browser()!.newBrowserCDPSession()).send('Browser.close')
  await ended
  return drawnAt - startedAt
}

/** Each with all of its processes, while nobody uses it. */
async function measureIdle(device: Device): Promise<Figure[]> {
  const idle: { work: string; memory: string }[] = []
  const watch = async (pid: number) => {
    await wait(IDLE_AFTER_MS)
    // The processes are listed once, after the app has come to rest, and their work is then
    // observed for IDLE_MS. The memory is from the start of that time.
    const { pids, memory } = familyOf(pid)
    idle.push({ work: await workOf(pids, IDLE_MS), memory })
  }
  // App first, then browser, one after the other: `idle` is taken apart in this order below, and
  // neither disturbs the other's idle time.
  await launchApp(device, (_page, pid) => watch(pid))
  await launchBrowser(device, watch)
  const [app, browser] = idle
  const yardstick = 'the same browser with an empty page'
  return [
    { figure: 'processor time of the idle app', measured: app!.work, yardstick, yardstickMeasured: browser!.work },
    { figure: 'memory of the idle app', measured: app!.memory, yardstick, yardstickMeasured: browser!.memory },
  ]
}

async function findDrawnPage(profile: string): Promise<{ page: Page; drawnAt: number }> {
  const deadline = Date.now() + MAX_LAUNCH_MS
  const portFile = join(profile, 'DevToolsActivePort')
  // The file can exist for a moment before its content is written, so an empty one counts as not
  // there yet.
  while (!existsSync(portFile) || !readFileSync(portFile, 'utf8')) {
    if (Date.now() > deadline) throw new Error('The browser never started')
    await wait(2)
  }
  // The port is on the first line of the file; what follows isn't needed here.
  const [port] = readFileSync(portFile, 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  // The pages are listed anew in each round, since a page can appear or be replaced after
  // connecting. One that hasn't drawn anything yet answers null and is asked again.
  while (Date.now() < deadline) {
    for (const page of browser.contexts()[0]!.pages()) {
      const drawnAt = await page.evaluate(findFirstDrawing).catch(() => null) // fails while the page is replaced
      if (drawnAt !== null) return { page, drawnAt }
    }
    await wait(2)
  }
  throw new Error('The window stayed empty')
}

/**
 * Is sent to the page as source, so it can't use anything else from this module. An entry's
 * startTime counts from timeOrigin: an origin of 1,000,000 and a start at 250 give 1,000,250, a
 * time that compares with Date.now() outside.
 */
function findFirstDrawing(): number | null {
  const [drawing] = performance.getEntriesByName('first-contentful-paint')
  return drawing ? performance.timeOrigin + drawing.startTime : null
}

async function measureBridge(page: Page): Promise<Figure[]> {
  await page.evaluate(START_WORKER)
  // The loop runs within the page, so 1,000 requests cost one trip from this process and not
  // 1,000.
  const inTurn = (ask: string) => page.evaluate(`(async () => { for (let i = 0; i < 1_000; i++) await ${ask} })()`)
  // The empty `then` drops the array of 10,000 answers, which would otherwise be sent back here
  // and be timed as well.
  const atOnce = (ask: string) =>
    page.evaluate(`Promise.all(Array.from({ length: 10_000 }, () => ${ask})).then(() => {})`)
  const [app, worker, appAtOnce, workerAtOnce] = await timeInTurns(
    5,
    () => inTurn('tarvio.isVisible()'),
    () => inTurn('askWorker()'),
    () => atOnce('tarvio.isVisible()'),
    () => atOnce('askWorker()'),
  )
  const yardstick = 'as many answered by a worker of the page'
  return [
    { figure: '1,000 requests of a page, one by one', measured: app!, yardstick, yardstickMeasured: worker! },
    { figure: '10,000 requests of a page at once', measured: appAtOnce!, yardstick, yardstickMeasured: workerAtOnce! },
  ]
}

/** A large file must not keep the user from going on with the page. */
async function measureAttachment(page: Page): Promise<Figure> {
  // A timer without a delay ticks as often as the page allows, and the longest gap between two
  // ticks is the pause. Ticks at 0, 4 and 124 ms give 120. The extra look after the work catches a
  // block that lasts until the end, when no tick came after it. The work is source text, evaluated
  // in the page.
  const findLongestPause = (work: string) =>
    page.evaluate<number>(`(async () => {
      let [last, longest] = [performance.now(), 0]
      const look = () => {
        longest = Math.max(longest, performance.now() - last)
        last = performance.now()
      }
      const timer = setInterval(look)
      await ${work}
      look()
      clearInterval(timer)
      return longest
    })()`)
  // The buffer of 100,000,000 bytes is created in the page as part of the work, so its allocation
  // counts towards the pause and nothing that large goes through the DevTools connection.
  const attach = `tarvio.addDeliveryAttachment('draft:1', { name: '', buffer: new Uint8Array(${LARGE_FILE_BYTES}) })`
  return {
    figure: 'longest pause of a page while 100 MB are attached',
    measured: `${(await findLongestPause(attach)).toFixed(2)} ms`,
    yardstick: 'while nothing happens',
    yardstickMeasured: `${(await findLongestPause('new Promise((done) => setTimeout(done, 3_000))')).toFixed(2)} ms`,
  }
}

async function measureTexts(page: Page): Promise<Figure[]> {
  const figures: Figure[] = []
  for (const [name, text] of Object.entries(TEXTS)) {
    // Repeats the sample up to about LONG_TEXT UTF-16 units and keeps it in the page, so building
    // it isn't timed. The 10 Chinese characters are repeated 100,000 times, the emoji sample with
    // its 8 units 125,000 times. For the program, 1,000,000 / 39 isn't whole; `repeat` drops the
    // fraction and 999,999 characters result.
    await page.evaluate(`{ globalThis.text = ${JSON.stringify(text)}.repeat(${LONG_TEXT / text.length}) }`)
    // Both sides send the same global text from the page, once to the main process and once to the
    // worker from measureBridge. That worker answers with just `true`, so its figure is the way of
    // the text in one direction.
    const [toApp, toWorker] = await timeInTurns(
      5,
      () => page.evaluate(`tarvio.chatUpdateConversationTitle('none', text)`),
      () => page.evaluate('askWorker(text).then(() => {})'),
    )
    const figure = `${LONG_TEXT} characters of ${name} from a page`
    figures.push({ figure, measured: toApp!, yardstick: 'to a worker of the page', yardstickMeasured: toWorker! })
  }
  return figures
}
