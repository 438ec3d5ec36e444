/*
 * Drives the embedded browsers through their manager in an installed browser, against a small web
 * server that serves the pages below. The pages put what has happened to them into their title,
 * and the server notes each request, so the tests can check effects and not only answers. Most of
 * the work is done by one agent, "ada", whose session goes on from test to test, so the order of
 * the tests matters: some leave a tab or a page to the next, and counts of requests span the whole
 * run. Requests for confirmation end up in a shared list, where a test takes the newest and
 * answers it as the user would.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { AgentBrowsers } from '../../../desktop/chromium/agent-browsers/index.ts'
import { findInstalledBrowser } from '../../../desktop/chromium/installed-browser.ts'
import type { BrowserConfirmationRequest } from '../../../window-bridge/browser.ts'
import { workInBrowser } from '../../local-bridge/work-in-browser.ts'
import type { BrowserToolResult } from './action-result.ts'
import { BROWSER_TOOLS } from './eb-tools.ts'
import { EmbeddedBrowserManager } from './embedded-browser-manager.ts'
import type { PageStateSnapshot } from './page-snapshot.ts'
import { PageTimeoutError } from './page-timeout.ts'

/**
 * Found by path, without the query. Many handlers set document.title, since the title comes back
 * with an action's answer as pageTitle and shows which element was really hit.
 */
const PAGES: Record<string, string> = {
  '/': '<title>Start</title><a href="/sent" target="_blank">Elsewhere</a> <a href="/done" target="_blank">Sign in</a> <form action="/sent" method="post" target="_blank"><button>Print</button></form>',
  '/account': `<title>Account</title><button onclick="window.open('/consent', 'consent', 'width=500,height=600')">Sign in</button>
    <button onclick="window.open('/consent')">Sign in by a tab</button>
    <button onclick="const later = window.open(''); setTimeout(() => { later.location = '/consent' }, 100)">Sign in later</button>
    <button onclick="const own = window.open(''); fetch('/consent').then(async (page) => own.document.write(await page.text()))">Sign in here</button>
    <button onclick="window.open('').setInterval('if (!opener.location.href.includes(&quot;/account&quot;)) location = &quot;/consent&quot;', 50)">Sign in too late</button>
    <script>onmessage = ({ data }) => { document.title = data }</script>`,
  '/consent': `<title>Consent</title><button onclick="opener.postMessage('signed in', '*'); window.close()">Allow</button>`,
  '/done': '<title>Done</title><script>setInterval(close, 50)</script>',
  '/form': `<title>Form</title><form action="/sent"><input name="q" aria-label="Search" value="old text"></form>
    <select aria-label="Size"><option value="s">Small</option><option value="l">Large</option></select>
    <input aria-label="Code" oninput="this.value = this.value.toUpperCase()">
    <input aria-label="Fixed" value="1" readonly>
    <input aria-label="To" oninput="if (this.value.endsWith(',')) document.title += this.value, this.value = ''">`,
  '/sent': '<title>Sent</title><p>Thanks',
  '/chat': `<title>Chat</title><input aria-label="Message"><ul></ul><script>
    document.querySelector('input').onkeydown = ({ key, target }) => {
      if (key !== 'Enter') return
      document.querySelector('ul').innerHTML += '<li>' + target.value
      target.value = ''
    }</script>`,
  '/shop': `<title>Shop</title><button onclick="if (confirm('Sure?')) location.href = '/bought'">Buy now</button>`,
  '/card': `<title>Card</title><div role="link" tabindex="0" aria-label="Roses" style="padding: 20px; text-align: center"
    onclick="document.title = 'Roses'"><button onclick="document.title = 'Bought'; event.stopPropagation()">Buy now</button></div>`,
  '/closed': `<title>Closed</title><x-shop></x-shop><script>customElements.define('x-shop', class extends HTMLElement {
    connectedCallback() { this.attachShadow({ mode: 'closed' }).innerHTML = '<button>Buy now</button>' }
  })</script>`,
  '/cards': `<title>Cards</title><x-card></x-card><x-card></x-card><script>customElements.define('x-card',
    class extends HTMLElement { connectedCallback() {
      this.attachShadow({ mode: 'open' }).innerHTML = '<ul><li><article><p><button>Buy now</button></p></article></li></ul>'
    } })</script>`,
  '/payment': `<title>Payment</title><div style="cursor: pointer" onclick="document.title = 'paid'">Confirm</div>`,
  '/payment/form': '<form action="/bought"><button>Continue</button></form>',
  '/basket': `<title>Basket</title><iframe src="/payment/form"></iframe>`,
  '/basket-elsewhere': `<title>Basket</title><iframe></iframe><script>
    document.querySelector('iframe').src = location.origin.replace('127.0.0.1', 'localhost') + '/payment/form'</script>`,
  '/checkout': `<title>Checkout</title><iframe></iframe><script>
    document.querySelector('iframe').src = location.origin.replace('127.0.0.1', 'localhost') + '/shop'</script>`,
  '/bought': '<title>Bought</title><p>Yours',
  '/mail': '<title>Mail</title><button>Read message 0</button>',
  '/accounts': '<title>Accounts</title><button onclick="document.title = `deleted`">Delete account 1</button>',
  '/wait': '<title>Wait</title><button disabled>Read message 0</button>',
  '/list': `<title>List</title><button>Go</button><p style="width: 300px; font: 20px/2 monospace">Some words before
    <a href="#there">a link over two lines</a> and <a href="#elsewhere">another one</a></p><ul><li><button>Read 1</button><li><button>Read 2</button></ul>
    <script>const list = document.querySelector('ul')
    list.onclick = ({ target }) => { document.title = target.textContent }</script>`,
  '/pay': `<title>Pay</title><form action="/bought" method="post"><button>Go on</button><input type="submit" value="Pay now"></form>`,
  '/waits': '<title>Waits</title><img src="/hangs">',
  '/restless': `<title>Restless</title><script>setInterval(() => history.replaceState(0, '', '#' + Date.now()), 20)</script>`,
  '/covered': `<title>Covered</title><form action="/sent"><input aria-label="City"></form>
    <button style="position: absolute; inset: 0 0 auto; height: 60px" onclick="document.title = 'deleted'">Delete all</button>
    <p style="height: 3000px"><div role="combobox" tabindex="0" aria-label="Colour">Red</div><p style="height: 3000px">
    <script>onclick = ({ target }) => { document.title = target.innerText }</script>`,
  '/note': `<title>Note</title><div role="textbox" aria-label="Text" contenteditable style="padding: 20px; text-align: center">
    <button contenteditable="false" onclick="document.title = 'Sent'">Send</button></div>`,
  '/call': `<title>Call</title><a href="tel:1">Call us</a>
    <a href="tel:2" target="_blank">Call the shop</a> <a href="/file" target="_blank">Price list</a>
    <script>navigation.onnavigateerror = () => { document.title = 'refused' }</script>`,
  '/asks': `<title>Asks</title><button onclick="document.title = 'pressed'">Use a password</button>
    <button onclick="navigator.credentials.get({ publicKey: { challenge: new Uint8Array(32) } })">Use a passkey</button>
    <button onclick="navigator.credentials.get({ digital: { requests: [{ protocol: 'openid4vp-v1-unsigned', data: {} }] } })">Show a card</button>
    <button onclick="navigator.mediaDevices.getDisplayMedia()">Share the screen</button>
    <button onclick="fetch('/locked')">Show the archive</button>
    <button onclick="new Image().src = '/locked'">Show the camera</button>
    <button onclick="this.requestPointerLock()">Look around</button>`,
  '/locked': '<title>Locked</title>',
  '/terms': `<title>Terms</title><label><input type="checkbox" style="opacity: 0; position: absolute">■ I accept
    <a href="/sent">the terms and conditions of this shop</a></label>`,
  '/code': `<title>Code</title><input aria-label="Code" maxlength="1" oninput="nextElementSibling.focus()"><input maxlength="2">
    <input aria-label="Greeting" maxlength="10"><input aria-label="Expiry" maxlength="5" value="__/__"
      oninput="value = value.replace(/[^0-9]/g, '').padEnd(4, '_').replace(/^../, '$&/')">`,
  '/feed': `<title>Feed</title><body style="margin: 0; height: 100vh; display: flex"><nav>Menu</nav>
    <main style="flex: 1; overflow: auto"><p style="height: 3000px">News</p></main>`,
  '/rules': `<title>Rules</title><body style="overflow: hidden"><p style="height: 3000px"><dialog open style="position: fixed;
    inset: 0 auto auto 0; height: 300px; overflow: auto"><p style="height: 3000px"></dialog>`,
  '/menu': `<title>Menu</title><body style="height: 3000px" onscroll="document.title = 'closed'"><button>Sign out</button>`,
  '/offer': `<title>Offer</title><style>@keyframes pulse { 50% { transform: scale(1.2) } }</style>
    <button style="animation: pulse 1s infinite" onclick="document.title = 'begun'">Begin</button>`,
  '/plain': `<title>Plain</title><input class="search"><div contenteditable id="note">Dear Ann</div>
    <p onclick="document.title = innerText"><span style="cursor: pointer">15 <b>May</b></span>
    <form><input placeholder="City" required><button>Next</button></form>`,
  '/banner': `<title>Banner</title><p style="height: 900px"><button onclick="document.title = 'read'">Read</button></p>
    <iframe style="margin: 50px; transform: scale(0.5)"></iframe><script>onmessage = ({ data }) => { document.title = data }
    document.querySelector('iframe').src = location.hash.slice(1) + '/consent-form'</script>`,
  '/consent-form': `<b style="cursor: pointer" onclick="setTimeout(() => { while (true); })">Why</b><p style="height: 50px">Cookies?</p><input aria-label="Name"><p style="height: 900px"></p>
    <button onclick="parent.postMessage('accepted ' + document.querySelector('input').value, '*')">Accept all</button>`,
  '/book': `<title>Book</title><body style="overflow: hidden"><p style="height: 3000px"><iframe style="position: fixed; inset: 0"
    width="1000" height="600"></iframe><script>document.querySelector('iframe').src = location.hash.slice(1) + '/trip'</script>`,
  '/part': `<title>Part</title>${'<ul><li>'.repeat(20)}<button onclick="document.title = 'deep'">Deep</button>${'</ul>'.repeat(20)}
    <x-day></x-day><script>customElements.define('x-day', class extends HTMLElement { connectedCallback() {
      this.attachShadow({ mode: 'open' }).innerHTML = '<b style="cursor: pointer" onclick="document.title = innerText">16 May</b>'
    } })</script>`,
  '/trip': `<title>Trip</title><input type="date"><input type="number" aria-label="Budget"><p style="height: 3000px">`,
  '/rows': `<title>Rows</title><table>${['Ann', 'Bob'].map((name) => `<tr><td>${name}<td><p><button>Delete</button>`).join('')}</table>
    <label>From <input type="date"></label><input type="date" aria-label="To">${'<a href="/">More</a>'.repeat(100)}
    <x-pay role="button" tabindex="0" title="Pay now"></x-pay><script>document.querySelector('x-pay').type = {}</script>`,
  '/dialog': `<title>Dialog</title><button onclick="alert('Hello'); document.title = 'after'">Greet</button>
    <button onclick="if (confirm('All?')) document.title = 'empty'">Empty</button>
    <button onclick="location.href = '/sent?news=' + confirm('News?')">Next</button>
    <p role="alert" hidden>Failed</p><p role="status">Open</p><button onclick="document.querySelector('[role=status]').innerText = 'Sold out'">Order</button>
    <button onclick="document.querySelector('input').click()">Attach</button><input type="file" hidden>`,
}
/**
 * In the order of arrival, with the query. A POST carries its method in front, so '/sent' and
 * 'POST /sent' can be counted apart.
 */
