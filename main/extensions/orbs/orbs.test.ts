/*
 * Tests the orb host as a whole: orbs are installed in a temporary folder and then call the app's
 * API through the bridge, as their panels would. openHost builds a host whose outside services are
 * small functions with known answers, while files, databases, pictures and cron jobs are real.
 * Each test opens a host of its own, so that none sees the orbs of another; the last one needs no
 * host and tests OrbGeneration alone. Several start a call without awaiting it and change the host
 * meanwhile, so the order of their lines matters.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { Tensor } from '@huggingface/transformers'
import sharp from 'sharp'
import type { AppWindow } from '../../../desktop/desktop-shell.ts'
import { createOrbManifest } from '../../../window-bridge/orbs-fixture.ts'
import { OrbGeneration } from './orb-generation.ts'
import { OrbHost } from './orb-host.ts'
import { parseGeneratedOrb } from './orb-manifest.ts'
import { toPlainJson } from './pipeline-output.ts'

const ALL = {
  database: true,
  ml_access: true,
  cron_access: true,
  browser_access: true,
  screen_access: true,
  connector_access: ['gmail'],
}

/** The second account's folder is empty. */
function openHost(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-orbs-'))
  // The host asks for its folder through a function that reads this variable, so signInAs moves a
  // running host to another account. A host made by restart reads the same variable and finds the
  // files of the first one.
  let account = 'first'
  // Empty until refresh() is called, so the calendar counts as connected only after the host has
  // asked for a fresh list.
  let apps: string[] = []
  const create = () =>
    new OrbHost({
      getUserDataRoot: () => join(folder, account),
      scriptCommand: (script, args) => ({ command: process.execPath, args: [script, ...args], env: {} }),
      system: {
        fetch,
        notify: () => true,
        readClipboard: async () => 'copied',
        writeClipboard: async () => {},
      },
      connectorManager: {
        listPublicStates: () => [{ id: 'gmail', connected: true, userEmail: 'ada@example.com' }] as never,
        ensureFreshAccessToken: async (id) => (id === 'gmail' ? 'token' : null),
      },
      connectorSignIns: { startConnectorOAuth: () => true },
      connectedApps: {
        listPipedreamApps: () => apps,
        async refresh() {
          apps = ['google_calendar']
        },
      },
      pipedream: {
        // Answers with the app and the address it was asked for, as JSON text, so that a test can
        // see which way a request took.
        pipedreamProxyRequest: async ({ appSlug, url }) => ({ ok: true, status: 200, body: `["${appSlug} ${url}"]` }),
      },
      // Texts differ only in their length here, so the distance between two of them is the
      // difference of their lengths and can be worked out by hand.
      embedText: async (text) => [text.length, 1, 0],
      captureScreen: async () => null,
      logError: () => {},
    })
  const host = create()
  // The host is reset before its folder is removed, and the removal is tried again up to five
  // times where something still holds a file.
  t.after(() => {
    host.resetOrbHostState()
    rmSync(folder, { recursive: true, maxRetries: 5 })
  })
  // Takes the same way as an install request, parser first and then store. Calling it again with
  // the same id overwrites the manifest, which is how a test changes the permissions of an orb.
  const install = (id: string, permissions = {}) => {
    const manifest = createOrbManifest({ id, permissions })
    host.store.installOrbFiles(parseGeneratedOrb({ manifest, panelHtml: '<p>', iconSvg: '<svg>' }))
  }
  return {
    host,
    install,
    restart: create,
    folder: join(folder, 'first'),
    signInAs(name: string) {
      account = name
      host.resetOrbHostState()
    },
    // The name is split at its dot: "db.query" becomes the namespace db and the method query.
    call: (orbId: string, method: string, params: object = {}) =>
      host.bridge.call({} as AppWindow, orbId, ...(method.split('.') as [string, string]), params),
  }
}

/**
 * Called by an orb without permissions. "ml.nothing" does not exist, yet the missing permission is
 * what gets reported, so that check comes before the search for the method. "toString" is there
 * because every plain object inherits it: a bare lookup by name would find something, and the call
 * still has to count as unknown. "storage.get" needs no permission and fails for its missing key.
 */
