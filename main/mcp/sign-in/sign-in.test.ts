/*
 * Checks how the app signs in to MCP servers, with the manager, client and status store working
 * together against servers from the fixtures while a simulated browser answers the sign-in page.
 * Each startProcess call builds one running app, and the apps of a test share the token files in
 * one temporary folder, which is how a sign-in passes from one to the next. The last argument of
 * connectWithAuth matters when stored tokens fail: 'user' may open a page, while 'app' ends with
 * the status auth-required. The test of token lifetimes uses a fake client, fetch and timers
 * instead, and moves the clock by hand.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { McpAddress } from '../../../window-bridge/mcp-servers.ts'
import { McpClient } from '../mcp-client.ts'
import { startMcpServer } from '../mcp-server-fixture.ts'
import { McpServerStatuses } from '../status/mcp-server-statuses.ts'
import { createMcpTransport } from '../transports/mcp-transport.ts'
import { parseTokenResponse } from './auth-server.ts'
import { startProtectedMcpServer } from './auth-server-fixture.ts'
import { McpOAuthManager } from './mcp-oauth-manager.ts'
import { McpTokenFiles, tokenFileName } from './mcp-token-files.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-auth-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * A reversible lock that leaves a visible mark, so a test can tell from the file whether a token
 * went through encrypt. decrypt cuts off the first seven characters without looking at them, so it
 * fits only bytes that encrypt made.
 */
const secrets = {
  available: () => true,
  encrypt: (text: string) => Buffer.from(`locked ${text}`),
  decrypt: (bytes: Buffer) => bytes.toString().slice('locked '.length),
  unlock: async () => true,
}

/** One process of the app. Its user's browser signs in at once; `answer` may change with what it comes back. */
function startProcess(answer = (address: string) => address) {
  // Held in an object because locateFolder reads the folder anew at each call: a test switches the
  // account of a running process by assigning account.folder.
  const account = { folder }
  const opened: string[] = []
  const phases: string[] = []
  const logged: string[] = []
  const log = (message: string) => void logged.push(message)
  const statuses = new McpServerStatuses({ now: Date.now })
  const services = { fetch, environment: {}, log: (_tag: string, message: string) => log(message) }
  const mcpClient = new McpClient({
    createTransport: (config, handlers) => createMcpTransport(config, handlers, services),
    statuses,
    now: Date.now,
    log,
  })
  const manager = new McpOAuthManager({
    mcpClient,
    mcpServerStatuses: statuses,
    locateFolder: () => account.folder,
    system: {
      secrets,
      // Plays the browser and the user. The redirect is not followed by fetch, so that its target
      // can go through `answer` first, which may spoil it before it is requested.
      async openAddress(address) {
        opened.push(address)
        const { headers } = await fetch(address, { redirect: 'manual' })
        // Not awaited, so opening the page is finished before the callback has been answered, and
        // a callback request that fails does not count as a browser that could not be opened.
        void fetch(answer(headers.get('location')!), { redirect: 'manual' }).catch(() => {})
      },
    },
    fetch,
    broadcastAuthEvent: ({ phase }) => phases.push(phase),
    now: Date.now,
    log,
  })
  const stop = async () => {
    manager.shutdown()
    await mcpClient.closeAll()
  }
  return { manager, mcpClient, statuses, account, opened, phases, logged, stop }
}

const addressOf = ({ url }: { url: string }): McpAddress => ({ transport: 'streamable-http', url })

test('the user signs in once; after a restart of the app the tools are there without a browser', async (t) => {
  const server = await startProtectedMcpServer()
  t.after(server.stop)
  const first = startProcess()
  t.after(first.stop)
  // Both calls run at once for the same id and must share one sign-in: one page is opened, and
  // each phase is announced once.
  await Promise.all([1, 2].map(() => first.manager.connectWithAuth('custom:a', addressOf(server), 'user')))
  assert.equal(first.opened.length, 1)
  assert.deepEqual(first.phases, ['required', 'browser-open', 'awaiting-code', 'exchanging', 'complete'])
  assert.equal(first.mcpClient.getAllDiscoveredTools().length, 1)
  // The colon of the id becomes an underscore in the file name.
  const file = join(folder, 'mcp-tokens', 'custom_a.json')
  // The mask drops the file type bits from the mode; what remains must let the owner alone read
  // and write.
  assert.equal(statSync(file).mode & 0o777, 0o600)
  const stored = JSON.parse(readFileSync(file, 'utf8'))
  // The stored text is base64 of the encrypted bytes, so the mark of encrypt shows up after
  // decoding.
  assert.match(Buffer.from(stored.accessToken, 'base64').toString(), /^locked /)

  // The second process finds an access token that looks valid by its date but is refused. It must
  // still connect, and without opening a page.
  server.endAccessTokens() // before their time
  const second = startProcess()
  t.after(second.stop)
  await second.manager.connectWithAuth('custom:a', addressOf(server), 'app')
  assert.deepEqual([second.mcpClient.getConnectionState('custom:a'), second.opened], ['connected', []])

  // Now renewal fails as well. Started by the app, the attempt rejects and leaves auth-required as
  // the status; the same process may open a page once the user asks.
  server.withdrawTokens()
  const third = startProcess()
  t.after(third.stop)
  await assert.rejects(third.manager.connectWithAuth('custom:a', addressOf(server), 'app'), /requires authentication/)
  assert.deepEqual([third.opened, third.phases], [[], ['refreshing', 'required']])
  assert.equal(third.statuses.getMcpStatus('custom:a')?.error?.code, 'auth-required')
  await third.manager.connectWithAuth('custom:a', addressOf(server), 'user')
  assert.equal(third.opened.length, 1)
})