const requests: string[] = []
const server = createServer((request, response) => {
  requests.push(request.method === 'POST' ? `POST ${request.url}` : request.url!)
  response.setHeader('content-type', 'text/html')
  // Left without an answer, so the page '/waits', which has its picture there, never finishes
  // loading.
  if (request.url === '/hangs') return
  // The browser would ask its user for a name and password here.
  if (request.url === '/locked') response.writeHead(401, { 'www-authenticate': 'Basic realm="Archive"' })
  // Turns the answer into a download, whatever page it would have been.
  if (request.url === '/file') response.setHeader('content-disposition', 'attachment')
  // '/form?again' is looked up as '/form'. Paths without a page of their own get the start page.
  response.end(PAGES[request.url!.split('?')[0]!] ?? PAGES['/'])
})
/**
 * Holds everything the run writes: the browsers' stores, the agents' folders, the token and the
 * files of one test. It is removed at the end.
 */
const folder = mkdtempSync(join(tmpdir(), 'embedded-browsers-'))
const chromiums = new AgentBrowsers({ locateFolder: () => join(folder, 'stores'), findBrowser: findInstalledBrowser })
const confirmations: BrowserConfirmationRequest[] = []
/**
 * Known only once the server listens, as the port is chosen then.
 */
let site: string

/**
 * A function, because the test of a restart needs a second manager on the same folder and the same
 * browsers.
 */
function createManager() {
  return new EmbeddedBrowserManager({
    browsers: chromiums,
    clipboard: { read: async () => 'pasted', write: async () => {} },
    locateAgents: () => join(folder, 'agents'),
    deviceFolder: folder,
    getAgentConfig: () => undefined,
    // The folder 'own' stands for the files of the agent; one test puts a file beside it that must
    // stay unseen.
    mayShowFile: (_agentId, url) => url.includes('/own/'),
    // One chat counts as busy by its name, which decides who may act where two chats share a
    // browser.
    isCliAtWork: (chatTabId) => chatTabId === 'at work',
    organisationMemories: {} as never,
    providerManager: {} as never,
    completionTransport: {} as never,
    broadcastToWindows: (channel, ...args) => {
      // Nobody is asked in a window here. The requests are collected, and a test allows one by
      // issuing a token for it.
      if (channel === 'browser:confirmation-required') confirmations.push(args[0] as BrowserConfirmationRequest)
    },
    sendToMainWindow: () => {},
    now: Date.now,
    log: (message) => process.env['SHOW_LOG'] && console.log(message),
  })
}
/**
 * Not a constant, since a test destroys it and goes on with a new one. The helpers below therefore
 * read it anew on each call.
 */
let browsers = createManager()

before(async () => {
  // Port 0 lets the system pick a free one, so that several runs don't get in each other's way.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // Can be set only now that the port is known, and before a test opens the first browser.
  process.env['TARVIO_OUTSIDE_BASE'] = site
})
after(async () => {
  browsers.destroyAll()
  await chromiums.close()
  server.close()
  // The request to '/hangs' is still open, and close alone would wait for it to end.
  server.closeAllConnections()
  // Last, since the browsers may write into the folder until they have been closed.
  rmSync(folder, { recursive: true, force: true })
})

