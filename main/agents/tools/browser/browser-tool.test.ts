/*
 * Checks browse_web against fakes, with no real browser or network. The first test lets the
 * embedded browser report that it has no session, so that calls fall through to the agent's own
 * Chrome, a proxy that records them; then it swaps the embedded answer to check how successes, PDF
 * pages and refusals are worded. Its steps share the variables embedded, hasPage and isStopped, so
 * their order matters. The second test checks which addresses may be opened.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { pdf } from '../../../../test/fakes/documents.ts'
import type { BrowserToolResult } from '../../../browser/embedded/action-result.ts'
import { createTestSetting } from '../tool-fixture.ts'
import { createBrowserTool } from './browser-tool.ts'

/**
 * The shortest data URL that toPicture can split into a type and its data.
 */
const PICTURE = 'data:image/jpeg;base64,AAAA'

/**
 * Each row gives the arguments, the session call expected from them and the action that the trace
 * should keep. Most rows leave arguments out to pin the defaults: a tabIndex of 0 becomes 1 for
 * focus_tab but undefined for close_tab. The undefined values must stay, since a strict deepEqual
 * tells a key holding undefined from an absent key.
 */
const actions: [params: object, called: unknown[], traced: object][] = [
  [{ action: 'open' }, ['open', ''], { type: 'open', url: undefined }],
  [{ action: 'navigate' }, ['navigate', 'about:blank'], { type: 'navigate', url: 'about:blank' }],
  [{ action: 'focus_tab', tabIndex: 0 }, ['focusTab', 1], { type: 'focus_tab', tabIndex: 1 }],
  [{ action: 'close_tab' }, ['closeTab', undefined], { type: 'close_tab', tabIndex: undefined }],
  [{ action: 'click' }, ['click', 'body'], { type: 'click', selector: 'body' }],
  [{ action: 'type', text: 'a' }, ['type', 'input', 'a'], { type: 'type', selector: 'input', text: 'a' }],
  [{ action: 'scroll' }, ['scroll', 'down', 500], { type: 'scroll', direction: 'down', amount: 500 }],
  [{ action: 'wait', waitMs: 5 }, ['waitFor', 5], { type: 'wait', waitMs: 5 }],
  [{ action: 'extract_text' }, ['extractText'], { type: 'extract_text' }],
]

