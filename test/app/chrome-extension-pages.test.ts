/*
 * Tests a ChromeExtensionBridge against a running browser that has the extension loaded, with a
 * local HTTP server supplying the pages. The before hook sets up one bridge, one browser and one
 * owner, and the tests share them, so a test first moves the owner's tab to the page it needs.
 * Pages report what happened to them through their title or text, which the replies of the bridge
 * carry back. The order of the tests matters at the end: the last one closes the shared browser to
 * see a second one take over.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { ChromeExtensionBridge } from '../../main/browser/extension/chrome-extension-bridge.ts'
import { BrowserExtensionFiles } from '../../main/browser/extension/extension-files.ts'
import { TARVIO } from './device.ts'
import { putTabToSleep, startUsersBrowser } from './users-browser.ts'

/**
 * "Tell" writes the content of all elements that have an id into the title, joined by "|", so one
 * click shows what the typing did. The editable div has no value, hence the fall back to
 * innerText.
 */
const FIELDS = `<input id=line value=old><textarea id=lines>old</textarea><div id=rich contenteditable>old</div>
  <input id=short maxlength=3 value=old><input id=number type=number value=1><input id=date type=date value=2020-01-01>
  <input id=box type=checkbox><input id=secret type=password>
  <button onclick="document.title = Array.from(document.querySelectorAll('[id]'), (field) => field.value ?? field.innerText).join('|')">Tell</button>`
/**
 * The controls here back the cases of the click test, and their handlers leave a word in the title
 * as proof of the hit. The form has inputs named "id" and "children", which hide the form's own
 * properties of these names from any script that reads them. The custom element keeps its content
 * in a shadow root, and "Hang" blocks the page for good.
 */
const BUTTONS = `<ul><li>Ada <button>Delete</button><li>Bob <button onclick="done('Bob')">Delete</button></ul>
  <fieldset disabled><button>Off</button></fieldset><button style="display:none">Hidden</button>
  <a href="/linked" target="_blank">Link</a><button onclick="window.open('/opened')">Window</button>
  <button onmouseenter="this.title = 'open'" onclick="done(this.title)">Menu</button>
  <button onclick="for(;;);">Hang</button><form><input name=id><input name=children></form><iframe src="/frame"></iframe><my-part></my-part>
  <p onclick="done('Day')"><span style="cursor: pointer">15</span></p>
  <svg role=button aria-label=Drawn width=20 height=20 onclick="done('Drawing')"></svg>
  <script>
    function done(what) { document.title = what }
    const part = document.querySelector('my-part').attachShadow({ mode: 'open' })
    part.innerHTML = '<p>Deep<button onclick="done(1)">No</button></p><b onclick="done(\\'Night\\')" style="cursor: pointer">16</b><button onclick="done(\\'Part\\')">Inside</button>'
  </script>`
/**
 * A path that is not listed here is answered with "This is" and the path. The 20,000 letters of
 * "/long" put "End" behind them, so that a reader has to ask for a second part.
 */
const PAGES: Record<string, string> = {
  '/fields': FIELDS,
  '/buttons': BUTTONS,
  '/frame': `<button onclick="top.done('Frame')">Framed</button>`,
  '/long': `<p>${'a'.repeat(20_000)}<p>End`,
  '/needed': '<form><input type=checkbox checked><input placeholder=City required><button>Go</button></form>',
  '/form': '<form action="/sent"><input name=q><button onclick="q.value += \'!\'">Go</button></form>',
}

const home = mkdtempSync(join(tmpdir(), 'tarvio-pages-'))
const resourcesFolder = join(import.meta.dirname, '../../resources')
/**
 * The answer to "/slow" is begun and left open, so that page stays loading. The query belongs to
 * the url, so "/sent?q=roses%21" matches no page and gets the default text.
 */
const site = createServer(({ url = '' }, response) => {
  if (url === '/slow') return void response.write('<p>Half a page')
  response.setHeader('content-type', 'text/html').end(PAGES[url] ?? `<p>This is ${url}`)
})
const bridge = new ChromeExtensionBridge({
  ...{ homeFolder: home, platform: process.platform, now: Date.now, log() {} },
  system: { openAddress: async () => {} },
  localMethods: () => ({ listNames: () => [], invokeLocalMethod: async () => ({}) }),
})
/**
 * Replies name this pair as the workspace "tab:1".
 */
const owner = { ownerKind: 'tab', ownerId: '1' }
let base: string
let closeBrowser: () => Promise<unknown>