/**
 * Goes through the same entry as a tool call of the agent, with confirmation and control checks,
 * not straight to the session.
 */
const act = (action: string, params: object = {}) =>
  browsers.executeToolAction('ada', 'Ada', action, params as Record<string, unknown>)
const open = (path: string) => act('navigate', { url: `${site}${path}` })
async function readState(): Promise<PageStateSnapshot> {
  return JSON.parse((await act('get_state')).data as string)
}
/**
 * Reads the state anew for each name and takes the first element that bears it. The number comes
 * back as an object, ready to be spread into the parameters of an action.
 */
async function indexOf(name: string): Promise<{ interactive_index: number }> {
  const { elements } = await readState()
  const found = elements.find((element) => element.name === name)
  assert.ok(found, `${name} is not among ${JSON.stringify(elements)}`)
  return { interactive_index: found.interactive_index }
}
/**
 * list_tabs answers with a line for each tab.
 */
const countTabs = async () => String((await act('list_tabs')).data).split('\n').length
/**
 * Runs straight in the tab, past the eval tool, which refuses code that does more than read. The
 * tests use it to change pages and to look at them.
 */
const evaluate = (code: string) => browsers.getSession('ada')!.activeTab!.evaluate(code)
/**
 * Compares the error and not the success flag, so that a failing test shows the message.
 */
const succeeded = (result: BrowserToolResult) => assert.equal(result.error, undefined)

test('text replaces what a field held, and is sent once', async () => {
  succeeded(await open('/form'))
  // The field holds "old text" at first. If that were kept, it would show up in the address of the
  // next page.
  const sent = await act('type', { ...(await indexOf('Search')), text: 'new text', submit: true })
  succeeded(sent)
  assert.equal(sent.pageUrl, `${site}/sent?q=new+text`)
  // Submitting must not send the form twice, as by a key and by a click.
  assert.equal(requests.filter((path) => path.startsWith('/sent')).length, 1)

  await open('/form')
  const code = await indexOf('Code')
  // A hundred characters, and the field turns each input into capitals, which rewrites its value
  // while the typing goes on.
  const long = 'sw'.repeat(50)
  await act('type', { ...code, text: long, clear: false })
  await act('type', { ...code, text: '1a', clear: false })
  // The number 5 and the word 'false' stand for loosely typed parameters: both must work as "5"
  // and as false, or the text before would be cleared.
  const steps = [{ params: { ...code, text: 5, clear: 'false' } }, { params: { ...code, text: 'b', clear: false } }]
  succeeded(await act('batch', { actions: steps.map((step) => ({ tool: 'eb_type', ...step })) }))
  // The hundred letters, then "1a", "5" and "b", with nothing lost or doubled, all in capitals.
  assert.equal(await evaluate('document.querySelectorAll("input")[1].value'), `${long}1a5b`.toUpperCase())
  const search = await indexOf('Search')
  // Sent at the same time without waiting. If the two were mixed, letters of one would land in the
  // field of the other.
  await Promise.all([act('type', { ...code, text: 'one' }), act('type', { ...search, text: 'other' })])
  assert.equal(
    await evaluate('[...document.querySelectorAll("input")].map(({ value }) => value).join()'),
    'other,ONE,1,',
  )
  // The field empties itself at the comma and moves the text to the title. That it is empty
  // afterwards must not count as a failure to type.
  assert.equal((await act('type', { ...(await indexOf('To')), text: 'Bob,' })).pageTitle, 'FormBob,')
  assert.equal((await act('type', { ...(await indexOf('Fixed')), text: '2' })).reason, 'element_not_editable')
  const size = await indexOf('Size')
  // A list takes only what it offers, so the error names the options for the next try.
  assert.match((await act('type', { ...size, text: 'Huge' })).error!, /only "Small", "Large"/)
  assert.match(String((await act('click', size)).data), /its options: "Small", "Large"/)
  // Matches "Large" although the case differs. The value of that option is "l".
  succeeded(await act('type', { ...size, text: 'large' }))
  assert.equal(await evaluate('document.querySelector("select").value'), 'l')

  await open('/code')
  await act('type', { ...(await indexOf('Code')), text: '1234' })
  const typed = await evaluate('[...document.querySelectorAll("input")].map(({ value }) => value).join()')
  // The first field takes one character and passes the focus on, the second takes "23", and the
  // "4" finds no room.
  assert.equal(typed, '1,23,,__/__', 'as by a user')
  const { elements } = await readState()
  const field = { id: elements.find(({ role, name }) => role === 'textbox' && name === 'Greeting')!.id }
  succeeded(await act('type', { ...field, text: 'Dear Ann' }))
  // "Dear Ann" has 8 characters of the 10 allowed, so only " a" still fits. The agent is told, or
  // it would believe that the whole text stands there.
  assert.match((await act('type', { ...field, text: ' and Bob', clear: false })).error!, /no more characters/)
  assert.equal(await evaluate('document.activeElement.value'), 'Dear Ann a')
  // The field keeps a mask: after the "1" it rewrites itself to "1_/__". The text must come out
  // right although the value never equals what was typed so far.
  succeeded(await act('type', { ...(await indexOf('Expiry')), text: '12/31' }))
  assert.equal(await evaluate('document.activeElement.value'), '12/31')

  await open('/chat')
  await act('type', { ...(await indexOf('Message')), text: 'Hi', submit: true })
  // The page empties the field at Enter, so the message is looked for in the list.
  assert.equal(await evaluate('document.querySelector("ul").innerText'), 'Hi')
})

test('a date is typed in its parts, and what does nothing is no success', async () => {
  await open('/trip')
  const { elements } = await readState()
  const enter = (name: string, text: string) =>
    act('type', { id: elements.find((element) => element.name.startsWith(name))!.id, text })
  // The browser shows a date field as separate parts, and each is named and filled like a field of
  // its own. Together they give 2027-03-04.
  for (const [part, text] of Object.entries({ Month: '3', Day: '04', Year: '2027' })) succeeded(await enter(part, text))
  // A whole date doesn't fit into the month. The part must keep its "03", and the error says what
  // it takes.
  assert.match((await enter('Month', '2028-01-02')).error!, /takes 1 to 12, and shows "03"/)
  // A number field drops what is no number, so without the error the agent would take an empty
  // field for a filled one.
  assert.match((await enter('Budget', '1,000')).error!, /only a number/)
  assert.equal(
    await evaluate('[...document.querySelectorAll("input")].map(({ value }) => value).join()'),
    '2027-03-04,',
  )
  assert.equal((await act('press', { key: 'Control+a' })).reason, 'invalid_input')
  // Otherwise the key would go to the field that still has the focus, and not scroll the page.
  await evaluate('document.activeElement.blur()')
  await act('press', { key: 'PageDown' })
  assert.ok(Number(await evaluate('scrollY')) > 0)
})

test('typing presses nothing that lies above a field, sends nothing unasked, and lands in no other field', async () => {
  // A button lies over the field "City", so a click at the field's place would set the title to
  // "deleted".
  await open('/covered')
  const city = await indexOf('City')
  // A line break alone must not work like Enter, which would send the form.
  succeeded(await act('type', { ...city, text: '\n' }))
  succeeded(await act('type', { ...city, text: 'Rome' }))
  assert.equal(await evaluate('document.title'), 'Covered')
  succeeded(await act('type', { ...(await indexOf('Colour')), text: 'Blue' }))
  // "Red" is the title that the click on the box has set, and "Rome" is what the other field
  // holds. "Blue" must not have been added to it.
  assert.equal(await evaluate('document.title + document.querySelector("input").value'), 'RedRome')
  await open('/note')
  // The button sits in the middle of the editor, just where a click to focus it would land.
  assert.equal(
    (await act('type', { ...(await indexOf('Text')), text: 'Hi' })).pageTitle,
    'Note',
    'not the button in it',
  )
})