test('an agent browses in its own browser, and each step is traced', async (t) => {
  const { setting, textOf } = createTestSetting(t)
  const calls: unknown[][] = []
  const outcomes: { action: object; success: boolean; error?: string }[] = []
  // Runs inside the async method of the proxy, so the throw for back reaches the tool as a
  // rejected promise, as a failing page action would.
  const answer = (name: string) => {
    if (name === 'back') throw new Error('nowhere to go')
    return name === 'screenshot' ? PICTURE : `${name} done`
  }
  // Any property read gives a method that notes its name and arguments. Never await this object or
  // return it from an async function: its "then" would be taken for that of a promise and would
  // never settle.
  const session = new Proxy(
    {},
    {
      get:
        (_, name: string) =>
        async (...args: unknown[]) => {
          calls.push([name, ...args])
          return answer(name)
        },
    },
  )
  let isStopped = false
  let hasPage = true
  // The methods read hasPage and isStopped when they are called, so flipping these later changes
  // the behaviour of a browser already handed over.
  const browser = {
    getBrowserSessionInfo: () => (hasPage ? {} : null),
    getSession() {
      if (isStopped) throw new Error('The browser was closed.')
      return session
    },
    closeSession: async () => void calls.push(['close']),
    trace: { recordAgentBrowserAction: async (_session: object, outcome: never) => void outcomes.push(outcome) },
  }
  Object.assign(setting.parts, { browser })
  let embedded: BrowserToolResult = { success: false, error: 'No browser session for agent "ada".' }
  // executeToolAction reads embedded anew on each call, which lets the test assign the next answer
  // without building another tool.
  const { browse_web } = createBrowserTool({
    embeddedBrowserManager: { createBrowser: async () => ({}) as never, executeToolAction: async () => embedded },
    fetch: async () => new Response(pdf('Tulips 5 EUR'), { headers: { 'content-type': 'application/pdf' } }),
    log: () => {},
  })

  for (const [params, called, traced] of actions) {
    assert.equal(textOf(await browse_web({ ...params }, setting)), `${called[0]} done`)
    // The last call and the last outcome belong to this row, because browse awaits the trace
    // before it answers.
    assert.deepEqual([calls.at(-1), outcomes.at(-1)], [called, { action: traced, success: true }])
  }
  assert.deepEqual(await browse_web({ action: 'screenshot' }, setting), {
    content: [{ type: 'image', data: 'AAAA', mimeType: 'image/jpeg' }],
  })
  // The comparison of the trace is partial since a failed action also carries selector, url and
  // tabIndex, here undefined.
  assert.equal(textOf(await browse_web({ action: 'back' }, setting)), 'Error: Browser error: nowhere to go')
  assert.partialDeepStrictEqual(outcomes.at(-1), { action: { type: 'back' }, success: false, error: 'nowhere to go' })
  assert.equal(textOf(await browse_web({ action: 'get_state' }, setting)), 'Error: Unknown action: get_state')
  assert.equal(textOf(await browse_web({ action: 'close' }, setting)), 'Browser closed.')
  hasPage = false // there a script could lead to a shop and buy, unasked
  // With no page of its own and an action that opens none, the agent gets the embedded browser's
  // error and no script runs in its Chrome.
  assert.match(textOf(await browse_web({ action: 'evaluate', script: '1' }, setting)), /^Error: No browser session/)

  embedded = {
    success: true,
    data: JSON.stringify({ url: 'x', elements: [{ id: 'ax_7', fingerprint: { role: 'link' } }], screenshot: PICTURE }),
    recent_actions_summary: 'T1 open',
  }
  // The fingerprint is dropped from the element, and the screenshot leaves the JSON to become an
  // image block. The url "x" is no web address, so no PDF is looked for.
  assert.deepEqual(await browse_web({ action: 'get_state' }, setting), {
    content: [
      { type: 'text', text: '[recent_actions]\nT1 open\n[/recent_actions]\n{"url":"x","elements":[{"id":"ax_7"}]}' },
      { type: 'image', data: 'AAAA', mimeType: 'image/jpeg' },
    ],
  })
  // An http address with an empty text as the last key is the shape that withTextOfPdf takes for a
  // possible PDF file.
  const page = { url: 'https://shop.example/prices', title: '', elements: [], text: '' }
  embedded = { success: true, data: JSON.stringify(page) }
  assert.match(textOf(await browse_web({ action: 'extract_text' }, setting)), /is a PDF file:\nTulips 5 EUR$/)
  embedded = {
    success: false,
    reason: 'stale_target',
    error: 'Gone. Call eb_get_state',
    suggested_recovery: ['requery_state'],
  }
  const refused = textOf(await browse_web({ action: 'click' }, setting))
  assert.equal(refused, 'Error: stale_target: Gone. Call get_state\nSuggested next steps: requery_state')

  embedded = { success: false, error: 'No browser session' }
  // getSession now throws before there is a session, so the error is answered without a trace.
  isStopped = true
  assert.match(textOf(await browse_web({ action: 'open' }, setting)), /^Error: Browser error: The browser was closed/)
})

test('an agent opens the files of its own folders, and no others', async (t) => {
  const { folder, setting, textOf } = createTestSetting(t)
  Object.assign(setting.parts, { browser: { getBrowserSessionInfo: () => null } })
  const { browse_web } = createBrowserTool({
    embeddedBrowserManager: {
      createBrowser: async () => ({}) as never,
      executeToolAction: async () => ({ success: true, data: 'opened' }),
    },
    fetch: async () => new Response(pdf('Tulips 5 EUR'), { headers: { 'content-type': 'application/pdf' } }),
    log: () => {},
  })
  const open = async (url: string) => textOf(await browse_web({ action: 'open', url }, setting))
  const refused = 'Error: Path traversal denied'
  // URL parsers ignore case, outer spaces and line breaks within an address, so these spellings
  // still lead to a file. The last one names another host.
  const strangers = ['file:///etc/passwd', ' FILE:/etc/passwd', 'view-\nsource:file:///etc/passwd', 'file://host/a']
  for (const url of strangers) {
    assert.equal(await open(url), refused, url)
  }
  const own = pathToFileURL(join(folder, 'workspace')).href
  // The address begins with the agent's own folder but resolves to a place beside it, so comparing
  // the start of the text would not be enough.
  assert.equal(await open(`${own}/../a`), refused)
  for (const url of [`${own}/page.html`, 'https://example.com/']) assert.notEqual(await open(url), refused, url)
})