before(async () => {
  const app = {
    ...{ resourcesFolder, userDataFolder: join(home, 'data') },
    selfCommand: (args: string[]) => ({ command: TARVIO, args, env: {} }),
  }
  // The browser learns from these manifests which program to run for the extension, so they have
  // to be in place before it starts.
  new BrowserExtensionFiles({
    app,
    homeFolder: home,
    platform: process.platform,
    log() {},
  }).installNativeHostManifests()
  bridge.start()
  // With port 0 the system picks a free port, which is known once the server listens; the base
  // address is therefore built after this line.
  await once(site.listen(0, '127.0.0.1'), 'listening')
  base = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  closeBrowser = startBrowser('/own')
  // The browser connects in its own time, and a command sent earlier would have nobody to carry it
  // out.
  while (!bridge.getStatus().connected) await wait(50)
  await bridge.openTab(owner, `${base}/first`, true) // what is in front answers sooner
})
// The browser has to be gone before its home folder is removed, as it may still write there.
// closeAllConnections ends the answer of "/slow", which would otherwise keep the server open.
after(async () => {
  bridge.stop()
  await closeBrowser()
  site.close()
  site.closeAllConnections()
  rmSync(home, { recursive: true, maxRetries: 5 })
})

/** Answers what closes it again. */
function startBrowser(path: string, name?: string) {
  const extension = join(resourcesFolder, 'chrome-extension/tarvio-browser')
  const browser = startUsersBrowser(home, extension, base + path, name)
  // Listening starts along with the browser, so an exit is noticed even if it comes before anyone
  // asks. That also lets the function below be called twice, as happens to the first browser: the
  // second call gets the same settled promise.
  const ended = once(browser, 'exit')
  return () => {
    browser.kill()
    return ended
  }
}

const open = (path: string) => bridge.navigate(owner, base + path)
/**
 * Turns success and failure alike into a string, so that a table of cases can hold one pattern for
 * either.
 */
const outcomeOf = (reply: Promise<unknown>) =>
  reply.then(
    () => 'done',
    (error: Error) => error.message,
  )

test('fields take what a user could type there, and nothing else', async () => {
  // The cases run on one page and build on each other: "5" goes behind the 1 in the number field
  // and makes 15, and the refused "many" has to leave that 15 alone, although it asked to clear
  // the field.
  const cases: [id: string, text: string, clear: boolean, outcome: RegExp][] = [
    ['line', ' new', false, /done/],
    ['lines', 'a\nb', true, /done/],
    ['rich', ' new', false, /done/],
    ['short', 'er', false, /done/],
    ['number', '5', false, /done/],
    ['number', 'many', true, /does not take "many"/],
    ['date', '31.01.2027', true, /such as 2027-01-31/],
    ['box', 'x', true, /takes no text/],
  ]
  await open('/fields')
  const added: string[] = []
  for (const [id, text, clear, outcome] of cases) {
    const typed = bridge.type(owner, { selector: `#${id}`, text, clear })
    assert.match(await outcomeOf(typed), outcome, id)
    // Awaits the same promise a second time; a refusal counts as an empty reply here. The word
    // "behind" is expected where text was added to what the field held, so "lines", which was
    // cleared first, is not among them.
    if (/behind/.test(JSON.stringify(await typed.catch(() => '')))) added.push(id)
  }
  assert.deepEqual(added, ['line', 'rich', 'short', 'number'], 'the model learns that more stands there')
  assert.partialDeepStrictEqual(await bridge.type(owner, { selector: '#secret', text: 'x' }), { isSecret: true })
  let { title } = (await bridge.click(owner, { text: 'Tell' })) as { title: string }
  // The title can reach the browser later than the reply to the click, so it is asked for until
  // the joined values are in it.
  while (!title.includes('|')) ({ title } = (await bridge.waitFor(owner, { text: 'Tell' })) as { title: string })
  // In the order of the ids: a title turns the line break of "a\nb" into a space, "short" was full
  // with its three letters and takes no more, the date keeps its old value after the refusal, and
  // "on" is the value of a checkbox whether ticked or not.
  assert.equal(title, 'old new|a b|old new|old|15|2020-01-01|on|x')
})