test('a purchase waits until the user allows it, and each permission is good for one', async () => {
  // The address gets 800 more characters, so the confirmation has to cope with a long one, too.
  await open(`/shop?${'long'.repeat(200)}`)
  const button = await indexOf('Buy now')
  // The first try presses nothing. It fails with a reason that the agent should not answer by
  // trying again, and leaves a request for the user.
  const refused = await act('click', button)
  assert.deepEqual([refused.reason, refused.retryable], ['awaiting_confirmation', false])
  const { agentId, targetFingerprint, actionType, reason } = confirmations.at(-1)!
  assert.deepEqual([agentId, actionType, reason], ['ada', 'click', 'purchase'])
  assert.equal((await act('press', { key: 'Tab' })).success, true)
  // With the focus on the button a space would press it, so keys need the same permission as
  // clicks.
  assert.equal((await act('press', { key: ' ' })).reason, 'awaiting_confirmation')
  const script = 'document.querySelector("button").click()'
  const later = `({ then() { ${script} } })`
  // The same click in three forms: called plainly, reached by a computed name, and hidden in an
  // object whose `then` runs when an async function returns it.
  for (const code of [script, script.replace('.click', '["click"]'), `(async () => ${later})()`]) {
    assert.match(JSON.stringify((await act('eval', { code })).data), /may only read/)
  }
  await act('eval', { code: later, await_promise: true })
  // Plain reading still works, whether the value is the last expression or is returned.
  for (const result of ['title', 'return title']) {
    const code = `const { title } = document; ${result}`
    assert.partialDeepStrictEqual(await act('eval', { code }), { data: { result: 'Shop' } })
  }
  assert.match(JSON.stringify((await act('eval', { code: `${script}; return 1` })).data), /may only read/)
  browsers.confirmations.issueConfirmationToken(confirmations.at(-1)!)

  // The permission is bound to agent, kind of action, reason and the fingerprint of the button, as
  // the first request named them.
  browsers.confirmations.issueConfirmationToken({ agentId, targetFingerprint, actionType, reason })
  const rename = (name: string) => evaluate(`void (document.querySelector('button').textContent = '${name}')`)
  // The element stays the same and only its label changes. That is enough to put it outside the
  // permission.
  await rename('Buy two')
  assert.equal((await act('click', button)).reason, 'awaiting_confirmation', 'it is another purchase')
  assert.equal((await act('press', { key: 'Return' })).reason, 'awaiting_confirmation')
  await rename('Buy now')
  // Writing innerHTML replaces the button by a new one and changes the text beside it. The
  // permission must still fit, or it would be lost on any page with a clock.
  await evaluate('void (document.body.innerHTML += " 9:59")') // as a countdown does
  // The page asks "Sure?" on top. It is answered with yes, as the user has allowed this click, and
  // so the next page is reached.
  const bought = await act('click', button)
  succeeded(bought)
  assert.equal(bought.pageTitle, 'Bought')
  await open('/shop')
  // The same button on the same page once more: the permission was used up by the purchase before.
  assert.equal((await act('click', await indexOf('Buy now'))).reason, 'awaiting_confirmation')
  await open('/cards')
  // Two components that look the same, each with a "Buy now" of its own. Only their places in the
  // page differ.
  const [rose, tulip] = (await readState()).elements
  await act('click', { id: rose!.id })
  browsers.confirmations.issueConfirmationToken(confirmations.at(-1)!)
  assert.equal((await act('click', { id: tulip!.id })).reason, 'awaiting_confirmation', 'of another card')
  // Neither is plain from the button alone: one is a div with a pointer cursor, the other reads
  // just "Continue" and stands in a frame.
  for (const [path, name, what] of [
    ['/payment', 'Confirm', 'of what looks like a button'],
    ['/basket', 'Continue', 'of a frame that takes the money'],
  ] as const) {
    await open(path)
    assert.equal((await act('click', await indexOf(name))).reason, 'awaiting_confirmation', what)
  }
  await open('/card')
  // The card has the "Buy now" in its middle. A click on the card must be placed beside the
  // button, or it would set the title to "Bought".
  assert.equal((await act('click', await indexOf('Roses'))).pageTitle, 'Roses', 'not the button on it')
  await open('/closed')
  // A closed component can't be looked into by scripts of the page, so the button is reached with
  // the Tab key.
  await act('press', { key: 'Tab' })
  assert.equal((await act('press')).reason, 'awaiting_confirmation', 'also within a closed component')
  for (const [path, name] of [
    ['/checkout', 'Buy now'],
    ['/basket-elsewhere', 'Continue'],
  ] as const) {
    await open(path)
    assert.equal(
      (await act('click', await indexOf(name))).reason,
      'awaiting_confirmation',
      'in a frame of another site',
    )
    await act('press', { key: 'Tab' })
    assert.equal((await act('press')).reason, 'awaiting_confirmation', 'and there with a key')
  }
  // Browsers drop the leading space and the line break when they read an address, which leaves one
  // that runs the script.
  assert.equal((await act('navigate', { url: ` java\nscript:${script}` })).success, false)
})

test('a page that came after a payment is loaded anew without paying again', async () => {
  await open('/pay')
  // The "Pay now" is an input element, too, but a button, so typing into it is refused before
  // anything is pressed.
  assert.equal((await act('type', { ...(await indexOf('Pay now')), text: 'yes' })).reason, 'element_not_editable')
  succeeded(await act('click', await indexOf('Go on')))
  // Loading the answer to a POST again would normally send the form once more. The count over the
  // whole run shows that it did not.
  succeeded(await browsers.getSession('ada')!.reload())
  assert.equal(requests.filter((request) => request === 'POST /bought').length, 1)
})

test('an element of the page before never stands for another one', async () => {
  await open('/mail')
  const { elements } = await readState()
  // The new page has a button where the old one had its own, but it deletes an account.
  await open('/accounts')
  const missed = await act('click', { id: elements[0]!.id })
  // An id is looked for again by what was known of its element, and nothing here fits. A bare
  // number carries no such knowledge, so it is simply stale.
  assert.equal(missed.reason, 'fingerprint_unresolvable')
  assert.equal((await act('click', { interactive_index: 0 })).reason, 'stale_target')
  assert.equal(await evaluate('document.title'), 'Accounts')

  await open('/wait')
  // The button is disabled, so a click waits for it to become usable. That leaves time for the
  // page to change underneath.
  const disabled = await indexOf('Read message 0')
  const elsewhere = `${site.replace('127.0.0.1', 'localhost')}/accounts`
  // Leaves for the other page after 300 ms, while the click below is still waiting. A click that
  // went on there would set the title to "deleted".
  await evaluate(`void setTimeout(() => { location = '${elsewhere}' }, 300)`)
  assert.equal((await act('click', disabled)).success, false)
  assert.equal(await evaluate('document.title'), 'Accounts', 'it came while the button was waited for')

  await open('/form')
  const { id } = (await readState()).elements.find(({ name }) => name === 'Search')!
  // The same form with another query: here the id may be found again, so the agent need not read
  // the page anew.
  await act('navigate', { url: `${site}/form?again` })
  succeeded(await act('type', { id, text: 'secret' }))
  // The form looks the same but belongs to another host, and what was meant for the first must not
  // be typed there.
  await act('navigate', { url: `${site.replace('127.0.0.1', 'localhost')}/form` })
  assert.equal((await act('type', { id, text: 'secret' })).reason, 'fingerprint_unresolvable', 'of another site')
})