const refusals: [call: string, params: object, error: RegExp][] = [
  ['db.query', { sql: 'SELECT 1' }, /does not have database permission/],
  ['ml.nothing', {}, /does not have ml_access permission/],
  ['vectors.searchWithAutoEmbed', { query: 'x' }, /does not have ml_access permission/],
  ['cron.list', {}, /does not have cron_access permission/],
  ['browser.automate', { actions: [] }, /does not have browser_access permission/],
  ['screen.capture', {}, /does not have screen_access permission/],
  ['connectors.getToken', { connectorId: 'gmail' }, /does not have permission to access gmail/],
  ['ai.chat', {}, /ai\.chat is no longer available/],
  ['storage.get', {}, /Storage key is required/],
  ['network.fetch', { url: 'file:///etc/hosts' }, /Only http and https/],
  ['toString.call', {}, /Unknown SDK method: toString\.call/],
]

test('an orb gets what its manifest grants, as that stands at the call', async (t) => {
  const { install, call } = openHost(t)
  install('plain')
  for (const [method, params, error] of refusals) await assert.rejects(call('plain', method, params), error, method)
  await assert.rejects(call('../plain', 'info.orbId'), /Orb not found/)
  // The same host goes on with the same orb, so the grants must be read again for the next call
  // and not kept from the first install.
  install('plain', ALL)
  assert.deepEqual(await call('plain', 'connectors.getToken', { connectorId: 'gmail' }), {
    token: 'token',
    userEmail: 'ada@example.com',
  })
  // With the permission granted the call gets further, and fails because captureScreen gives null.
  await assert.rejects(call('plain', 'screen.capture'), /unavailable right now/)
})

test('an orb reaches a service also through Pipedream, and only one that it may', async (t) => {
  const { install, call } = openHost(t)
  install('days', { connector_access: ['calendar'] })
  install('plain')
  assert.partialDeepStrictEqual(await call('plain', 'connectors.isConnected', { connectorId: 'calendar' }), {
    connected: true,
  })
  // ensureFreshAccessToken gives null for the calendar, so this token comes by way of Pipedream.
  // The orb sends it like an ordinary one, and the answer shows that the request went through the
  // proxy.
  const { token } = (await call('days', 'connectors.getToken', { connectorId: 'calendar' })) as { token: string }
  const request = { url: 'https://calendar.example/events', options: { headers: { Authorization: `Bearer ${token}` } } }
  assert.partialDeepStrictEqual(await call('days', 'network.fetch', request), {
    ...{ status: 200, data: ['google_calendar https://calendar.example/events'] },
  })
  // The same request with the same token fails for the other orb: the permission of the caller is
  // checked at the fetch too, and holding the token is not enough.
  await assert.rejects(call('plain', 'network.fetch', request), /does not have permission to access calendar/)
})

test('the database of an orb reaches no other file, and a query without an end harms its orb alone', async (t) => {
  const { install, call, folder, host } = openHost(t)
  for (const id of ['bad', 'good']) install(id, ALL)
  new DatabaseSync(join(folder, 'chats.db')).close()
  // Three ways to another file follow: a path in the statement, a path given as a parameter, and
  // VACUUM INTO. A plain VACUUM has to go on working, and exec may take several statements where
  // run takes one.
  const attach = `ATTACH '${join(folder, 'chats.db')}' AS x`
  await assert.rejects(call('bad', 'db.exec', { sql: attach }), /authoriz/)
  const given = { sql: 'ATTACH ? AS x', params: [join(folder, 'chats.db')] }
  await assert.rejects(call('bad', 'db.run', given), /authoriz/)
  await assert.rejects(call('bad', 'db.exec', { sql: `VACUUM INTO '${join(folder, 'copy')}'` }), /authoriz/)
  await call('bad', 'db.exec', { sql: 'CREATE TABLE roses (name TEXT); VACUUM' })
  await assert.rejects(call('bad', 'db.run', { sql: 'DELETE FROM roses; DROP TABLE roses' }), /one statement/)

  const endless = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n'
  // Counting rows without an end gives no answer, so this call stays open while the other orb
  // works below. assert.rejects listens at once, and its result is awaited only after uninstall
  // has closed the database.
  const lost = assert.rejects(call('bad', 'db.query', { sql: endless }), /was closed/)
  await call('good', 'db.exec', { sql: 'CREATE TABLE roses (name TEXT, cut INTEGER)' })
  // Unlike the count, this query yields rows without an end, and it is the size of the result that
  // stops it.
  const numbers = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT * FROM n'
  await assert.rejects(call('good', 'db.query', { sql: numbers }), /too large/)
  const picture = new Uint8Array([1, 2])
  assert.partialDeepStrictEqual(await call('good', 'db.query', { sql: 'SELECT ? AS picture', params: [picture] }), [
    { picture },
  ])
  const insert = { sql: 'INSERT INTO roses VALUES (?, ?)', params: ['Ada'] }
  // Lengthening the array leaves a hole that reads as undefined. The second placeholder then
  // stores NULL, as the row of Ada shows below.
  insert.params.length = 2 // as a value comes that is undefined in the page
  assert.deepEqual(await call('good', 'db.run', insert), { changes: 1, lastInsertRowid: 1 })
  // Names may come with their sign or without it, and one that the statement does not use is
  // ignored. The next call passes a single text in place of a list.
  const named = { sql: 'INSERT INTO roses VALUES (:name, $cut)', params: { name: 'Bea', $cut: 2, unused: 3 } }
  await call('good', 'db.run', named)
  await call('good', 'db.run', { sql: 'INSERT INTO roses (name) VALUES (?)', params: 'Cem' })
  assert.deepEqual(await call('good', 'db.query', { sql: 'SELECT * FROM roses' }), [
    { name: 'Ada', cut: null },
    { name: 'Bea', cut: 2 },
    { name: 'Cem', cut: null },
  ])
  const many = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20000) SELECT * FROM n'
  // The small results above come as objects, but 20,000 rows come as the bytes of a JSON text.
  const bytes = (await call('good', 'db.query', { sql: many })) as Uint8Array
  assert.equal(JSON.parse(new TextDecoder().decode(bytes)).length, 20_000, 'as bytes, they hold up nothing else')
  const tags = { sql: 'UPDATE roses SET name = ? WHERE cut = ?', params: [[], 1] }
  await assert.rejects(call('good', 'db.run', tags), /Parameter 1 is a list/)
  host.uninstall('bad')
  await lost
  assert.equal(existsSync(join(folder, 'orbs/bad')), false)
})

