/*
 * Drives a real Chrome without windows through `AgentBrowserSession`, against a small HTTP server
 * on this computer, and records some of its actions with `BrowserTrace`. The tests share the
 * server, but each has its own temporary folder and session, so profile, cookies and tab ids start
 * afresh. The session starts Chrome only with its first action.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, before, beforeEach, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { AgentBrowserSession } from './agent-browser-session.ts'
import { BrowserTrace } from './browser-trace.ts'

const PAGE = `<input id="user"><input id="key" type="password"><a href="/next"> Next </a><p>${'x'.repeat(20_000)}</p>`

let site: string
let agentDir: string
let session: AgentBrowserSession
/**
 * The title repeats the path and the cookies that Chrome sent, so a test can tell from a tab's
 * title whether the agent is signed in.
 */
const server = createServer(({ url, headers }, response) => {
  response.setHeader('content-type', 'text/html')
  // Max-Age makes Chrome keep the cookie in the profile; a mere session cookie would not be there
  // after a restart.
  if (url === '/login') response.setHeader('set-cookie', 'signed=in; Max-Age=1000')
  response.end(`<title>${url} ${headers.cookie}</title>${PAGE}`)
})

before(async () => {
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
beforeEach(async () => {
  agentDir = await mkdtemp(join(tmpdir(), 'agent-browser-'))
  session = openSession()
})
afterEach(async () => {
  // Chrome writes to its profile inside this folder, so it has to be gone before the folder is
  // removed.
  await session.close()
  await rm(agentDir, { recursive: true })
})
after(() => {
  server.close()
  server.closeAllConnections()
})

const openSession = () =>
  new AgentBrowserSession({
    agentId: 'ann',
    agentName: 'Ann',
    agentDir,
    mayBrowse: (url) => url.endsWith('/own.html'),
    headless: true,
  })

test('an agent works in tabs of its own, and stays signed in when its browser starts again', async () => {
  assert.equal(session.getSessionSnapshot(), null)
  assert.equal(await session.open(`${site}/login`), `Opened isolated agent browser for Ann at ${site}/login.`)
  assert.equal(await session.newTab(`${site}/two`), `Opened tab at ${site}/two.`)
  // The first page was asked for before there was a cookie, the second sent the one that `/login`
  // had set. The asterisk marks the active tab.
  assert.match(await session.listTabs(), /^- \[1\] tab-1 \/login .*\n\* \[2\] tab-2 \/two signed=in — /)
  await assert.rejects(session.focusTab(3), /^Error: Tab 3 not found\.$/)
  // Without a position the active tab goes, here the second. The first one left becomes active and
  // keeps its id.
  assert.equal(await session.closeTab(), 'Closed tab 2.')
  assert.partialDeepStrictEqual(session.getSessionSnapshot(), { tabCount: 1, activeTabId: 'tab-1', activeTabIndex: 1 })
  assert.equal((await session.extractText()).length, 10_240)
  assert.equal(await session.extractLinks(), `[Next](${site}/next)`)
  assert.equal(await session.evaluate('[innerWidth, innerHeight]'), '[1280,800]')

  // Deliberately not awaited: the next action comes while Chrome is still closing. `#start` waits
  // for `#closing`, so the new Chrome finds the cookie saved in the profile.
  const closed = session.close()
  assert.equal(await session.navigate(`${site}/again`), `Navigated to: /again signed=in (${site}/again)`)
  await closed
  assert.equal(
    process.listeners('exit').some(({ name }) => name === 'exitHandler'),
    false,
    'it may save when the app ends',
  )
})

test('whatever waits for the browser ends with it, and the next action starts another one', async () => {
  await session.open(site)
  // This script never settles, so only the end of the session can reject the call. The expectation
  // is attached before `close`, or the rejection would come with nobody handling it.
  const waiting = assert.rejects(session.evaluate('new Promise(() => {})'), /closed/)
  await session.close()
  await waiting
  // Here `close` comes while Chrome is still starting: the action is rejected at once, and `close`
  // waits for the launch in order to close what it yields.
  const starting = assert.rejects(session.open(site), /closed/)
  await session.close()
  await starting
  assert.match(await session.open(site), /^Opened/)
  await session.end()
  await assert.rejects(session.open(site), /closed/)
})

test('a page among the files of the agent leads to no file elsewhere', async () => {
  writeFileSync(join(agentDir, 'own.html'), '<a href="secret.html">Out</a>')
  writeFileSync(join(agentDir, 'secret.html'), 'The key')
  await session.open(pathToFileURL(join(agentDir, 'own.html')).href)
  // The script clicks and then never settles, so `evaluate` fails only when the navigation has
  // replaced the page. Reading the text earlier could still find the old page, and the test would
  // prove nothing.
  const untilLeft = 'document.querySelector("a").click(); new Promise(() => {})'
  await assert.rejects(session.evaluate(untilLeft), /context was destroyed/)
  assert.doesNotMatch(await session.extractText(), /The key/)
})

test("the user's own profile is never taken", async () => {
  // A file where the profile folder belongs makes `mkdirSync` throw, which happens before Chrome
  // is launched.
  writeFileSync(join(agentDir, 'browser-profile'), 'no folder')
  await assert.rejects(session.open(site), /EEXIST/)
})

test('a trace tells each step, but no password', async () => {
  const saved: { run: object; labels: object }[] = []
  const automationTraces = {
    save: (run: object, labels: object) => {
      saved.push({ run, labels })
      return { id: 'cua-1', path: '/cua-1.json' }
    },
  }
  const trace = new BrowserTrace({ automationTraces, now: () => 1 })
  const type = async (selector: string, text: string) => {
    // Typing comes first, as `maskTyped` compares with the last text that the session typed into a
    // field that is no password field.
    await session.type(selector, text)
    await trace.recordAgentBrowserAction(session, { action: { type: 'type', selector, text }, success: true })
  }
  await session.open(site)
  await trace.recordAgentBrowserAction(session, { action: { type: 'open', url: site }, success: true })
  await type('#user', 'ann')
  await type('#key', 'hunter2')
  const failed = { action: { type: 'click', selector: '#gone' }, success: false, error: 'not there' }
  await trace.recordAgentBrowserAction(session, failed)
  // Only the trace is masked; the field itself got the real password.
  assert.equal(await session.evaluate('document.querySelector("#key").value'), 'hunter2')

  const ann = { id: 'ann', name: 'Ann' }
  assert.deepEqual(trace.saveAgentBrowserTraceIfNeeded(ann), { id: 'cua-1', path: '/cua-1.json' })
  // Saving empties the trace, so a second call finds no steps.
  assert.equal(trace.saveAgentBrowserTraceIfNeeded(ann), null)
  assert.doesNotMatch(JSON.stringify(saved), /hunter2/)
  // Four steps are expected: open, two times type, and the failed click. Three of the four
  // succeeded, hence the rate of 0.75, and the seven characters of the password became seven
  // asterisks.
  assert.partialDeepStrictEqual(saved, [
    {
      run: {
        success: false,
        steps: [{}, { actions: [{ text: 'ann' }] }, { actions: [{ text: '*******' }] }, { error: 'not there' }],
        interactionTrace: [
          { workspaceTransitionKind: 'initial', changedSignals: ['browser_url', 'browser_title'] },
          { workspaceTransitionKind: 'stable', changedSignals: ['browser_dom'] },
          {},
          { failureKind: 'tool_error', changedSignals: [] },
        ],
        metrics: { verificationRate: 0.75, recoveryEvents: 1, failureKinds: { tool_error: 1 } },
      },
      labels: { agentId: 'ann', maxSteps: 4 },
    },
  ])
})