test('an element is found again in a list that was drawn anew, or not at all', async () => {
  await open('/list')
  // The link breaks over two lines, so the middle of the box around it can lie on other text. The
  // click has to hit one of its pieces.
  const link = await act('click', await indexOf('a link over two lines'))
  assert.equal(link.pageUrl, `${site}/list#there`)
  const { elements } = await readState()
  const [first, second] = ['Read 1', 'Read 2'].map((name) => ({
    id: elements.find((known) => known.name === name)!.id,
  }))
  // Every button in the list becomes a new element, and the first also changes its label. The
  // second can be told by its name, while the first must not be mistaken for "Delete 1".
  await evaluate('void (list.innerHTML = list.innerHTML.replace("Read 1", "Delete 1"))')
  succeeded(await act('click', second))
  assert.equal(await evaluate('document.title'), 'Read 2')
  assert.equal((await act('click', first)).success, false)
  assert.equal(await evaluate('document.title'), 'Read 2')
})

test('no page writes into the folder for downloads, and the agent is told', async () => {
  // Here the agent asks for the address itself, so the refusal is the answer to its navigation.
  assert.equal((await open('/file')).reason, 'unexpected_download')
  const states: string[] = []
  const off = browsers.getSession('ada')!.activeTab!.on('Page.downloadProgress', ({ state }) => states.push(state))
  // Now the page starts the download. There is no answer to look at, so the browser's own progress
  // events are followed.
  await evaluate(`void (location = '${site}/file')`)
  // For up to 5 seconds: 100 tries, 50 ms apart.
  for (let tries = 0; tries < 100 && !states.includes('canceled'); tries++) await wait(50)
  off()
  // Repeated events count once. A state "completed" among them would mean that a file had been
  // written.
  assert.deepEqual([...new Set(states)], ['inProgress', 'canceled'])
})

test('no page calls another program: the question whether it may would take every click from then on', async () => {
  await open('/call')
  // The page hears that its navigation was stopped and says so in its title.
  assert.equal((await act('click', await indexOf('Call us'))).pageTitle, 'refused')
  // Both links ask for a new tab and then bring no page, one because of its scheme, the other as a
  // download. The agent must end up where it was, with one tab.
  for (const name of ['Call the shop', 'Price list']) {
    const { pageUrl } = await act('click', await indexOf(name))
    assert.deepEqual([pageUrl, await countTabs()], [`${site}/call`, 1], 'no window stays open')
  }
  // Without a scheme, "localhost:" itself would be read as one. The error tells what an address
  // has to begin with.
  for (const url of ['localhost:3000', 'shop.example/cart']) {
    assert.match((await act('navigate', { url })).error!, /begin with https/)
  }
})

test('a box that the page has drawn itself is ticked, and no link beside it is followed', async () => {
  await open('/terms')
  const { elements } = await readState()
  // The real box is invisible and the label beside it holds a link. A click in the middle of the
  // label could follow that link to '/sent'.
  await act('click', { id: elements.find(({ role }) => role === 'checkbox')!.id })
  assert.equal(await evaluate('document.title'), 'Terms')
  assert.equal((await readState()).elements.find(({ role }) => role === 'checkbox')!.value, 'checked')
})

test('an application that scrolls only a part of itself is scrolled there', async () => {
  // In '/feed' a part of the page scrolls, in '/trip' the page itself, in '/rules' a dialog above
  // a page that stays still.
  for (const [path, area] of [
    ['/feed', 'main'],
    ['/trip', 'body'],
    ['/rules', 'dialog'],
  ] as const) {
    await open(path)
    // Down by 700 from the top, then up by 100, which leaves 600. The position told has to be that
    // of the area which moved.
    assert.match(String((await act('scroll', { amount: 700 })).data), /scrollY: 700/)
    await act('scroll', { direction: 'up', amount: 100 })
    assert.equal(await evaluate(`document.querySelector('${area}').scrollTop`), 600)
  }
  await open('/menu')
  // The menu closes at the first scroll, so a button that is in view already must not be scrolled
  // to before the click.
  assert.equal((await act('click', await indexOf('Sign out'))).pageTitle, 'Menu', 'what is in view stays where it is')
})

test('fields without a label, plain editors and what only looks like a button can be used, too', async () => {
  await open('/plain')
  // Without a label the element is named by its tag with its class or id, so that the agent has
  // something to go by.
  succeeded(await act('type', { ...(await indexOf('input.search')), text: 'Shoes' }))
  succeeded(await act('type', { ...(await indexOf('div#note')), text: 'Dear Bob' }))
  // The text is spread over two elements and the handler sits on the paragraph around them. It is
  // still listed once, under the whole text.
  assert.equal((await act('click', await indexOf('15 May'))).pageTitle, '15 May')
  assert.equal(await evaluate('document.querySelector("input").value + note.innerText'), 'ShoesDear Bob')
  // The required field is empty, so the browser keeps the form back and shows a bubble that the
  // agent can't see. Its words depend on the language, so any will do here.
  const stopped = await act('click', await indexOf('Next'))
  assert.match(String(stopped.data), /does not take what stands in "City": \w/, 'the browser tells its user so')
})

test('whoever reads a long page is told how much there is, and how to read on', async () => {
  await open(`/banner#${site}`)
  // Long enough for the first part to end among these letters, so that the text of the frame is
  // left for the second.
  await evaluate(`document.querySelector('p').textContent = 'a'.repeat(10_240)`)
  const { text } = JSON.parse(String((await act('extract_text')).data))
  // The number to go on with is taken from the answer itself, as an agent would do it.
  const [, skip] = /a\n\[truncated, \d+ characters in all. Read on with skip (\d+)\]$/.exec(text)!
  assert.match(
    String((await act('extract_text', { skip: Number(skip) })).data),
    /^\s*Why\s+Cookies\?/,
    'also in a frame',
  )
})

test('what lies deep in lists, or in a component, can be pressed, too', async () => {
  // The button lies twenty lists deep, and the second target is inside a component. Both have to
  // be among the listed elements and be hit in the right place.
  await open('/part')
  assert.equal((await act('click', await indexOf('Deep'))).pageTitle, 'deep')
  assert.equal((await act('click', await indexOf('16 May'))).pageTitle, '16 May')
})