test('a server may say only in its refusal where its sign-in is described', async (t) => {
  const server = await startProtectedMcpServer({ metadataPath: '/stage/metadata' })
  t.after(server.stop)
  const { manager, mcpClient, stop } = startProcess()
  t.after(stop)
  await manager.connectWithAuth('a', addressOf(server), 'user')
  assert.equal(mcpClient.getConnectionState('a'), 'connected')
})

test('an open server needs no sign-in, also where its site has one for other purposes', async (t) => {
  const server = await startMcpServer('streamable-http', {
    before(request, response) {
      // Answering true means that the request has been dealt with here; false leaves it to the MCP
      // server. `server` is read inside the callback, thus after the await below has assigned it.
      const isMetadata = request.url === '/.well-known/oauth-authorization-server'
      const endpoints = { authorization_endpoint: `${server.url}/authorize`, token_endpoint: `${server.url}/token` }
      if (isMetadata) response.end(JSON.stringify(endpoints))
      return isMetadata
    },
  })
  t.after(server.stop)
  const { manager, mcpClient, opened, stop } = startProcess()
  t.after(stop)
  await manager.connectWithAuth('a', addressOf(server), 'user')
  assert.deepEqual([mcpClient.getConnectionState('a'), opened], ['connected', []])
})

// Both cases end in the same advice. With a sign-in, the metadata names no registration endpoint,
// so the app cannot get a client id; without one, even the request for metadata gets a 401.
for (const hasSignIn of [true, false]) {
  test(`a server ${hasSignIn ? 'that takes no new programs' : 'without a sign-in'} is opened with a token of the user, who reads so`, async (t) => {
    const server = await startMcpServer('streamable-http', {
      before({ url, headers }, response) {
        const endpoints = { authorization_endpoint: `${server.url}/authorize`, token_endpoint: `${server.url}/token` }
        const isMetadata = hasSignIn && url === '/.well-known/oauth-authorization-server'
        if (isMetadata) response.end(JSON.stringify(endpoints))
        else if (headers.authorization === 'Bearer token') return false
        else response.writeHead(401).end()
        return true
      },
    })
    t.after(server.stop)
    const { manager, mcpClient, stop } = startProcess()
    t.after(stop)
    await assert.rejects(manager.connectWithAuth('a', addressOf(server), 'user'), /access token.* advanced settings/)
    // The user's own token goes along in the address, and the server lets exactly this bearer
    // value through.
    await manager.connectWithAuth('a', { ...addressOf(server), authToken: 'token' }, 'user')
    assert.equal(mcpClient.getConnectionState('a'), 'connected')
  })
}

test('asked again, the app opens the page of a sign-in that the user has closed', async (t) => {
  const server = await startProtectedMcpServer()
  t.after(server.stop)
  let isClosed = true
  // While isClosed is true, the redirect goes to /closed instead of /callback, so the code does
  // not reach the app and the sign-in keeps waiting.
  const { manager, opened, phases, stop } = startProcess((address) =>
    isClosed ? address.replace('/callback', '/closed') : address,
  )
  t.after(stop)
  const connect = () => manager.connectWithAuth('a', addressOf(server), 'user')
  const first = connect()
  // The second call has to meet a sign-in that is already waiting for its code; each turn lets
  // network and promise work go on.
  while (phases.at(-1) !== 'awaiting-code') await nextTurn()
  isClosed = false
  await Promise.all([first, connect()])
  // The same address twice, so the second call reopened the pending sign-in instead of starting
  // another with a new state. Both promises then end with the one callback.
  assert.deepEqual(opened, [opened[0], opened[0]])
})