test('texts are found by meaning, and none is written for another account than it came from', async (t) => {
  const { host, install, call, signInAs, folder } = openHost(t)
  install('notes', ALL)
  await assert.rejects(call('notes', 'vectors.search', { vector: [1, 1, 0] }), /'documents' was not found/)
  const documents = [
    { id: 'short', text: 'ab' },
    { id: 'long', text: 'abcdefghij', metadata: { page: 3 } },
  ]
  assert.deepEqual(await call('notes', 'vectors.ingestWithAutoEmbed', { documents }), { success: true, count: 2 })
  // The query has 8 letters, "long" has 10 and "short" 2, so the distances are 2 and 6 and the
  // nearest is "long".
  const found = (await call('notes', 'vectors.searchWithAutoEmbed', { query: 'abcdefgh', topK: 1 })) as object[]
  assert.partialDeepStrictEqual(found, [{ id: 'long', metadata: { page: 3 }, _distance: 2 }])

  install('removed', ALL)
  // Not awaited: the orb is removed while its texts are still being embedded. The write that would
  // follow must fail and not bring the folder back.
  const lost = assert.rejects(call('removed', 'vectors.ingestWithAutoEmbed', { documents }), /Orb not found/)
  host.uninstall('removed')
  await lost
  assert.equal(existsSync(join(folder, 'orbs/removed')), false)
  const late = assert.rejects(call('notes', 'vectors.ingestWithAutoEmbed', { documents }), /account has changed/)
  signInAs('second')
  await late
  // The late call has written nothing for the second account either, whose folder does not even
  // exist.
  assert.deepEqual(readdirSync(join(folder, '..')), ['first'])
})

test('the vector that a model answers can be stored and found', async (t) => {
  const { install, call } = openHost(t)
  install('notes', ALL)
  // The shape [1, 3] is a batch with one vector in it. What toPlainJson makes of it serves both to
  // store and to search, and the record comes back with the flat list 1, 2, 3.
  const vector = toPlainJson(new Tensor('float32', [1, 2, 3], [1, 3]))
  await call('notes', 'vectors.ingest', { records: [{ id: 'a', text: 'A', vector }] })
  assert.partialDeepStrictEqual(await call('notes', 'vectors.search', { vector }), [{ id: 'a', vector: [1, 2, 3] }])
})