test('what stands in a frame can be used, also of another site, but not through what lies above it', async () => {
  const elsewhere = site.replace('127.0.0.1', 'localhost')
  // The same frame twice, once from the page's own origin and once from another one, since the two
  // are reached in different ways.
  for (const frameSite of [site, elsewhere]) {
    await open(`/banner#${frameSite}`)
    succeeded(await act('type', { ...(await indexOf('Name')), text: 'Ada' }))
    // The frame is shifted by a margin and drawn at half its size, so its coordinates have to be
    // converted. Its button sends the name that was typed to the page, which shows it as the
    // title.
    assert.equal((await act('click', await indexOf('Accept all'))).pageTitle, 'accepted Ada')
    assert.match(String((await act('extract_text')).data), /Cookies\?/)
    // First an element with a handler, then another frame, each spread over the whole window. The
    // click must be refused, not passed to what lies on top.
    for (const cover of ['<div onclick="document.title = 0"', '<iframe src="/shop"']) {
      await evaluate(
        `document.body.insertAdjacentHTML('beforeend', '${cover} id="cover" style="position: fixed; inset: 0; width: 100%; height: 100%">')`,
      )
      assert.equal((await act('click', await indexOf('Accept all'))).reason, 'element_obscured', cover)
      assert.equal(await evaluate('document.title'), 'accepted Ada')
      // With this the cover lets clicks through, so it is in the way no more although it still
      // lies above.
      await evaluate('void (cover.style.pointerEvents = "none")')
      succeeded(await act('click', await indexOf('Accept all')))
      await evaluate('cover.remove()')
    }

    await open(`/book#${frameSite}`)
    await act('scroll', { amount: 700 })
    // Again 700 down and 100 up, but now within the frame, as the page around it can't be
    // scrolled.
    assert.match(String((await act('scroll', { direction: 'up', amount: 100 })).data), /scrollY: 600/)
  }
  await open(`/banner#${elsewhere}`)
  const { id } = (await readState()).elements.find(({ name }) => name === 'Name')!
  const { pageFrames: frames } = browsers.getSession('ada')!.activeTab!
  const [, seen] = await frames.listDocuments()
  // The frame moves to another host while the page around it stays, so the id must lose its
  // meaning although no navigation of the tab took place.
  await evaluate(
    `void (document.querySelector('iframe').src = '${elsewhere.replace('localhost', 'other.localhost')}/consent-form')`,
  )
  let later = seen
  // Goes on until the frame has a different document. An empty second entry means that it is
  // between the two.
  while (!later || later === seen) [, later] = await frames.listDocuments()
  assert.equal((await act('type', { id, text: 'secret' })).reason, 'stale_target', 'of another site')
  // The handler starts an endless loop in the frame. The page around it has to stay usable, so
  // nothing may wait for that frame for good.
  await act('click', await indexOf('Why'))
  assert.equal((await act('click', await indexOf('Read'))).pageTitle, 'read', 'while the frame hangs')
})

test('a button that pulses without end can be clicked', async () => {
  await open('/offer')
  // Its size never comes to rest, so a click that waited for the button to hold still would not be
  // made.
  assert.equal((await act('click', await indexOf('Begin'))).pageTitle, 'begun')
})

test('a page can still be used after it had the browser ask for something, unseen', async () => {
  const questions = [
    'Use a passkey',
    'Show a card',
    'Share the screen',
    'Show the archive',
    'Show the camera',
    'Look around',
  ]
  for (const question of questions) {
    // By the name localhost, since passkeys are not offered to a page whose host is a bare number.
    await act('navigate', { url: `${site.replace('127.0.0.1', 'localhost')}/asks` })
    await act('click', await indexOf(question))
    // The proof for each question: the next click still reaches the page, with no prompt left open
    // that would swallow it.
    assert.equal((await act('click', await indexOf('Use a password'))).pageTitle, 'pressed', question)
  }
  // The page that wants a password is shown as the server sent it, without waiting for somebody to
  // log in.
  assert.equal((await open('/locked')).pageTitle, 'Locked')
})

test('what opens a tab is told, as the agent goes on there', async () => {
  await open('/')
  const opened = await act('click', await indexOf('Elsewhere'))
  // The answer to the click already names the new tab's address, so the agent knows that it goes
  // on there.
  assert.deepEqual([opened.pageUrl, opened.observed_change?.url_changed], [`${site}/sent`, true])
  assert.notEqual(browsers.getSession('ada')!.activeTabId, 'eb-tab-1')
  succeeded(await act('close_tab'))
  // The form goes out by POST into a new tab. Opening that tab by its address alone would lose
  // what the form holds.
  assert.equal((await act('click', await indexOf('Print'))).pageUrl, `${site}/sent`)
  succeeded(await browsers.getSession('ada')!.reload())
  assert.equal(requests.filter((request) => request === 'POST /sent').length, 1, 'with what the form holds, and once')
  succeeded(await act('close_tab'))

  // The page behind this link closes itself after 50 ms.
  await act('click', await indexOf('Sign in'))
  while ((await countTabs()) > 1) await wait(50)
  assert.equal((await readState()).title, 'Start', 'the new tab has closed itself, and is not opened again')
  // A second request would mean that the tab had been opened again after it had closed itself.
  assert.equal(requests.filter((path) => path === '/done').length, 1)
})

test('a window for a sign-in is a tab like others, and tells the page that has opened it', async () => {
  await act('new_tab', { url: `${site}/account` })
  // Four ways to open the window: with a size, as a plain tab, empty with the address set later,
  // and empty with the page written into it, so that it never gets an address of its own.
  for (const way of ['Sign in', 'Sign in by a tab', 'Sign in later', 'Sign in here']) {
    await open('/account')
    await act('click', await indexOf(way))
    // The window may become the active tab only after the click has been answered, so the state is
    // read until it shows.
    while ((await readState()).title !== 'Consent') await wait(10)
    assert.ok(await browsers.getPicture('ada', 80), 'the user sees it')
    succeeded(await act('press', { key: 'Tab' }))
    succeeded(await act('click', await indexOf('Allow')))
    // "Allow" sends a message to the page that opened the window, then closes it. The title shows
    // that the message arrived and that its tab is active again.
    while ((await readState()).title !== 'signed in') await wait(10)
    assert.ok(await browsers.getPicture('ada', 80))
  }
  await act('click', await indexOf('Sign in here'))
  while ((await readState()).title !== 'Consent') await wait(10)
  const session = browsers.getSession('ada')!
  const { opener } = session.activeTab!
  // The window is active while the tab that opened it is closed from outside.
  await session.closeTab(opener!.id)
  while (!opener!.isGone) await wait(10)
  assert.ok(await indexOf('Allow'), 'it stays without the page that has written it')
  await open('/account')
  // The empty window stays without an address until the page that opened it has been left, and
  // only then loads one.
  await act('click', await indexOf('Sign in too late'))
  const before = await countTabs()
  await open('/form')
  // The late window is listed as a tab now, but must not come to the front.
  while ((await countTabs()) === before) await wait(50)
  assert.equal((await readState()).title, 'Form', 'what is typed there must not go to a page that was left')
  succeeded(await act('close_tab'))
  succeeded(await act('close_tab'))
})

test('a page that hangs can be left, and what the other tabs do says nothing of this one', async () => {
  // Changes its address every 20 ms. It goes on doing so in the background after the next step.
  await open('/restless')
  await act('new_tab', { url: `${site}/list` })
  const button = await indexOf('Go')
  // Time for several of these changes. None of them may make the number of the button stale.
  await wait(100)
  succeeded(await act('click', button))
  const tab = browsers.getSession('ada')!.activeTab!
  const call = tab.call.bind(tab)
  // The click is really sent, and only then does the call report silence. So the page has been
  // clicked although the answer is an error.
  tab.call = async (method, ...params) => {
    const answer = await call(method, ...params)
    if (method === 'Input.dispatchMouseEvent') throw new PageTimeoutError('The page gave no answer within 30s')
    return answer
  }
  // Trying again could do the thing twice, which is why the agent is told not to.
  assert.equal((await act('click', button)).retryable, false, 'it may have been done')
  tab.call = call
  // Started by a timer, so that this call itself still returns before the page begins to hang.
  await evaluate('void setTimeout(() => { while (true); })')
  await wait(100)
  succeeded(await open('/list'))
  // The picture on it never arrives, so opening a page must not depend on its load being complete.
  succeeded(await open('/waits'))
  succeeded(await act('close'))
})

