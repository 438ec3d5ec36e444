/*
 * Tests the store of added servers, the remembered disconnects and the address check of the
 * featured connectors, the first two on real files. Each test starts with a temporary folder and
 * an empty log of its own, and the folder is deleted after it. The clocks stand still at a given
 * number and the secrets are only reversed, so that ids and results can be foreseen.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { JsonRecordFile } from '../../files/json-record-file.ts'
import { CustomMcpServerStore } from './custom-mcp-server-store.ts'
import { getFeaturedConnector, validateFeaturedMcpUrl } from './featured-mcp-connectors.ts'
import { McpConnectionPrefs } from './mcp-connection-prefs.ts'

let folder: string
let logged: string[]
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-mcp-'))
  logged = []
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * Looks up `logged` at each call, so it writes to the array that beforeEach made for the running
 * test.
 */
const log = (message: string) => void logged.push(message)
const fileAt = (name: string) => new JsonRecordFile({ locate: () => join(folder, name), log })

/** Turns the text round, and can forget its key. */
const secrets = {
  hasKey: true,
  available: () => true,
  encrypt: (text: string) => Buffer.from([...text].reverse().join('')),
  // A method with `this`, not an arrow function, because it must see `hasKey` as it stands at the
  // call.
  decrypt(bytes: Buffer) {
    if (!this.hasKey) throw new Error('no key')
    return [...bytes.toString()].reverse().join('')
  },
  unlock: async () => true,
}

const given = { url: 'https://a.example/mcp', transport: 'sse', oauthClientId: null, iconUrl: null } as const

test('added servers keep their secret encrypted, and each has a readable id of its own', () => {
  // 36 in base 36 is 10, the ending that the ids below expect. The name '!!!' leaves nothing in
  // front of it, sixty letters are cut to forty, and the second of two equal names moves on to 11.
  const store = new CustomMcpServerStore({ file: fileAt('servers.json'), secrets, now: () => 36, log })
  const names = ['My Docs Server!', '!!!', '__proto__', 'a'.repeat(60), 'a'.repeat(60)]
  for (const name of names) store.add({ ...given, name, oauthClientSecret: 'secret' })
  const slug = 'a'.repeat(40)
  assert.deepEqual(
    store.list().map(({ id }) => id),
    ['custom:my-docs-server-10', 'custom:-10', 'custom:proto-10', `custom:${slug}-10`, `custom:${slug}-11`],
  )
  store.changeSecret('custom:-10', 'new')
  assert.deepEqual(
    store.list().map(({ oauthClientSecret }) => oauthClientSecret),
    ['secret', 'new', 'secret', 'secret', 'secret'],
  )
  assert.doesNotMatch(readFileSync(join(folder, 'servers.json'), 'utf8'), /"secret"/)
  // Nothing sets this back, so the tests below run without a key. The next one adds a server whose
  // secret is null.
  secrets.hasKey = false
  assert.equal(store.list()[0]!.oauthClientSecret, '')
  assert.ok(logged.includes('decrypt failed for custom MCP secret'))
  // Evaluated from left to right: the first delete finds the server, the second no longer does,
  // and four of five are left.
  assert.deepEqual([store.delete('custom:-10'), store.delete('custom:-10'), store.list().length], [true, false, 4])
})

test('a damaged list of servers reads as empty, and is kept when the next server is added', () => {
  writeFileSync(join(folder, 'servers.json'), '{"servers": [{"id"')
  const store = new CustomMcpServerStore({ file: fileAt('servers.json'), secrets, now: () => 36, log })
  assert.deepEqual(store.list(), [])
  store.add({ ...given, name: 'a', oauthClientSecret: null })
  assert.equal(store.list().length, 1)
  assert.equal(readdirSync(folder).filter((name) => name.includes('damaged')).length, 1)
})

test('a server that the user disconnected stays so until the next connect, for this account only', () => {
  // The path is worked out from this variable, but `prefs` holds on to what it has read until
  // reset().
  let account = 'ada'
  const file = new JsonRecordFile({ locate: () => join(folder, `${account}.json`), log })
  const prefs = new McpConnectionPrefs({ file, now: () => 5, log })
  // Assigned on a plain object, this key would set the prototype and leave no entry.
  prefs.markUserDisconnected('__proto__')
  assert.deepEqual([prefs.shouldAutoReconnect('__proto__'), prefs.shouldAutoReconnect('other')], [false, true])
  account = 'bob'
  prefs.reset()
  assert.equal(prefs.shouldAutoReconnect('__proto__'), true)
  account = 'ada'
  prefs.reset()
  assert.equal(prefs.shouldAutoReconnect('__proto__'), false)
  prefs.markConnected('__proto__')
  assert.equal(prefs.shouldAutoReconnect('__proto__'), true)
})

/**
 * Entries without an error must pass. The first does so despite its spaces, capitals and final
 * slash. The one on evil.example holds a fitting address, but only in its query.
 */
const addresses = [
  { id: 'higgsfield', url: ' https://mcp.higgsfield.ai/MCP/ ' },
  { id: 'meta-ads', url: 'https://mcp.facebook.com/ads/my_1-a/' },
  {
    id: 'higgsfield',
    url: 'https://mcp.higgsfield.ai/mcp/more',
    error: /^That doesn't look like a Higgsfield MCP URL/,
  },
  {
    id: 'meta-ads',
    url: 'http://mcp.facebook.com/ads',
    error: /Expected something like https:\/\/mcp\.facebook\.com\/ads\.$/,
  },
  { id: 'meta-ads', url: 'https://evil.example/?https://mcp.facebook.com/ads', error: /^That doesn't/ },
  { id: 'meta-ads', url: ' ', error: /^URL is required$/ },
]
for (const { id, url, error } of addresses) {
  test(`${url.trim() || 'no address'} is ${error ? 'not ' : ''}one of ${id}`, () => {
    const result = validateFeaturedMcpUrl(getFeaturedConnector(id)!, url)
    // An accepted address gives an empty text here, which none of the patterns matches, so the
    // test fails.
    if (error) assert.match(result.ok ? '' : result.error, error)
    else assert.deepEqual(result, { ok: true })
  })
}
