/*
 * Runs the sync requests against real files in a temporary folder, through the same registry of
 * calls that the handlers are given. Each test opens its own account folder, asks by channel name
 * as a page would, and writes or reads the files directly to play a damaged disk or to see what
 * was stored. The clock stands still at 1000, which makes the limit on times exact.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { PageCallRegistry } from '../page-calls.ts'
import { answerSyncRequests } from './sync-requests.ts'

/**
 * The account path leads into the temporary folder, which is removed after the test, so no test
 * sees the files of another.
 */
function openAccount(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-sync-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const calls = new PageCallRegistry()
  answerSyncRequests(calls.answer, {
    accounts: { getActiveProfile: () => null, getAccountUserDataPath: (...path) => join(folder, ...path) },
    appVersion: '1.2.3',
    broadcastToWindows() {},
    now: () => 1_000,
    log() {},
  })
  return {
    ask: (channel: string, ...args: unknown[]) => calls.request({} as never, channel, args),
    write: (name: string, text: string) => writeFileSync(join(folder, name), text),
    read: (name: string) => readFileSync(join(folder, name), 'utf8'),
  }
}

test('a device keeps an id of 8 to 128 characters', async (t) => {
  const { ask, write } = openAccount(t)
  // Seven characters, one too few, so the stored id reads as none.
  write('sync-device-id', '1234567')
  assert.deepEqual(await ask('sync:device-id-get'), { id: null })
  assert.deepEqual(await ask('sync:device-id-set', 'x'.repeat(129)), { ok: false })
  assert.deepEqual(await ask('sync:device-id-set', 'x'.repeat(128)), { ok: true })
  assert.deepEqual(await ask('sync:device-id-get'), { id: 'x'.repeat(128) })
})

test('what was last seen never goes back, nor ahead of the clock', async (t) => {
  const { ask, write } = openAccount(t)
  // The 5 after 10 is accepted but changes nothing, and 5000 is cut to the clock's 1000. An
  // unknown kind and NaN are refused.
  for (const [kind, value, ok] of [
    ['chats', 10, true],
    ['chats', 5, true],
    ['agents', 5_000, true],
    ['widgets', 5, false],
    ['skills', Number.NaN, false],
  ]) {
    assert.deepEqual(await ask('sync:state-set-last-seen', kind, value), { ok }, `${kind} ${value}`)
  }
  assert.deepEqual(await ask('sync:state-get-all-last-seen'), { chats: 10, agents: 1_000 })
  // In turn: a time that is text beside an unknown kind, JSON that breaks off, and a list where a
  // record belongs.
  for (const damaged of ['{"agents":"5","other":5}', '{"agents"', '[]']) {
    write('sync-state.json', damaged)
    assert.deepEqual(await ask('sync:state-get-all-last-seen'), {}, damaged)
  }
})

test('the first upload is remembered as begun, then as done', async (t) => {
  const { ask, write, read } = openAccount(t)
  assert.equal(await ask('sync:migration-state-get'), null)
  await ask('sync:migration-state-set', { migrated: false, version: 1, other: 1 })
  // The unknown field is dropped, and migratedAt, which was not given, does not appear at all.
  assert.equal(read('sync-migration-state.json'), '{\n  "migrated": false,\n  "version": 1\n}')
  await ask('sync:migration-state-set', { migrated: true, migratedAt: 5, version: 1 })
  assert.deepEqual(await ask('sync:migration-state-get'), { migrated: true, migratedAt: 5, version: 1 })
  write('sync-migration-state.json', '[')
  assert.equal(await ask('sync:migration-state-get'), null)
})
