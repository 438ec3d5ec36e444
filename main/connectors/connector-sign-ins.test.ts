/*
 * Runs real sign-ins from the opened address to the stored tokens, with a local server in place of
 * the providers and the test itself in place of the browser. `createSignIns` resolves `opened`
 * with the address, `comeBack` calls the redirect address as the provider would, and the fake
 * window collects what it is told in `results` and resolves `told`. One connector manager and its
 * folder serve all tests, so `beforeEach` disconnects what an earlier test connected and renews
 * the promises, which can settle only once.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import { type Answer, json, startOutside } from '../../test/fakes/outside.ts'
import type { ConnectorOAuthResult } from '../../window-bridge/connectors.ts'
import { ConnectorManager } from './connector-manager.ts'
import { ConnectorSignIns } from './connector-sign-ins.ts'

/**
 * The fake server finds its answers by method, host and path, so these keys must match the token
 * addresses in `CONNECTOR_PROVIDERS`.
 */
const GOOGLE_TOKEN = 'POST oauth2.googleapis.com/token'
const SLACK_TOKEN = 'POST slack.com/api/oauth.v2.access'
const outside = await startOutside()
process.env.TARVIO_OUTSIDE_BASE = outside.base
const folder = mkdtempSync(join(tmpdir(), 'sign-ins-'))
after(() => {
  outside.stop()
  rmSync(folder, { recursive: true })
})

/**
 * `client('GOOGLE')` gives `GOOGLE_CLIENT_ID` and `GOOGLE_CLIENT_SECRET`. Figma gets no such pair
 * below, which the test without credentials relies on.
 */
const client = (name: string) => ({ [`${name}_CLIENT_ID`]: 'id', [`${name}_CLIENT_SECRET`]: 'secret' })
const connectorManager = new ConnectorManager({
  locateFolder: () => folder,
  secrets: { available: () => false, encrypt: Buffer.from, decrypt: String, unlock: async () => false },
  fetch,
  environment: { ...client('GOOGLE'), ...client('SLACK'), ...client('NOTION') },
  now: Date.now,
  log() {},
})

let results: { id: string; result: ConnectorOAuthResult }[]
let told: PromiseWithResolvers<void>
let opened: PromiseWithResolvers<URL>
let connected: string[]
/**
 * Zero lets the system pick a free port; the tests learn the real one from `redirect_uri`.
 * `createSignIns` reads this when called, so a test must set it before.
 */
let callbackPort = 0
/**
 * Has just the members that a push needs. With `gone` set to true, `ConnectorSignIns` would tell
 * it nothing.
 */
const window = {
  gone: false,
  push(_channel: string, id: string, result: ConnectorOAuthResult) {
    results.push({ id, result })
    told.resolve()
  },
} as unknown as AppWindow

beforeEach(() => {
  results = []
  connected = []
  told = Promise.withResolvers()
  opened = Promise.withResolvers()
  // These two are the only services that a test here ever gets connected.
  for (const id of ['gmail', 'slack']) connectorManager.disconnect(id)
  outside.calls.length = 0
  outside.on(GOOGLE_TOKEN, json({ access_token: 'a', refresh_token: 'r', expires_in: 3600 }))
})

function createSignIns() {
  return new ConnectorSignIns({
    connectorManager,
    callbackPort,
    fetch,
    async openInBrowser(address) {
      opened.resolve(new URL(address))
      return true
    },
    connected: (id) => connected.push(id),
    log() {},
  })
}

/** What the user's browser does when the provider sends it back. */
async function comeBack(address: URL, query: Record<string, string>) {
  // The state must come back unchanged. As `query` is spread after it, a test can replace it, as
  // the case with `state: 'other'` does.
  const state = address.searchParams.get('state')!
  const back = `${address.searchParams.get('redirect_uri')}?${new URLSearchParams({ state, ...query })}`
  // `localhost` may resolve to the IPv6 address first, so the IPv4 one is named outright. Reading
  // the text waits for the whole reply page.
  return (await fetch(back.replace('localhost', '127.0.0.1'))).text()
}
const isConnected = (id: string) => connectorManager.getPublicState(id)!.connected

test('a user connects Gmail in the browser', async () => {
  assert.equal(createSignIns().startConnectorOAuth(window, 'gmail'), true)
  const address = await opened.promise
  // The port and the state differ from run to run, so they are taken out and the rest can be
  // compared exactly.
  const { redirect_uri, state, ...query } = Object.fromEntries(address.searchParams)
  assert.match(redirect_uri!, /^http:\/\/localhost:\d+\/callback$/)
  const scope = 'https://www.googleapis.com/auth/gmail.readonly https://www.googleapis.com/auth/gmail.send'
  // Google gives a refresh token only for offline access, and `consent` makes it give one again to
  // a user who has agreed before.
  const asked = { client_id: 'id', response_type: 'code', scope, access_type: 'offline', prompt: 'consent' }
  assert.deepEqual(query, asked)

  // The reply page is sent only after the tokens are stored and the window is told, so nothing
  // below has to wait.
  assert.match(await comeBack(address, { code: 'c' }), /Connected to Gmail.*Your account is now linked\./s)
  assert.equal(
    outside.calls[0]!.body,
    `client_id=id&client_secret=secret&code=c&${new URLSearchParams({ redirect_uri: redirect_uri! })}&grant_type=authorization_code`,
  )
  // The window gets the public state, in which the token is null. The main process can still get
  // it from the manager, as the last assertion shows.
  assert.partialDeepStrictEqual(results, [{ id: 'gmail', result: { success: true, connector: { accessToken: null } } }])
  assert.deepEqual(connected, ['gmail'])
  assert.equal(await connectorManager.ensureFreshAccessToken('gmail'), 'a')
})

