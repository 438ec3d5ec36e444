import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { after, afterEach, before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { type LinuxDesktop, startLinuxDesktop } from '../../../test/fakes/linux-desktop.ts'
import { findBrowserExecutable } from './browser-executable.ts'
import { BrowserSession } from './browser-session.ts'
import { DomExtraction } from './dom-extraction.ts'

const PAGE = `<body><script>/* Save */</script><a href="x"></a><p>Read me</p>
<button class=b onclick="document.title='one'">One</button><button class=b onclick="document.title='two'">Two</button>
<div onclick="document.title='row'"><b>Save</b></div><button onclick="confirm('Sure?')">Delete</button>
<a target=_blank href="/other">Other</a><a href="/bill">Download</a>
<textarea id=text>old
text</textarea><input id=key type=password><input type=hidden><div style="height:3000px"></div>`

let desktop: LinuxDesktop
let site: string
const server = createServer(({ url }, response) => {
  if (url === '/bill') response.setHeader('content-disposition', 'attachment; filename=bill.txt')
  else response.setHeader('content-type', 'text/html')
  response.end(`<title>${url}</title>${PAGE}`)
})
const logged: string[] = []
const log = (tag: string, message: string) => void logged.push(`${tag}: ${message}`)
const browser = new BrowserSession({ findBrowserExecutable, log })

before(async () => {
  desktop = await startLinuxDesktop()
  Object.assign(process.env, desktop.environment)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(() => browser.close())
after(async () => {
  server.close()
  server.closeAllConnections()
  await desktop.stop()
})

const titles = async () => (await browser.browserListTabs()).map(({ title }) => title)
/** On a busy computer, a page may not tell its title in time. */
const untilTitled = async (title: string) => {
  while ((await titles()).join() !== title) await wait(50)
}

test('a model works in the pages of a browser of its own', async () => {
  assert.deepEqual(await browser.browserClickAt(1, 1), { success: false, error: 'Browser not open' })
  assert.equal(await browser.browserScreenshot(), null)
  assert.deepEqual(await browser.browserOpen(`${site}/first`), { success: true })
  assert.deepEqual(await browser.browserOpen(`${site}/page`), { success: true })
  assert.equal(logged.filter((line) => line.startsWith('browser: Launching')).length, 1)
  assert.match(await browser.browserReadText(), /^Read me/)

  const [one, two] = await browser.browserClickableElements(2)
  assert.partialDeepStrictEqual(
    [one, two],
    [
      { index: 0, text: 'One' },
      { index: 1, text: 'Two', tag: 'button' },
    ],
  )
  await browser.browserClickSelector(two!.selector)
  await untilTitled('two')
  await browser.browserClickText('Save')
  await untilTitled('row')
  assert.deepEqual(await browser.browserClickText('Load'), { success: false, error: 'Text "Load" not found' })

  assert.deepEqual(await browser.browserTypeInto('#text', 'new', true), { success: true, isSecret: false })
  assert.partialDeepStrictEqual(await browser.browserTypeInto('#key', 'hunter2'), { isSecret: true })
  assert.partialDeepStrictEqual(await browser.browserTypeKeys('hunter2'), { isSecret: true })

  await browser.browserClickText('Download')
  const bill = join(desktop.environment.HOME!, 'Downloads', 'bill.txt')
  while (!existsSync(bill)) await wait(50)
  await browser.browserClickText('Other')
  while ((await titles()).length < 2) await wait(50)
  assert.equal(await browser.browserCurrentUrl(), `${site}/other`, 'the tab that came to the front')
})

test('what a page asks is left to the one who works with it', async () => {
  await browser.browserOpen(`${site}/page`)
  assert.deepEqual(await browser.browserClickText('Delete'), { success: true, question: 'Sure?' })
  assert.partialDeepStrictEqual(await browser.browserClickText('One'), { success: false, question: 'Sure?' })
  assert.equal(await browser.isBrowserAlive(), true)
})

test('what waits for a page ends when the user stops it, without a click', async () => {
  await browser.browserOpen(`${site}/page`)
  const stop = new AbortController()
  const typing = browser.browserTypeInto('#text', 'x'.repeat(100_000), true, stop.signal)
  while (!(await browser.browserClickAt(1, 1)).success) await wait(10)
  stop.abort(new Error('Stopped.'))
  assert.partialDeepStrictEqual(await typing, { success: false, error: 'Stopped.' })
})

test("the page that the user's own browser shows is read, as far as that browser tells it", async () => {
  const app = {
    scriptCommand: (script: string, args: string[]) => ({
      command: process.execPath,
      args: [script, ...args],
      env: {},
    }),
  }
  const free = createServer()
  await once(free.listen(0, '127.0.0.1'), 'listening')
  const { port } = free.address() as AddressInfo
  free.close()
  const homeFolder = desktop.environment.HOME!
  const extraction = new DomExtraction({ app, homeFolder, platform: 'linux', log }, [port])
  assert.equal(await extraction.extractBrowserDom(), null)

  const flags = ['--no-first-run', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])]
  const open = (...more: string[]) => desktop.run(findBrowserExecutable()!, [...flags, ...more, `${site}/own`])
  const until = async (isRead: (snapshot: Awaited<ReturnType<typeof extraction.extractBrowserDom>>) => boolean) => {
    for (;;) {
      const snapshot = await extraction.extractBrowserDom()
      if (isRead(snapshot)) return snapshot
      await wait(100)
    }
  }
  const answering = open(`--remote-debugging-port=${port}`)
  const snapshot = await until((read) => !!read?.dom)
  assert.partialDeepStrictEqual(snapshot, { url: `${site}/own`, title: '/own' })
  assert.match(snapshot!.dom!, /^Read me/)
  assert.match(snapshot!.screenshot!, /^data:image\/jpeg/)
  answering.kill()
  await once(answering, 'exit')

  open()
  await until((read) => read?.url === `${site}/own` && !read.dom)
})