const refusals = [
  {
    what: 'a callback with another state',
    // Replaces everything from the state to the end of the address, including parameters that may
    // follow it.
    answer: (address: string) => address.replace(/state=.*/, 'state=x'),
    error: /^State mismatch$/,
  },
  {
    what: 'an address that starts a program',
    authorizationEndpoint: 'calculator://run',
    error: /^failed to open browser: /,
  },
]
// A case without `answer` passes undefined, which gives startProcess its default; what is left in
// options goes to the server fixture.
for (const { what, answer, error, ...options } of refusals) {
  test(`${what} signs nobody in`, async (t) => {
    const server = await startProtectedMcpServer(options)
    t.after(server.stop)
    const { manager, statuses, opened, phases, stop } = startProcess(answer)
    t.after(stop)
    await assert.rejects(manager.connectWithAuth('a', addressOf(server), 'user'), ({ message }) => error.test(message))
    assert.equal(phases.at(-1), 'error')
    assert.equal(statuses.getMcpStatus('a')?.error?.code, 'auth-required')
    // With a wrong state the page was opened and the callback refused. The calculator address must
    // be turned down before it reaches openAddress, so nothing is recorded.
    assert.equal(opened.length, answer ? 1 : 0)
    // Not even the mcp-tokens folder may exist after a failed sign-in.
    assert.deepEqual(readdirSync(folder), [])
  })
}

test('a short-lived token is renewed by one process for all, and never into another account', async (t) => {
  const server = await startProtectedMcpServer({ expiresIn: 300 })
  t.after(server.stop)
  const [first, second, third] = [startProcess(), startProcess(), startProcess()]
  t.after(() => Promise.all([first.stop(), second.stop(), third.stop()]))
  await first.manager.connectWithAuth('a', addressOf(server), 'user')
  const connect = ({ manager }: typeof first) => manager.connectWithAuth('a', addressOf(server), 'app')
  await Promise.all([connect(second), connect(third)])
  const count = () => server.tokenRequests.length
  // One request came from the sign-in of the first process, and one from a renewal that the second
  // and third share although they connect at the same time.
  assert.equal(count(), 2)

  // The gate holds back the server's answer, so that the account can change while the fourth
  // process has its renewal under way.
  const gate = Promise.withResolvers<void>()
  server.gate.opened = gate.promise
  const fourth = startProcess()
  t.after(fourth.stop)
  // The check is attached before the gate opens, so the rejection has a handler by the time it
  // comes.
  const connecting = assert.rejects(connect(fourth), { name: 'AbortedError' })
  // The third token request has arrived at the server, so the folder changes after the renewal
  // began and before its answer.
  while (count() < 3) await nextTurn()
  fourth.account.folder = mkdtempSync(join(tmpdir(), 'tarvio-auth-'))
  // afterEach removes just the shared folder, so this one needs its own removal.
  t.after(() => rmSync(fourth.account.folder, { recursive: true }))
  gate.resolve()
  await connecting
  assert.deepEqual(readdirSync(fourth.account.folder), [])
  assert.equal(fourth.mcpClient.getConnectionState('a'), 'disconnected')
})

const DAY_MS = 86_400_000
/**
 * Renewal must come within the two seconds after quietFor. For five minutes that is between 149
 * and 151 seconds, around half the life; for an hour between 3,299 and 3,301 seconds, about five
 * minutes before the end, and likewise for 30 days.
 */
