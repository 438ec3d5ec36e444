/*
 * Drives AgentBrowsers with a real installed browser against a small local server that titles each
 * page with its path. The tests share one temporary folder, one server and one AgentBrowsers, and
 * each opens a partition of its own through open(), which also closes it afterwards. They steer
 * pages over DevTools with load() and evaluate(), and the recorded requests show what was really
 * fetched. In the end the browsers close before the folder is deleted, since they save their data
 * into it.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtemp, readdir, readlink, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { AgentPage } from '../../desktop-shell.ts'
import { findInstalledBrowser } from '../installed-browser.ts'
import { AgentBrowsers } from './agent-browsers.ts'

const PAGE = { width: 1280, height: 800, framesPerSecond: 20 }
const USER_AGENT = 'Agent/1.0'

let folder: string
let site: string
let browsers: AgentBrowsers
const requests: { path: string | undefined; userAgent: string | undefined }[] = []
const server = createServer((request, response) => {
  requests.push({ path: request.url, userAgent: request.headers['user-agent'] })
  response.setHeader('content-type', 'text/html')
  response.end(`<title>${request.url}</title><body>A page</body>`)
})

before(async () => {
  folder = await mkdtemp(join(tmpdir(), 'agent-browsers-'))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  browsers = new AgentBrowsers({ locateFolder: () => folder, findBrowser: findInstalledBrowser })
})
after(async () => {
  await browsers.close()
  server.close()
  // Connections that a browser has kept alive would otherwise hold the server open.
  server.closeAllConnections()
  await rm(folder, { recursive: true })
})

test('a page is drawn off screen and sends a frame only when it looks different', async (t) => {
  const page = await open(t, 'frames').newPage(PAGE)
  const frames: Buffer[] = []
  page.on('frame', (jpeg) => frames.push(jpeg))
  await load(page, '/first')
  await evaluate(page, 'document.body.style.background = "red"')
  await until(() => frames.length > 0)
  // Counts the frames until half a second, about ten captures at this rate, brings no new one.
  // From then on a frame beyond this count can only come from the change to blue, and a page that
  // sent equal pictures again and again would never leave the loop.
  let red = 0
  while (frames.length > red) {
    red = frames.length
    await wait(500) // the same frames do not come for ever
  }
  await evaluate(page, 'document.body.style.background = "blue"')
  await until(() => frames.length > red)
  assert.deepEqual(frames.at(-1)?.subarray(0, 2), Buffer.from([0xff, 0xd8]), 'a JPEG')

  const png = await page.capture()
  // A PNG holds its width and height as big-endian numbers at bytes 16 and 20 of its header, here
  // 1280 and 800.
  assert.deepEqual([png.readUInt32BE(16), png.readUInt32BE(20)], [PAGE.width, PAGE.height])
  assert.equal(await evaluate(page, 'navigator.userAgent'), USER_AGENT)
  assert.equal(requests.find(({ path }) => path === '/first')?.userAgent, USER_AGENT)
  // Answers false instead of a state when the page has no focus, so one comparison covers both.
  assert.equal(await evaluate(page, 'document.hasFocus() && document.visibilityState'), 'visible')
  const { entries } = await page.devtools.send('Page.getNavigationHistory')
  assert.equal(entries.length, 1, 'no blank page to go back to')
})

test('a smaller picture does not show in those that are taken at the same time', async (t) => {
  const page = await open(t, 'sizes').newPage({ ...PAGE, framesPerSecond: 0 })
  await load(page, '/sizes')
  await evaluate(page, 'document.body.style.cssText = "background: linear-gradient(45deg, red, blue); height: 100vh"')
  const alone = await page.capture()
  const clip = { x: 0, y: 0, width: PAGE.width, height: PAGE.height, scale: 0.5 }
  // Four scaled and four plain captures run at once. The scaled ones answer the earlier picture in
  // place of their own, so the comparison below judges only the plain ones.
  const pictures = [1, 2, 3, 4].flatMap(() => [
    page.devtools.send('Page.captureScreenshot', { format: 'png', clip }).then(() => alone),
    page.capture(),
  ])
  for (const picture of await Promise.all(pictures)) assert.ok(picture.equals(alone))
})

test('a window is announced also where the page has no hold on it, and its one-time link is used once', async (t) => {
  const page = await open(t, 'popups').newPage(PAGE)
  const opened = new Promise<AgentPage>((resolve) => page.on('window', resolve))
  await load(page, '/opener')
  await evaluate(page, 'void window.open("/one-time-link", "_blank", "noopener")')
  const window = await opened
  await until(() => requests.some(({ path }) => path === '/one-time-link'))
  // The title equals the path once the page itself has loaded, so a second request made on the way
  // there would be in the list by now.
  while ((await evaluate(window, 'document.title')) !== '/one-time-link') await wait(20)
  assert.equal(requests.filter(({ path }) => path === '/one-time-link').length, 1)
})

test('a crashed page refuses calls until it is loaded again', async (t) => {
  const page = await open(t, 'crashes').newPage(PAGE)
  await load(page, '/before')
  // Listens before the crash is caused, or the event could pass unheard.
  const crashed = next(page, 'crashed')
  await assert.rejects(page.devtools.send('Page.crash'), /crashed/)
  await crashed
  await assert.rejects(evaluate(page, '1'), /crashed/)
  await load(page, '/after')
  assert.equal(await evaluate(page, 'document.title'), '/after')
})

test('a partition keeps its cookies until it is removed, is open at most once and survives a killed browser', async (t) => {
  const first = open(t, 'persist:org-a-agent-b')
  assert.throws(() => open(t, 'persist:org-a-agent-b'), /already open/)
  const early = await first.newPage(PAGE)
  await load(early, '/')
  // The max-age makes the cookie outlive the process; a cookie without an age ends with its
  // browser session.
  await evaluate(early, 'document.cookie = "signed=in; max-age=1000"')
  // Does not wait for the data to be saved. The name is free for open() at once, while the first
  // page of the second browser waits until the earlier process has left the folder.
  first.close()
  const second = open(t, 'persist:org-a-agent-b')
  const page = await second.newPage(PAGE)
  assert.ok(early.gone)
  await load(page, '/')
  assert.equal(await evaluate(page, 'document.cookie'), 'signed=in')

  const killed = next(page, 'closed')
  process.kill(await findBrowserProcess(), 'SIGKILL')
  await killed
  // The same browser object starts a new process here, because the end of the old one has cleared
  // what was running.
  const reborn = await second.newPage(PAGE)
  await load(reborn, '/reborn')
  assert.equal(await evaluate(reborn, 'document.title'), '/reborn')

  second.close()
  await browsers.remove('persist:org-a-agent-b')
  const empty = await open(t, 'persist:org-a-agent-b').newPage(PAGE)
  await load(empty, '/')
  assert.equal(await evaluate(empty, 'document.cookie'), '')
})

function open(t: TestContext, partition: string) {
  const browser = browsers.open(partition, { userAgent: USER_AGENT })
  // Closing twice does no harm: a handle whose browser is no longer the open one of its partition
  // does nothing, even if another has been opened under that name since.
  t.after(() => browser.close())
  return browser
}

/** Only one browser is open at a time here; the lock in its folder ends with the number of its process. */
async function findBrowserProcess(): Promise<number> {
  const partitions = await readdir(folder)
  const locks = await Promise.all(
    partitions.map((name) => readlink(join(folder, name, 'SingletonLock')).catch(() => '')),
  )
  // Folders without a lock gave an empty text, so one lock remains, such as 'my-host-4711', and
  // its last part is 4711. The host name may hold hyphens itself.
  return Number(locks.join('').split('-').at(-1))
}

async function until(isTrue: () => boolean) {
  while (!isTrue()) await wait(20)
}

function next(page: AgentPage, event: 'closed' | 'crashed') {
  return new Promise<void>((resolve) => page.on(event, () => resolve()))
}

async function load(page: AgentPage, path: string) {
  // Listens before it navigates, since the load may end before the answer to the call is read, and
  // stops listening after the first event.
  const loaded = new Promise<void>((resolve) => {
    const off = page.devtools.on('Page.loadEventFired', () => {
      off()
      resolve()
    })
  })
  await page.devtools.send('Page.navigate', { url: site + path })
  await loaded
}

async function evaluate(page: AgentPage, expression: string) {
  // The value comes back as plain data instead of a handle, and the user gesture lets a page open
  // windows as after a click.
  const options = { expression, returnByValue: true, userGesture: true }
  return (await page.devtools.send('Runtime.evaluate', options)).result.value
}
