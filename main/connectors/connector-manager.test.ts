import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { type Answer, json, startOutside } from '../../test/fakes/outside.ts'
import { ConnectorManager } from './connector-manager.ts'

const GOOGLE_TOKEN = 'POST oauth2.googleapis.com/token'
const NOW = 1_000_000_000
const MINUTE_MS = 60_000
const outside = await startOutside()
process.env.TARVIO_OUTSIDE_BASE = outside.base
const root = mkdtempSync(join(tmpdir(), 'connectors-'))
after(() => {
  outside.stop()
  rmSync(root, { recursive: true })
})

const client = { clientId: 'id', clientSecret: 'secret' }
const secrets = {
  available: () => true,
  encrypt: (text: string) => Buffer.from(`locked ${text}`),
  decrypt: (bytes: Buffer) => bytes.toString().replace(/^locked /, ''),
  unlock: async () => true,
}
let account: string
let accounts = 0
let logged: string[]

function createManager(environment: NodeJS.ProcessEnv = {}) {
  return new ConnectorManager({
    locateFolder: () => join(root, account),
    secrets,
    fetch,
    environment,
    now: () => NOW,
    log: (message) => logged.push(message),
  })
}

/** Gmail, with a token that expires in four minutes. */
function connectGmail(manager = createManager()) {
  manager.saveTokens('gmail', { accessToken: ' old ', refreshToken: 'r1', expiresIn: 240 }, client)
  return manager
}

const readFile = () => readFileSync(join(root, account, 'connector-state.json'), 'utf8')

beforeEach(() => {
  account = `account-${accounts++}`
  logged = []
  outside.calls.length = 0
  outside.on(GOOGLE_TOKEN, json({ access_token: 'new', expires_in: 3600 }))
})

test('a connected service is there for every process of the account, its tokens encrypted', () => {
  assert.equal(
    createManager()
      .listStates()
      .filter(({ connected }) => connected).length,
    0,
  )
  connectGmail()
  assert.doesNotMatch(readFile(), /old|r1/)
  const { accessToken, refreshToken, ...state } = createManager().listStates()[0]!
  assert.deepEqual([accessToken, refreshToken], ['old', 'r1'])
  assert.deepEqual(state, { id: 'gmail', connected: true, connectedAt: NOW, tokenExpiresAt: NOW + 240_000 })
  assert.equal(createManager().listPublicStates()[0]!.accessToken, null)
  assert.deepEqual(
    createManager()
      .getConnectedContexts()
      .map(({ name }) => name),
    ['Gmail'],
  )

  assert.equal(createManager().disconnect('gmail').connected, false)
  assert.deepEqual(createManager().getConnectedContexts(), [])
})

test('a token in a locked keyring is not said to be missing', async (t) => {
  connectGmail()
  t.mock.method(secrets, 'decrypt', () => assert.fail('locked'))
  await assert.rejects(createManager().ensureFreshAccessToken('gmail'), /access to Gmail cannot be read.*keyring/)
})

const renewals = [
  { token: 'that expires in four minutes', refreshToken: 'r1', expiresIn: 240, used: 'new' },
  { token: 'that expires in six minutes', refreshToken: 'r1', expiresIn: 360, used: 'old' },
  { token: 'that has no end', refreshToken: 'r1', expiresIn: null, used: 'old' },
  { token: 'that nothing can renew', refreshToken: null, expiresIn: 1, used: 'old' },
]
for (const { token, used, ...given } of renewals) {
  test(`a token ${token} is ${used === 'new' ? 'renewed' : 'used as it is'}`, async () => {
    const manager = createManager()
    manager.saveTokens('gmail', { accessToken: 'old', ...given }, client)
    assert.equal(await manager.ensureFreshAccessToken('gmail'), used)
    assert.equal(outside.calls.length, used === 'new' ? 1 : 0)
  })
}

test('a renewed token keeps what the provider did not renew, and needs no client in the environment', async () => {
  connectGmail()
  outside.on(GOOGLE_TOKEN, json({ access_token: 'new' }))
  assert.equal(await createManager().refreshAccessToken('gmail'), 'new')
  assert.equal(outside.calls[0]!.body, 'client_id=id&client_secret=secret&refresh_token=r1&grant_type=refresh_token')
  const state = createManager().listStates()[0]!
  assert.deepEqual([state.refreshToken, state.tokenExpiresAt], ['r1', NOW + 4 * MINUTE_MS])
})

test('Notion wants to know the client by its password', async () => {
  const manager = createManager({ NOTION_CLIENT_ID: 'n', NOTION_CLIENT_SECRET: 's' })
  manager.saveTokens('notion', { accessToken: 'old', refreshToken: 'r', expiresIn: null }, client)
  outside.on('POST api.notion.com/v1/oauth/token', json({ access_token: 'new' }))
  assert.equal(await manager.refreshAccessToken('notion'), 'new')
  const { headers, body } = outside.calls[0]!
  assert.equal(headers.authorization, `Basic ${btoa('n:s')}`)
  assert.deepEqual(body, { grant_type: 'refresh_token', refresh_token: 'r' })
})

test('two processes renew a token once', async () => {
  connectGmail()
  const tokens = await Promise.all([
    createManager().ensureFreshAccessToken('gmail'),
    createManager().ensureFreshAccessToken('gmail'),
  ])
  assert.deepEqual(tokens, ['new', 'new'])
  assert.equal(await createManager().refreshAccessToken('gmail', 'old'), 'new', 'also for a request refused late')
  assert.equal(outside.calls.length, 1)
})

/** What the user does while a token is renewed. */
const interruptions = [
  { name: 'signs out', act: () => (account = `account-${accounts++}`), left: undefined },
  { name: 'disconnects the service', act: () => createManager().disconnect('gmail'), left: null },
  {
    name: 'connects it with another account',
    act: () =>
      createManager().saveTokens('gmail', { accessToken: 'other', refreshToken: 'r2', expiresIn: null }, client),
    left: 'other',
  },
]
for (const { name, act, left } of interruptions) {
  test(`a renewed token is neither stored nor used when the user ${name} meanwhile`, async () => {
    connectGmail()
    const answer: Answer = (call, response) => {
      act()
      return json({ access_token: 'new', refresh_token: 'r3' })(call, response)
    }
    outside.on(GOOGLE_TOKEN, answer)
    assert.equal(await createManager().ensureFreshAccessToken('gmail'), null)
    assert.equal(createManager().listStates()[0]!.accessToken, left ?? null)
  })
}

const failures = [
  {
    answer: json({ error: 'invalid_grant', error_description: 'Revoked' }, 400),
    reason: 'refresh failed for gmail: Revoked',
  },
  { answer: json({}), reason: 'refresh failed for gmail: no access token returned' },
]
for (const { answer, reason } of failures) {
  test(`without a new token the old one stays: ${reason}`, async () => {
    const manager = connectGmail()
    outside.on(GOOGLE_TOKEN, answer)
    assert.equal(await manager.ensureFreshAccessToken('gmail'), 'old')
    assert.deepEqual(logged, [reason])
  })
}

test('a damaged file reads as empty, and what it held of other services stays in a sound one', () => {
  connectGmail()
  writeFileSync(join(root, account, 'connector-state.json'), '{"connectors": [{"id": "later", "x": 1}, null, {"id":')
  assert.equal(createManager().listStates()[0]!.connected, false)
  writeFileSync(join(root, account, 'connector-state.json'), '{"connectors": [{"id": "later", "x": 1}, null]}')
  connectGmail()
  assert.deepEqual(JSON.parse(readFile()).connectors[0], { id: 'later', x: 1 })
})