test('what reads alike is told apart by its row, for the agent and for the user', async () => {
  await open('/rows')
  const { elements, note } = await readState()
  // Both buttons read "Delete". Their rows are what sets them apart, and the user sees the same
  // words in the request.
  const deletes = elements.filter(({ name }) => name === 'Delete')
  assert.deepEqual(
    deletes.map(({ within }) => within),
    ['Ann Delete', 'Bob Delete'],
  )
  // A hundred links more than the rest push the list over its limit, so the note has to be there.
  assert.match(note!, /Only 100 elements/)
  // Both date fields have a part for the month. One takes its name from a label around it, the
  // other from an attribute.
  const months = elements.filter(({ name }) => name.startsWith('Month'))
  assert.deepEqual(
    months.map(({ within }) => within),
    ['From', 'To'],
  )
  await act('click', { id: deletes[1]!.id })
  assert.equal(confirmations.at(-1)!.targetLabel, 'button "Delete" in "Bob Delete"')

  // Sets the focus by script and presses a key, so no element is named in the action. The
  // permission has to be checked against whatever has the focus.
  const pressEnterAt = async (row: number) => {
    await evaluate(`document.querySelectorAll('button')[${row}].focus()`)
    return act('press', { key: 'Enter' })
  }
  await pressEnterAt(0)
  browsers.confirmations.issueConfirmationToken(confirmations.at(-1)!)
  assert.equal((await pressEnterAt(1)).reason, 'awaiting_confirmation', 'only the other was allowed')
  succeeded(await pressEnterAt(0))
  // The component keeps an object in `type`, where a real button has a text. Reading it must not
  // upset the check.
  await evaluate('document.querySelector("x-pay").focus()')
  assert.equal((await act('press', { key: 'Enter' })).reason, 'awaiting_confirmation', 'whatever its component keeps')
})

test('where a page asks whether something is really wanted, the user answers', async () => {
  await open('/dialog')
  const button = await indexOf('Empty')
  const { reason, error } = await act('click', button)
  // The question is answered with no at once, as nobody has allowed it yet, and its wording goes
  // to the user with the request.
  assert.match(`${reason}: ${error}`, /^awaiting_confirmation: The page asked: "All\?", and was answered no/)
  assert.deepEqual(confirmations.at(-1)!.signals, ['the page asks: "All?"'])
  browsers.confirmations.issueConfirmationToken(confirmations.at(-1)!)
  // The same click again, now with permission: this time the page gets a yes.
  assert.equal((await act('click', button)).pageTitle, 'empty')

  const session = browsers.getSession('ada')!
  await evaluate('void (document.title = "full")')
  // The user's clicks are sent as plain positions, so the place of the button is read from the
  // page.
  const { x, y } = JSON.parse(
    String(await evaluate('JSON.stringify(document.querySelectorAll("button")[1].getBoundingClientRect())')),
  )
  const clickAsUser = async () => {
    const mouse = { x: x + 5, y: y + 5, button: 'left', clickCount: 1 } as const
    session.sendInputEvent({ type: 'mouseDown', ...mouse })
    session.sendInputEvent({ type: 'mouseUp', ...mouse })
    await wait(1_600)
    return session.getSessionState()
  }
  // The user gets a no at first as well, with a notice on how to say yes. Doing the same again is
  // taken as the answer.
  assert.partialDeepStrictEqual(await clickAsUser(), {
    tabs: [{ title: 'full' }],
    notice: 'The page asked: "All?", and was answered no. For yes, do the same again.',
  })
  assert.partialDeepStrictEqual(await clickAsUser(), { tabs: [{ title: 'empty' }] })
  const { data } = await act('click', await indexOf('Next'))
  // The page moves on whatever the answer is, so the click counts as done and the question is only
  // mentioned.
  assert.match(String(data), /"News\?", and was answered no/, 'the page has gone on without it')
})

test('neither a dialog nor an endless promise stops the agent, and the user can take over', async () => {
  await open('/dialog')
  // The alert is closed unseen, and its text is added to the answer.
  assert.match(String((await act('click', await indexOf('Greet'))).data), /The page said: "Hello"$/)
  assert.match(String((await act('click', await indexOf('Attach'))).data), /asked for a file, and got none/)
  // The status read "Open" before and the other message is hidden, so only the text that changed
  // is told.
  assert.match(String((await act('click', await indexOf('Order'))).data), /^Clicked.*\nThe page says: "Sold out"$/)
  assert.equal(await evaluate('document.title'), 'after')
  // The alert from above is among the console messages, too, just once.
  const { messages } = (await act('console_log', { pattern: 'Hello' })).data as { messages: object[] }
  assert.equal(messages.length, 1)
  await evaluate('console.log("a".repeat(40) + "!")')
  // This pattern tries a number of ways that doubles with each further "a" before it finds that
  // the "!" doesn't fit. With forty of them it would run on almost without end.
  assert.equal((await act('console_log', { pattern: '^(a+)+$' })).reason, 'invalid_input', 'given up in time')

  await open('/wait')
  // Not awaited: the button is disabled, so the click is still waiting when the user takes over.
  const waiting = act('click', await indexOf('Read message 0'))
  await browsers.setControlMode('ada', 'user')
  // Now the click could go through. It must look again at who is in control before it does.
  await evaluate('document.querySelector("button").disabled = false')
  assert.match((await waiting).error!, /^User has taken control/, 'also from an action that had begun')
  assert.match((await act('close')).error!, /^User has taken control/)
  // Reading the page stays allowed while the user is in control.
  assert.equal((await act('get_state')).success, true)
  const session = browsers.getSession('ada')!
  await browsers.setControlMode('ada', 'agent')
  await open('/form')
  const box = await evaluate('JSON.stringify(document.querySelector("input").getBoundingClientRect())')
  const { x, y } = JSON.parse(String(box))
  const mouse = { x: x + 5, y: y + 5, button: 'left', clickCount: 1 } as const
  session.sendInputEvent({ type: 'mouseDown', ...mouse })
  session.sendInputEvent({ type: 'mouseUp', ...mouse })
  // As from the window: select all, paste, then a character of its own. The clipboard given to the
  // manager holds "pasted", so the old text gives way to "pasted!".
  session.sendInputEvent({ type: 'keyDown', keyCode: 'a', modifiers: ['control'] })
  session.sendInputEvent({ type: 'keyDown', keyCode: 'v', modifiers: ['control'] })
  session.sendInputEvent({ type: 'keyDown', keyCode: '!', modifiers: [] })
  session.sendInputEvent({ type: 'char', keyCode: '!', modifiers: [] })
  // Input events are sent without waiting for their effect, so the field is looked at for up to 5
  // seconds.
  for (let tries = 0; tries < 50 && (await evaluate('document.querySelector("input").value')) !== 'pasted!'; tries++) {
    await wait(100)
  }
  assert.equal(await evaluate('document.querySelector("input").value'), 'pasted!')
})