test('jobs wake their orb, come back after a restart and rest while another account is signed in', async (t) => {
  const { host, install, call, restart, signInAs } = openHost(t)
  install('notes', ALL)
  const fired: unknown[] = []
  host.setOrbCronHandler((...job) => fired.push(job))
  // Six fields, the first for seconds, so the job fires every second and the test need not wait
  // for a full minute. The id comes back with the orb in front, as "notes:ping".
  const job = { jobId: 'ping', expression: '* * * * * *', action: 'remind' }
  for (const expression of ['@hourly', '2027-01-01T00:00:00', 'x y z a b']) {
    await assert.rejects(call('notes', 'cron.schedule', { ...job, expression }), /Invalid cron expression/)
  }
  assert.deepEqual(await call('notes', 'cron.schedule', job), { success: true, jobId: 'notes:ping' })
  while (fired.length === 0) await wait(50)
  assert.deepEqual(fired[0], ['notes', 'remind'])
  signInAs('second')
  host.restoreOrbCronJobs()
  // Emptied after the change of account, so that only later calls count. The wait of 1.1 seconds
  // is longer than the interval of the job, which would have shown up if it still ran.
  fired.length = 0
  await wait(1_100)
  assert.deepEqual(fired, [])

  signInAs('first')
  const restarted = restart()
  t.after(() => restarted.resetOrbHostState())
  // The handler is set before the jobs are restored, so that the first one to fire finds it.
  const again = new Promise((resolve) => restarted.setOrbCronHandler((...fire) => resolve(fire)))
  restarted.restoreOrbCronJobs()
  assert.deepEqual(await again, ['notes', 'remind'])
})

test('a redirect leads no further than the manifest allows, and takes no secret along', async (t) => {
  const { install, call } = openHost(t)
  const server = createServer(({ url, headers }, response) => {
    if (url === '/away') response.writeHead(302, { location: `http://localhost:${port}/secret` }).end()
    else
      response.setHeader('content-type', 'application/json').end(
        JSON.stringify({
          rose: 1,
          key: headers.authorization ?? headers['x-api-key'],
          type: headers['content-type'],
        }),
      )
  }).listen(0, '127.0.0.1')
  t.after(() => server.close())
  await new Promise((resolve) => server.once('listening', resolve))
  const { port } = server.address() as AddressInfo
  // Of this entry only the host counts: the spaces, the scheme, port 80 and the path do not keep
  // the request to another port from matching.
  install('web', { network_domains: [' http://127.0.0.1:80/v1 '] })
  const get = (path: string) => call('web', 'network.fetch', { url: `http://127.0.0.1:${port}${path}` })
  assert.partialDeepStrictEqual(await get('/'), { status: 200, data: { rose: 1 } })
  await assert.rejects(get('/away'), /Network access to localhost is not permitted/)
  install('free')
  const posted = { url: `http://127.0.0.1:${port}/`, options: { method: 'POST', body: { rose: 1 } } }
  assert.partialDeepStrictEqual(await call('free', 'network.fetch', posted), { data: { type: 'application/json' } })
  const options = { headers: { Authorization: 'Bearer secret', 'X-Api-Key': 'secret' } }
  const answer = await call('free', 'network.fetch', { url: `http://127.0.0.1:${port}/away`, options })
  // The server repeats any key it is sent, and JSON leaves out what is undefined. An answer with
  // rose alone shows that neither Authorization nor X-Api-Key went along to the other host.
  assert.deepEqual((answer as { data: object }).data, { rose: 1 })
})

test('pictures are changed in the order of the operations', async (t) => {
  const { install, call } = openHost(t)
  install('art')
  const pixels = { width: 40, height: 20, channels: 3 as const, background: 'red' }
  const image = (await sharp({ create: pixels }).png().toBuffer()).toString('base64')
  const turn = { type: 'rotate', angle: 90 }
  const process = (operations: object[]) => call('art', 'image.process', { imageBase64: image, operations })
  // The picture of 40 by 20 becomes 20 by 40, is turned back to 40 by 20, and shrinks to 20 by 10.
  // With one turn only, it would end at 20 by 40. "constructor" is a name that plain objects
  // inherit, and it has to be passed over like an unknown operation.
  const operations = [
    turn,
    { type: 'constructor' },
    turn,
    { type: 'resize', width: 20 },
    { type: 'format', format: 'jpeg' },
  ]
  assert.partialDeepStrictEqual(await process(operations), { width: 20, height: 10, format: 'jpeg' })
  // The limit is on the resulting size. In the second case "outside" has to cover both measures:
  // the height grows 800 times from 20 to 16,000, and the width with it from 40 to 32,000, far
  // above the 200 asked for.
  for (const size of [{ width: 1_000_000 }, { width: 200, height: 16_000, fit: 'outside' }]) {
    await assert.rejects(process([{ type: 'resize', ...size }]), /too large/)
  }
  const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="10" height="10"/>').toString('base64')
  const drawn = await call('art', 'image.process', { imageBase64: drawing, operations: [{ type: 'flip' }] })
  assert.partialDeepStrictEqual(drawn, { width: 10, format: 'png' })
})