test("Slack's token is the user's own, and its failures come with status 200", async () => {
  for (const { answer, success } of [
    { answer: json({ ok: false, error: 'bad_code' }), success: false },
    { answer: json({ ok: true, authed_user: { access_token: 'mine' } }), success: true },
  ]) {
    // The second round opens another address, and the promise of the first has already settled.
    opened = Promise.withResolvers()
    outside.on(SLACK_TOKEN, answer)
    createSignIns().startConnectorOAuth(window, 'slack')
    const address = await opened.promise
    // Slack takes the scopes of a user's own token as `user_scope`, joined by commas, where the
    // other providers get `scope`, joined by blanks.
    assert.equal(address.searchParams.get('user_scope'), 'channels:read,chat:write,users:read,channels:history')
    const page = await comeBack(address, { code: 'c' })
    assert.match(page, success ? /Connected to Slack/ : /Token Exchange Failed.*bad_code/s)
    assert.equal(isConnected('slack'), success)
  }
  assert.deepEqual(results[0]!.result, { success: false, error: 'bad_code' })
})

const refused: { query: Record<string, string>; page: string; error: string }[] = [
  { query: { error: 'access_denied' }, page: 'Connection Failed', error: 'access_denied' },
  { query: { code: 'c', state: 'other' }, page: 'Security Error', error: 'State mismatch' },
]
for (const { query, page, error } of refused) {
  test(`a browser that comes back with ${JSON.stringify(query)} connects nothing`, async () => {
    createSignIns().startConnectorOAuth(window, 'gmail')
    assert.ok((await comeBack(await opened.promise, query)).includes(page))
    // These refusals are pushed after the browser flow has returned, which may be later than the
    // browser's page, so the page alone is not enough to wait for.
    await told.promise
    assert.deepEqual(results, [{ id: 'gmail', result: { success: false, error } }])
    // No call means that the code was not even sent to be exchanged.
    assert.deepEqual([outside.calls.length, isConnected('gmail')], [0, false])
  })
}

test('nothing is opened without credentials, and a port that is taken is told', async () => {
  assert.equal(createSignIns().startConnectorOAuth(window, 'figma'), false)
  const error = 'No credentials for Figma. Set the matching connector client ID and secret in .env.'
  // This result is pushed before `startConnectorOAuth` returns, so it can be checked at once.
  assert.deepEqual(results, [{ id: 'figma', result: { success: false, error } }])
  // A catalog lookup through a plain object would find something under this name; it must count as
  // unknown.
  assert.throws(() => createSignIns().startConnectorOAuth(window, '__proto__'), /^Error: Unknown connector: __proto__$/)

  const other = createServer().listen(0, '127.0.0.1')
  await once(other, 'listening')
  callbackPort = (other.address() as { port: number }).port
  // The Figma result above has already resolved the earlier promise, and waiting on that would end
  // too soon.
  told = Promise.withResolvers()
  createSignIns().startConnectorOAuth(window, 'gmail')
  await told.promise
  // The tests below listen too, and need a free port again.
  callbackPort = 0
  other.close()
  assert.match((results[1]!.result as { error: string }).error, /^OAuth server: listen EADDRINUSE/)
})

/** What happens while the code is exchanged for tokens. */
const interruptions: { what: string; act: (signIns: ConnectorSignIns) => void; connects: boolean }[] = [
  { what: 'the user signs out', act: (signIns) => signIns.close(), connects: false },
  {
    what: 'the user begins again',
    // The second sign-in takes the place of the first under the key `gmail`, so the first is no
    // longer wanted when its tokens arrive.
    act: (signIns) => signIns.startConnectorOAuth(window, 'gmail'),
    connects: false,
  },
  {
    what: 'the user turns to another service',
    // Notion has a key of its own. The Gmail sign-in loses its listener but stays in the map, so
    // its tokens are still stored.
    act: (signIns) => signIns.startConnectorOAuth(window, 'notion'),
    connects: true,
  },
]
for (const { what, act, connects } of interruptions) {
  test(`a sign-in that is nearly done ${connects ? 'still connects' : 'stores and tells nothing'} when ${what}`, async () => {
    const signIns = createSignIns()
    signIns.startConnectorOAuth(window, 'gmail')
    // Acts when the token request has arrived but is not yet answered: the browser has delivered
    // its code, and nothing is stored.
    const answer: Answer = (call, response) => {
      act(signIns)
      return json({ access_token: 'a' })(call, response)
    }
    outside.on(GOOGLE_TOKEN, answer)
    await comeBack(await opened.promise, { code: 'c' })
    assert.equal(isConnected('gmail'), connects)
    assert.equal(results.length, connects ? 1 : 0)
    // The sign-in that `act` began would otherwise go on listening after the test.
    signIns.close()
  })
}