const lifetimes = [
  { lifetime: 'five minutes', expiresIn: 300, quietFor: 149_000 },
  { lifetime: 'an hour', expiresIn: 3_600, quietFor: 3_299_000 },
  { lifetime: '30 days', expiresIn: 30 * 86_400, quietFor: 30 * DAY_MS - 301_000 },
]
for (const { lifetime, expiresIn, quietFor } of lifetimes) {
  test(`a token that lives ${lifetime} is renewed once, shortly before its end, and the user is asked when that is refused`, async (t) => {
    // Only setTimeout is faked. nextTurn rests on setImmediate, which must stay real for promise
    // work to go on between the ticks.
    t.mock.timers.enable({ apis: ['setTimeout'] })
    const clock = { now: 1 }
    const requests: unknown[] = []
    const connected: (string | undefined)[] = []
    const statuses = new McpServerStatuses({ now: () => clock.now })
    let isWithdrawn = false
    // Until the tokens are withdrawn, any logged line fails the test, and so does a page that is
    // opened at any time.
    const log = (line: string) => assert.ok(isWithdrawn, line)
    const common = { locateFolder: () => folder, log, onUndecryptable: assert.fail }
    const manager = new McpOAuthManager({
      ...common,
      mcpClient: {
        connect: async (_id, config) => void connected.push((config as McpAddress).authToken),
        disconnect: async () => {},
        getConnectionState: () => 'disconnected',
        whenIdle: async () => {},
      },
      mcpServerStatuses: statuses,
      system: { secrets, openAddress: assert.fail },
      async fetch(_address, options) {
        requests.push(options?.body)
        if (isWithdrawn) return new Response('invalid_grant', { status: 400 })
        // Tokens are numbered by request, so the list of connections shows which renewal each came
        // from. No refresh token is returned, so later renewals depend on keeping the stored one.
        return Response.json({ access_token: `token ${requests.length}`, expires_in: expiresIn })
      },
      broadcastAuthEvent() {},
      now: () => clock.now,
    })
    t.after(() => manager.shutdown())
    const endpoints = {
      authorization_endpoint: 'https://a.example/authorize',
      token_endpoint: 'https://a.example/token',
    }
    // The time of expiry, 0, lies before the clock's 1, so the first connection has to renew and
    // gets 'token 1'.
    new McpTokenFiles({ ...common, secrets }).write({
      serverId: 'a',
      authServer: { issuer: 'https://a.example', ...endpoints },
      resource: null,
      clientId: 'client',
      clientSecret: null,
      accessToken: 'expired',
      refreshToken: 'refresh',
      expiresAt: 0,
    })
    await manager.connectWithAuth('a', { transport: 'streamable-http', url: 'https://a.example/mcp' }, 'app')

    // The clock moves before the timers, so a callback that fires reads the new time; the turn
    // afterwards lets its renewal finish before anything is checked.
    const pass = async (milliseconds: number) => {
      clock.now += milliseconds
      t.mock.timers.tick(milliseconds)
      await nextTurn()
    }
    const passQuietTime = async () => {
      // 30 days exceed the longest delay of setTimeout, about 24.8 days, so waiting that long
      // takes more than one timer. Steps of a day at most let each be set in turn; here there are
      // 30, the last of 86,099 seconds.
      for (let left = quietFor; left > 0; left -= DAY_MS) await pass(Math.min(DAY_MS, left))
    }
    await passQuietTime()
    assert.deepEqual(connected, ['token 1'])
    await pass(2_000)
    assert.deepEqual(connected, ['token 1', 'token 2'])

    // The clock jumps by a whole lifetime while the timers stand still. A renewal within the next
    // 60 seconds of timer time shows that the manager compares with the clock and does not rely on
    // one long delay.
    clock.now += expiresIn * 1_000 // the computer sleeps, and its timers with it
    t.mock.timers.tick(60_000)
    await nextTurn()
    assert.deepEqual(connected, ['token 1', 'token 2', 'token 3'])

    isWithdrawn = true
    // Measured by the clock, which the 60 seconds above did not move, so the life of 'token 3'
    // counts from the jump.
    await passQuietTime()
    await pass(2_000)
    assert.equal(statuses.getMcpStatus('a')?.error?.code, 'auth-required')
  })
}

test('a token that could not be renewed because its server was overloaded is no reason to ask the user', async (t) => {
  const server = await startProtectedMcpServer({ expiresIn: 1 })
  t.after(server.stop)
  const first = startProcess()
  await first.manager.connectWithAuth('a', addressOf(server), 'user')
  // Stopped first, so that this process does not renew the short-lived token itself.
  await first.stop()
  server.withdrawTokens()
  // A 503 says nothing about the refresh token, unlike the 400 with invalid_grant in the test
  // before, so the phase 'required' must not appear and the error stays retryable.
  server.gate.refusalStatus = 503
  const second = startProcess()
  t.after(second.stop)
  await assert.rejects(second.manager.connectWithAuth('a', addressOf(server), 'app'))
  assert.deepEqual(second.phases, ['refreshing'])
  assert.partialDeepStrictEqual(second.statuses.getMcpStatus('a'), { status: 'error', error: { isRetryable: true } })
})

test('ids and answers from outside are read with care', () => {
  assert.equal(tokenFileName('custom:acme-mcp'), 'custom_acme-mcp')
  // Slashes turn into underscores, giving '.._.._x', and then the leading dots and underscores go,
  // which leaves 'x'. For '.._' nothing is left, and that is an error.
  assert.equal(tokenFileName('../../x'), 'x')
  assert.throws(() => tokenFileName('.._'), /Invalid serverId/)
  // A negative lifetime is not believed: an hour is assumed instead, 1 + 3,600,000.
  const tokens = { accessToken: 'a', refreshToken: null, expiresAt: 3_600_001 }
  assert.deepEqual(parseTokenResponse({ access_token: 'a', expires_in: -1 }, 1), tokens)
  assert.throws(() => parseTokenResponse([], 1), /missing access_token/)
})