test('a damaged or hostile orb neither hides nor replaces another', async (t) => {
  const { host, install, folder, call } = openHost(t)
  install('mail')
  await call('mail', 'storage.set', { key: 'a/b c', value: { seen: true } })
  // %E0 begins a letter that is not finished, so the name cannot be decoded. The list has to leave
  // it out and still give the other keys.
  writeFileSync(join(folder, 'orb-storage/mail/%E0.json'), '1')
  // 90 letters of nine characters each when encoded, so this key is spread over folders and must
  // come back from the list in one piece.
  const title = '買い物'.repeat(30)
  await call('mail', 'storage.set', { key: title, value: 1 })
  assert.equal(await call('mail', 'storage.get', { key: title }), 1)
  const { keys } = (await call('mail', 'storage.list')) as { keys: string[] }
  assert.deepEqual(keys.sort(), ['a/b c', title])
  // The first two would lead to the folder of the orb "mail", the others out of the place of a
  // single orb.
  for (const id of ['./mail', 'mail/', '..', 'a/b']) assert.throws(() => install(id), /Invalid orb path/, id)
  install('torn')
  writeFileSync(join(folder, 'orbs/torn/manifest.json'), '{')
  rmSync(join(folder, 'orbs/torn/icon.svg'))
  // A link to a device is there but is no ordinary file, so the store gives null without reading
  // it.
  symlinkSync('/dev/null', join(folder, 'orbs/torn/icon.svg'))
  assert.equal(host.store.readOrbFile('torn', 'icon.svg'), null)
  install('odd')
  // Tools and permissions of the wrong kind do not make the orb unreadable: it is listed with no
  // tools, while "torn", whose manifest is not JSON, is missing from the list.
  const odd = { ...createOrbManifest({ id: 'odd' }), tools: {}, permissions: 'all' }
  writeFileSync(join(folder, 'orbs/odd/manifest.json'), JSON.stringify(odd))
  assert.deepEqual(
    host.store.listOrbs().map(({ id, tools }) => [id, tools.length]),
    [
      ['mail', 0],
      ['odd', 0],
    ],
  )
  assert.deepEqual(host.store.writeOrbFile('mail', '../x', ''), { success: false, error: 'Invalid filename' })
  assert.equal(readFileSync(join(folder, 'orbs/mail/panel.html'), 'utf8'), '<p>')
})

test('a new orb gets neither the place of another nor what a removed one has left', async (t) => {
  const { host, install, folder, call } = openHost(t)
  for (const id of ['clock', 'clock-2', 'clock-3', 'clock-4']) install(id, ALL)
  writeFileSync(join(folder, 'orbs/clock-2/manifest.json'), '{')
  await call('clock-3', 'storage.set', { key: 'zone', value: 'UTC' })
  await call('clock-4', 'cron.schedule', { jobId: 'ring', expression: '0 9 * * *', action: 'ring' })
  host.uninstall('clock-3')
  host.uninstall('clock-4')
  // Each number is taken for another reason: clock is installed, clock-2 has a damaged manifest
  // but still a folder, clock-3 has left a stored value, and clock-4 a job. The first without any
  // trace is clock-5.
  assert.equal(host.findFreeId('clock'), 'clock-5')
  assert.equal(host.findFreeId('bell'), 'bell')
})

test('an orb that is asked for again is written once, until its order ends', async () => {
  const signals: AbortSignal[] = []
  // The panel calls the database, but the manifest does not ask for it, so the permission expected
  // below has to be derived from the page.
  const orb = JSON.stringify({ manifest: createOrbManifest(), panel_html: 'tarvio.db.exec', icon_svg: '' })
  const generation = new OrbGeneration({
    providerManager: { getDefaultModel: () => 'gpt-5.4' },
    completionTransport: {
      async resilientCompletion({ signal }) {
        signals.push(signal!)
        return { response: { choices: [{ message: { content: orb } }] } } as never
      },
    },
    logError() {},
  })
  const ask = (content: string) => generation.generate([{ role: 'user', content }], 'tab')
  const written = await ask('A clock')
  // Compares identity, so the second request must get the very orb of the first. Three requests
  // lead to two signals, one for each different wish, and both are aborted once the order has
  // ended.
  assert.equal(await ask('A clock'), written)
  assert.deepEqual(written.manifest.permissions, { database: true }, 'which the model has forgotten')
  assert.equal(generation.listOrders()[0]?.tabId, 'tab')
  await ask('Another clock')
  generation.endOrder('tab')
  assert.deepEqual(
    signals.map(({ aborted }) => aborted),
    [true, true],
  )
  assert.deepEqual(generation.listOrders(), [])
})
