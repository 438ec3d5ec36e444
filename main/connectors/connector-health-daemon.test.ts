/*
 * Checks how findings about a service arise, last and give way to newer ones. Direct requests go
 * to a fake outside server that answers with what a test has queued, while Pipedream and the
 * connector manager are stubs that read the variables below. Tests steer the daemon by assigning
 * to these and moving the clock by hand, then read the state back through getHealth, or count
 * announcements in changes. No test starts the daemon's timers; poll is called directly.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { type Answer, json, startOutside } from '../../test/fakes/outside.ts'
import type { ConnectorState, PipedreamAccount } from '../../window-bridge/connectors.ts'
import { ConnectorHealthDaemon } from './connector-health-daemon.ts'

const GMAIL = 'GET gmail.googleapis.com/gmail/v1/users/me/profile'
const MINUTE_MS = 60_000
const outside = await startOutside()
process.env.TARVIO_OUTSIDE_BASE = outside.base
after(() => outside.stop())

let time: number
let token: string | null
let isConfigured: boolean
let accounts: PipedreamAccount[] | null
let proxied: { ok: boolean; status: number }
let gmail: Partial<ConnectorState>
let changes: number
let daemon: ConnectorHealthDaemon

// The fake server outlives the single test, so its list of calls is emptied here, while a new
// daemon starts with no findings and no remembered probes.
beforeEach(() => {
  time = 1_000_000
  token = 'token'
  isConfigured = false
  accounts = []
  proxied = { ok: true, status: 200 }
  gmail = {}
  changes = 0
  outside.calls.length = 0
  daemon = new ConnectorHealthDaemon({
    connectorManager: {
      listStates: () => [
        {
          id: 'gmail',
          connected: true,
          accessToken: 'a',
          tokenExpiresAt: null,
          refreshToken: null,
          ...gmail,
        } as ConnectorState,
      ],
      // A key with the prefix gets no token, so its probe skips the direct request and depends on
      // Pipedream alone.
      ensureFreshAccessToken: async (id) => (id.startsWith('pd:') ? null : token),
    },
    pipedream: {
      checkPipedreamConfigured: async () => isConfigured,
      listConnectedAccounts: async () => accounts,
      pipedreamProxyRequest: async () => ({ ...proxied, body: '' }),
    },
    fetch,
    now: () => time,
    log() {},
  })
  daemon.onChange(() => changes++)
})
const stateOf = (key: string) => daemon.getHealth(key).state

const status = (code: number): Answer => json({}, code)
const probes: { found: string; key?: string; answer?: Answer; state: string; setUp?: () => void }[] = [
  { found: 'a working service', answer: status(200), state: 'healthy' },
  { found: 'a refused token', answer: status(401), state: 'dead' },
  {
    found: 'too many requests',
    answer: json({ error: { errors: [{ reason: 'userRateLimitExceeded' }] } }, 403),
    state: 'healthy',
  },
  { found: "GitHub's limit", answer: json({ message: 'API rate limit exceeded for user' }, 403), state: 'healthy' },
  { found: 'a service in trouble', answer: status(500), state: 'stale' },
  { found: 'a broken connection', answer: (_call, response) => void response.destroy(), state: 'stale' },
  {
    found: 'a service in trouble that Pipedream reaches',
    answer: status(500),
    state: 'healthy',
    // A 500 is neither a success nor a refusal, so the probe goes on to Pipedream, whose stub
    // answers 200 by default. Without this line the same 500 ends as stale.
    setUp: () => (isConfigured = true),
  },
  { found: 'no way to Slack', key: 'pd:slack', state: 'dead' },
  {
    found: 'a refusal through Pipedream',
    key: 'pd:slack',
    state: 'dead',
    setUp() {
      isConfigured = true
      proxied = { ok: false, status: 403 }
    },
  },
  { found: 'nothing, where there is nothing to ask', key: 'pd:asana', state: 'unknown' },
]
for (const { found, key = 'gmail', answer = status(200), state, setUp } of probes) {
  test(`a probe that finds ${found} answers ${state}, and is not repeated`, async () => {
    setUp?.()
    outside.on(GMAIL, answer)
    assert.equal((await daemon.probeOnFirstUse(key)).state, state)
    // Counts direct requests only. A refusal that came through Pipedream is asked about again at
    // each use, but that goes to the stub and leaves this number as it was.
    const asked = outside.calls.length
    assert.equal((await daemon.probeOnFirstUse(key)).state, state)
    assert.equal(outside.calls.length, asked)
  })
}

test("Slack's word that an access is revoked counts, although its status is 200", async () => {
  // The key has no probe address of its own and falls back to the one under pd:slack. Both answers
  // have status 200, so only their bodies can make the difference.
  outside.on('GET slack.com/api/auth.test', json({ ok: false, error: 'token_revoked' }), json({ ok: true }))
  assert.equal((await daemon.forceRecheck('slack')).state, 'dead')
  assert.equal((await daemon.forceRecheck('slack')).state, 'healthy')
})

test('one slow answer hides a service for a minute, and the next use or poll asks again', async () => {
  // Both rounds start from a forced check that uses up the 500 and leaves the 200 for the second
  // request. The finding counts until time + 60,000, and that very moment is already too late, so
  // the state turns unknown without any request.
  for (const askAgain of [() => daemon.probeOnFirstUse('gmail'), () => daemon.poll()]) {
    outside.on(GMAIL, status(500), status(200))
    await daemon.forceRecheck('gmail')
    assert.equal(stateOf('gmail'), 'stale')
    time += MINUTE_MS
    assert.equal(stateOf('gmail'), 'unknown')
    await askAgain()
    assert.equal(stateOf('gmail'), 'healthy')
  }
})

test('a process that lives on notices that the user has connected the service anew in another', async () => {
  gmail = { connectedAt: 1 }
  outside.on(GMAIL, status(401), status(200))
  assert.equal((await daemon.probeOnFirstUse('gmail')).state, 'dead')
  // The finding was kept with connectedAt 1. The 2 no longer matches, so it is forgotten together
  // with its probe; otherwise the remembered probe would answer dead again.
  gmail = { connectedAt: 2 }
  assert.equal((await daemon.probeOnFirstUse('gmail')).state, 'healthy')

  // An app at Pipedream has no connectedAt here to compare, so it is the mark isPipedreams on the
  // finding that makes the next use ask again.
  isConfigured = true
  proxied = { ok: false, status: 401 }
  assert.equal((await daemon.probeOnFirstUse('pd:slack')).state, 'dead')
  proxied = { ok: true, status: 200 }
  assert.equal((await daemon.probeOnFirstUse('pd:slack')).state, 'healthy')
})

test('an ended token that could not be renewed is no lost access: a minute later the service is asked again', async () => {
  // An end equal to now already counts as ended. Together with the refresh token this limits the
  // refusal to a minute; without either, dead would stay until something forgets it.
  gmail = { tokenExpiresAt: time, refreshToken: 'r' }
  outside.on(GMAIL, status(401), status(200))
  assert.equal((await daemon.probeOnFirstUse('gmail')).state, 'dead')
  time += MINUTE_MS
  assert.equal((await daemon.probeOnFirstUse('gmail')).state, 'healthy')
})

test('a token that nothing renews is announced before and after its end, once each', async () => {
  // Thirty minutes are less than the hour of warning, so the first poll sets stale. The second
  // finds that state in place and sets nothing, which keeps changes at 1. Later, with exactly 0 ms
  // remaining, the token counts as expired.
  gmail = { tokenExpiresAt: time + 30 * MINUTE_MS }
  await daemon.poll()
  await daemon.poll()
  assert.deepEqual([stateOf('gmail'), changes], ['stale', 1])
  time += 30 * MINUTE_MS
  await daemon.poll()
  await daemon.poll()
  assert.deepEqual([stateOf('gmail'), changes], ['dead', 2])

  // Polling doesn't clear an expiry finding, so the dead one from above would otherwise still be
  // there and hide that the next two polls record nothing.
  daemon.resetForAccountProfile()
  gmail = { tokenExpiresAt: time - 1, refreshToken: 'r' }
  await daemon.poll()
  assert.equal(stateOf('gmail'), 'unknown')
  gmail = { tokenExpiresAt: time - 1, accessToken: null } // neither can be read while the keyring is locked
  await daemon.poll()
  assert.equal(stateOf('gmail'), 'unknown')
})

test('an account that Pipedream reports broken counts again when the user has mended it', async () => {
  isConfigured = true
  const app = (app_slug: string, healthy?: boolean) => ({ id: app_slug, app_slug, healthy })
  // The calendar account has no healthy value, and only an explicit false counts as broken. Its
  // slug differs from the connector's id, under which the finding is kept.
  accounts = [app('slack', false), app('asana', false), app('google_calendar')]
  await daemon.poll()
  assert.deepEqual(['pd:slack', 'pd:asana', 'calendar'].map(stateOf), ['stale', 'stale', 'healthy'])
  accounts = null
  await daemon.poll()
  assert.equal(stateOf('pd:slack'), 'stale')
  // One working account is enough for Slack, although a broken one is still listed. Both apps are
  // then probed again: Slack through the stub, which answers 200, while Asana has no probe
  // address, so its old finding goes and none replaces it.
  accounts = [app('slack', false), app('slack', true), app('asana', true)]
  await daemon.poll()
  assert.deepEqual(['pd:slack', 'pd:asana'].map(stateOf), ['healthy', 'unknown'])
  // One announcement for the poll that found both broken and one for the poll that found them
  // mended; the null listing in between changed nothing.
  assert.equal(changes, 2)
})

test('a service to which the user has signed in works in spite of an account that Pipedream reports broken', async () => {
  isConfigured = true
  accounts = [{ id: 'a', app_slug: 'gmail', healthy: false }]
  // A connected service with an access token of its own is taken out of the broken ones before
  // they are marked.
  gmail = { accessToken: 'token' }
  outside.on(GMAIL, status(200))
  await daemon.forceRecheck('gmail')
  await daemon.poll()
  assert.equal(stateOf('gmail'), 'healthy')
})

test('a refusal of the old access says nothing of a service that was connected anew meanwhile', async () => {
  const refused = Promise.withResolvers<void>()
  const asked = Promise.withResolvers<void>()
  const refuseLate: Answer = async (call, response) => {
    asked.resolve()
    await refused.promise
    return status(401)(call, response)
  }
  outside.on(GMAIL, refuseLate, status(200))
  const early = daemon.probeOnFirstUse('gmail')
  // The first request must have reached the server before the recheck starts, or the two could
  // take each other's queued answers. The recheck replaces the remembered probe, and the late 401
  // is dropped because its probe is no longer that one.
  await asked.promise
  await daemon.forceRecheck('gmail')
  refused.resolve()
  await early
  assert.equal(stateOf('gmail'), 'healthy')
})

test('what is found out for an account that has left says nothing of the next one', async () => {
  outside.on(GMAIL, (call, response) => {
    // The reset comes while the request is under way. The probe still holds the old account's maps
    // and writes its dead finding there, where getHealth no longer looks.
    daemon.resetForAccountProfile()
    return status(401)(call, response)
  })
  await daemon.probeOnFirstUse('gmail')
  assert.equal(stateOf('gmail'), 'unknown')
})