test('a click hits what was meant or nothing, and stays in its tab', async () => {
  const cases: [text: string, outcome: RegExp][] = [
    ['Delete', /2 elements read "Delete".*in "Bob Delete"/],
    ['Off', /disabled/],
    ['Hidden', /not found/],
    ['Inside', /^Part$/],
    ['16', /^Night$/],
    ['Framed', /^Frame$/],
    ['Drawn', /^Drawing$/],
    ['15', /^Day$/],
    ['Menu', /^open$/],
    ['Link', /linked$/],
    ['Window', /opened$/],
  ]
  // The page is loaded anew for each case, so a title left by one click cannot pass for the result
  // of the next.
  for (const [text, outcome] of cases) {
    await open('/buttons')
    const reply = bridge.click(owner, { text }) as Promise<{ title: string; tabs: unknown[] }>
    // A click that opened a second tab would show up here as "another tab", which none of the
    // patterns match. "Link" and "Window" both ask for a new tab and must end in the same one.
    const told = await reply.then(
      ({ title, tabs }) => (tabs.length === 1 ? title : 'another tab'),
      ({ message }) => message,
    )
    assert.match(told, outcome, text)
  }
  const { elements } = (await open('/buttons')) as { elements: { text: string; selector: string }[] }
  // Both buttons lie outside the main document, one in a shadow root and one in a frame, so the
  // selector from the list has to lead back into these.
  for (const [text, title] of [
    ['Inside', 'Part'],
    ['Framed', 'Frame'],
  ]) {
    const { selector } = elements.find((element) => element.text === text)!
    assert.partialDeepStrictEqual(await bridge.click(owner, { selector }), { title })
  }
  // The page says "Deep", inside the shadow root, so this wait has to ignore case and look in
  // there too.
  assert.partialDeepStrictEqual(await bridge.waitFor(owner, { text: 'deep' }), { workspaceKey: 'tab:1' })

  await open('/long')
  assert.partialDeepStrictEqual(await bridge.readPage(owner), { truncated: true })
  // Reading from 20,000 on skips the letters of the first paragraph exactly and leaves the break
  // and the last word.
  assert.partialDeepStrictEqual(await bridge.readPage(owner, null, 20_000), { text: '\n\nEnd', truncated: false })

  await open('/needed')
  // The empty required field keeps the browser from sending the form, and the reply has to name
  // the field along with a reason.
  const stopped = (await bridge.click(owner, { text: 'Go' })) as { refusal: string; elements: object[] }
  assert.match(stopped.refusal, /"City" was refused: \w/)
  assert.partialDeepStrictEqual(stopped.elements[0], { checked: 'true' })
  await open('/form')
  // No selector is given, and the form has a single field. The handler of the button adds "!", so
  // the "%21" in the address below proves that the form was sent by way of its button.
  await bridge.type(owner, { text: 'roses', submit: true })
  assert.partialDeepStrictEqual(await bridge.waitFor(owner, { text: 'This is', timeout: 8_000 }), {
    url: `${base}/sent?q=roses%21`,
  })
})

test('tabs that the browser has put to sleep wake when they are read, and stay the same for the app', async () => {
  // Looks the tab up by its address, so that the number found after the sleep can be compared with
  // the one from before.
  const findOwn = async () => {
    const { tabs } = (await bridge.listAllTabs()) as { tabs: { tabId: number; url: string }[] }
    return tabs.find(({ url }) => url === `${base}/own`)!.tabId
  }
  const own = await findOwn()
  // Another tab comes to the front first, so that the one to be put to sleep is not the active
  // one.
  await bridge.openTab(owner, `${base}/front`, true)
  await putTabToSleep(home, own)
  assert.equal(await findOwn(), own)
  assert.partialDeepStrictEqual(await bridge.readTab(own), { text: 'This is /own' })

  let { browserTabId } = (await bridge.openTab(owner, `${base}/again`, false)) as { browserTabId: number }
  // Two rounds, because the number handed out after the first waking has to work for the second as
  // well.
  for (let sleep = 1; sleep <= 2; sleep++) {
    await putTabToSleep(home, browserTabId)
    const page = (await bridge.readPage(owner, browserTabId)) as { browserTabId: number }
    browserTabId = page.browserTabId // a model goes on with the number that it was told last
  }
})

test('pages that hang hold up neither the task nor another', async () => {
  assert.partialDeepStrictEqual(await open('/slow'), { text: 'Half a page' })
  await open('/buttons')
  const other = { ownerKind: 'tab', ownerId: '2' }
  // Both calls are under way together, so the second workspace is served while the page of the
  // first is stuck in its endless loop.
  const [hung, second] = await Promise.all([
    bridge.click(owner, { text: 'Hang' }),
    bridge.openTab(other, `${base}/second`),
  ])
  assert.match((hung as { text: string }).text, /does not answer/)
  assert.partialDeepStrictEqual(second, { text: 'This is /second' })
  assert.partialDeepStrictEqual(await bridge.openTab(owner, `${base}/next`), { text: 'This is /next' })
  const { tabs } = second as { tabs: { id: number }[] }
  // The tab exists but belongs to the other owner, so it has to be refused as if it were not
  // there.
  await assert.rejects(bridge.navigate(owner, `${base}/stolen`, tabs[0]!.id), /No tab \d+ in this workspace/)
})

test('a second browser leaves the app to the first one for as long as that runs', async (t) => {
  const { connectedSince } = bridge.getStatus()
  t.after(startBrowser('/other', 'google-chrome'))
  await once(site, 'request')
  await wait(5_000) // it asks every 3 seconds
  // The same time of connection means that the first browser was not replaced in between.
  assert.equal(bridge.getStatus().connectedSince, connectedSince)
  await closeBrowser()
  let tabs: { url: string }[] = []
  // Between the two browsers a reply may hold no tabs, which counts as an empty list until the
  // second one has connected.
  while (tabs[0]?.url !== `${base}/other`) {
    await wait(100)
    const reply = (await bridge.listAllTabs()) as { tabs?: typeof tabs }
    tabs = reply.tabs ?? []
  }
})