test('programs beside the app work in the browser, and its tabs come back after a restart', async () => {
  const { port } = await browsers.startHttpService()
  // The token is left in a file in the device's folder, where a program on the same machine can
  // read it.
  const token = readFileSync(join(folder, 'embedded-browser-token'), 'utf8')
  const call = async (body: object, authorization = `Bearer ${token}`) => {
    const address = `http://127.0.0.1:${port}/tool`
    const response = await fetch(address, { method: 'POST', headers: { authorization }, body: JSON.stringify(body) })
    return { status: response.status, answer: (await response.json()) as BrowserToolResult }
  }
  assert.equal((await call({ agentId: 'ada', action: 'list_tabs' }, 'Bearer ')).status, 401)
  // Agent ids become names of folders, so one that leads out of its place is turned down.
  assert.equal((await call({ agentId: '../ada', action: 'list_tabs' })).status, 400)
  const opened = await call({ agentId: 'ada', action: 'new_tab', params: { url: `${site}/sent` } })
  assert.match(String(opened.answer.data), /^Opened new tab at /)
  const ada = { agentId: 'ada', agentName: 'Ada' }
  const { eb_navigate } = BROWSER_TOOLS
  const toForm = { url: `${site}/form` }
  const { content } = await workInBrowser(folder, eb_navigate!, ada, toForm, new AbortController().signal)
  // The answer to a navigation also lists the elements, which saves the program a call of its own.
  assert.match((content.at(-1) as { text: string }).text, /"name":"Search"/, 'with what can be used there')
  // Two chats that use the same agent's browser are told apart by chatTabId.
  const inChat = (chatTabId: string, action: string, params = {}) =>
    call({ agentId: 'mcp-agent', chatTabId, action, params }).then(({ answer }) => answer)
  await inChat('done', 'navigate', toForm)
  await inChat('done', 'get_state')
  const typing = { interactive_index: 0, text: 'Two loaves' }
  assert.equal((await inChat('done', 'type', typing)).success, true)
  // The number 0 was shown to the other chat only. What one chat has seen does not let another act
  // on it.
  assert.equal((await inChat('at work', 'type', typing)).success, false, 'it has never seen the page')
  await inChat('at work', 'navigate', toForm)
  await inChat('at work', 'get_state')
  // Since "at work" has used the browser and its program is still running, the other chat has to
  // keep off.
  assert.match((await inChat('done', 'type', typing)).error!, /^Another chat of the user is working/)
  assert.equal((await inChat('at work', 'type', typing)).success, true)
  // With max-age the cookie is kept on disk. Without it, it would end with the session.
  await evaluate('document.cookie = "login=yes; max-age=1000"')

  browsers.destroyAll()
  assert.ok(!existsSync(join(folder, 'embedded-browser-token')))
  // The new manager shares only the folder and the browser store with the old one, so whatever it
  // knows of the tabs comes from there.
  browsers = createManager()
  // Nothing is brought back by itself. The tabs return when the browser is asked for.
  assert.match((await act('list_tabs')).error!, /^No browser session/)
  await browsers.createBrowser('ada', 'Ada')
  const tabs = String((await act('list_tabs')).data).split('\n')
  // Both tabs are there in their old order, with the form last.
  assert.deepEqual([tabs.length, tabs.at(-1)?.endsWith('/form')], [2, true])
  await act('navigate', { url: `${site}/sent` })
  assert.equal(await evaluate('document.cookie'), 'login=yes')
  const earlier = (await browsers.recordings.listRuns('ada')).at(-1)!
  assert.ok(earlier.actionCount > 5 && earlier.firstScreenshot)
  assert.equal((await act('close')).data, 'Browser closed.')
  // Closing is meant for good and removes the saved tabs, whereas destroyAll left them for the
  // restart.
  assert.ok(!existsSync(join(folder, 'agents', 'ada', 'browser-state.json')))
})

test('whoever looks at a browser finds its pages, also after it has crashed', async () => {
  // Not awaited, so the session is asked for while it is still being opened, and the next line has
  // to wait for it.
  void browsers.createBrowser('bob', 'Bob')
  const session = await browsers.getOpenSession('bob')
  const tab = session!.activeTab!
  // Ends the whole browser and not just a page, so the call itself gets no proper answer.
  await tab.call('Browser.crash').catch(() => {})
  while (!tab.isGone) await wait(10)
  await browsers.createBrowser('bob', 'Bob')
  // The old tab is gone for good. A picture can only come from one that was opened again.
  assert.ok(await browsers.getPicture('bob', 80))
})

test("a page among the agent's files leads to its others, and to no file elsewhere", async () => {
  const locate = (path: string) => pathToFileURL(join(folder, path)).href
  // Lies beside the folder that may be shown. Its text "The key" must not turn up in anything that
  // is read.
  mkdirSync(join(folder, 'own'))
  writeFileSync(join(folder, 'secret.html'), '<title>Secret</title>The key')
  writeFileSync(join(folder, 'own', 'next.html'), '<title>Next</title>')
  // Offers several ways out of the folder: a link in place, a new tab, a connected window, a frame
  // and an embedded object.
  const page = `<title>Own</title><a href="next.html">Next</a><a href="next.html" target="_blank">Tab</a>
    <a href="../secret.html">Out</a><a href="../secret.html" target="_blank">Out by a tab</a>
    <a href="../secret.html" target="_blank" rel="opener">Out by a window</a>
    <iframe src="../secret.html"></iframe><object data="../secret.html"></object>`
  writeFileSync(join(folder, 'own', 'index.html'), page)
  /** Again where the page moves on meanwhile. */
  const readText = async (): Promise<string> => {
    const answer = await browsers
      .getSession('ada')!
      .readText()
      .catch(() => null)
    // Starts over as long as no page can be read. An empty text is an answer, too, and ends it.
    return answer?.text ?? readText()
  }
  const openPage = async () => succeeded(await act('navigate', { url: locate('own/index.html') }))
  for (const [link, title] of [
    ['Next', 'Next'],
    ['Tab', 'Next'],
    ['Out', 'secret'],
    ['Out by a tab', 'secret'],
    ['Out by a window', 'secret'],
  ] as const) {
    await openPage()
    // The frame and the object load without any click, so the page's own tree is checked first.
    assert.doesNotMatch(JSON.stringify(await browsers.getSession('ada')!.activeTab!.pageFrames.readTree()), /The key/)
    succeeded(await act('click', await indexOf(link)))
    const tab = browsers.getSession('ada')!.activeTab!
    await tab.waitForLoad()
    assert.doesNotMatch(await readText(), /The key/, link)
    // The second entry is matched against the address, not the title: the tab does stand at the
    // forbidden address, but without its text.
    assert.match(tab.url, new RegExp(title, 'i'), link)
  }
  await openPage()
  // Here the page leaves by script, without a link that could be checked beforehand.
  await evaluate('void location.replace("../secret.html")')
  while (!browsers.getSession('ada')!.activeTab!.url.endsWith('secret.html')) await wait(10)
  assert.doesNotMatch(await readText(), /The key/)
  // The prefix hides the file address behind another scheme, and must not open it either.
  assert.match((await act('navigate', { url: `view-source:${locate('secret.html')}` })).error!, /ACCESS_DENIED/)

  // From here on the same file counts as opened by the user, and its text may be read.
  browsers.getSession('ada')!.allowForUser(locate('secret.html'))
  succeeded(await act('navigate', { url: locate('secret.html') }))
  assert.match(await readText(), /The key/)
  // Crashes the page on purpose. The agent has to be able to leave it by opening another one.
  await act('navigate', { url: 'chrome://crash' })
  while (!(await act('navigate', { url: locate('own/index.html') })).success) await wait(100)
})

test('a socket that could not be opened is not among the requests that still run', async () => {
  await open('/')
  // The server speaks no such protocol, so the socket fails. The promise is settled by its error
  // event, after which the log is read.
  await evaluate(
    'new Promise((failed) => { new WebSocket(location.href.replace("http", "ws") + "socket").onerror = () => failed() })',
  )
  const { data } = await act('network_log', { url_pattern: 'ws://' })
  const { requests, pending_count } = data as { requests: { error?: string }[]; pending_count: number }
  // The request is listed with its error and no longer counts as pending. Otherwise it would look
  // as if the page were still busy.
  assert.deepEqual([pending_count, typeof requests[0]?.error], [0, 'string'])
})
