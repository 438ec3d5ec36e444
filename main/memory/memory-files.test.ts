/*
 * Checks that memory files survive what can happen to them on disk: an older schema, damage, a
 * path that cannot be opened, and writers killed in the middle of their work. The tests prepare or
 * spoil files directly, beside the service, and then go through its ordinary calls to see what it
 * answers. After an upgrade, a repair or a kill, a separate integrity check also compares the
 * full-text index with the stored rows, since a search alone could miss a mismatch.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { gunzipSync } from 'node:zlib'
import { damageDatabase } from '../database-fixture.ts'
import { checkIntegrity, createTestMemories } from './memory-fixture.ts'
import { MemoryService } from './memory-service.ts'
import { packMemoryGraph } from './pack-memory-graph.ts'
import { listScopeDatabases } from './scopes.ts'

test('a file of an earlier version is brought up to date and answers its memories', (t) => {
  const { service } = createTestMemories(t)
  const old = new DatabaseSync(join(service.baseDir, 'user.db'))
  old.exec(`
    CREATE TABLE memories (id TEXT PRIMARY KEY, key TEXT NOT NULL, value TEXT NOT NULL, scope TEXT NOT NULL,
      scope_id TEXT NOT NULL, created_by TEXT NOT NULL, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL,
      tags TEXT, expires_at INTEGER, UNIQUE(key, scope, scope_id));
    CREATE VIRTUAL TABLE memories_fts USING fts5(key, value, tags, content='memories', content_rowid='rowid');
    CREATE TRIGGER memories_ai AFTER INSERT ON memories BEGIN
      INSERT INTO memories_fts(rowid, key, value, tags) VALUES (new.rowid, new.key, new.value, new.tags); END;
    CREATE TABLE edges (source_id TEXT NOT NULL, target_title TEXT NOT NULL, target_id TEXT,
      created_at INTEGER NOT NULL, PRIMARY KEY (source_id, target_title));
    INSERT INTO edges VALUES ('pet', 'Home', NULL, 1);`)
  // Both runs use the same key and scope, so the UNIQUE constraint makes the second replace the
  // first: the table ends with one row, while the index has taken in two.
  const insert = old.prepare(
    `INSERT OR REPLACE INTO memories VALUES (?, 'pet', ?, 'user', 'user', 'old', 1, 1, 'a,b', NULL)`,
  )
  insert.run('1', 'a dog')
  insert.run('2', 'a cat') // without recursive triggers, the dog stays in the index
  old.close()

  const inUser = { scope: 'user', scopeId: 'user' } as const
  assert.equal(service.search('cat', inUser)[0]?.entry.value, 'a cat')
  assert.deepEqual(service.search('dog', inUser), [])
  assert.partialDeepStrictEqual(service.get('user', 'user', 'pet'), { tags: ['a', 'b'], recallCount: 0 })
  // The old table had none of these three columns; the values are what a row from before them has
  // to be given.
  const edge = service.getDb('user', 'user').prepare('SELECT * FROM edges').get()
  assert.partialDeepStrictEqual({ ...edge }, { weight: 1, co_activations: 0, created_by_phase: 'wikilink' })
  checkIntegrity(service)
})

// None of these parts holds the memories themselves, which is why all 300 can be demanded back.
for (const part of ['idx_memories_created', 'memories_fts_data', 'edges']) {
  test(`with ${part} damaged, all memories are still there, for the search and the graph too`, async (t) => {
    const { service, folder } = createTestMemories(t)
    for (let number = 0; number < 300; number++) {
      service.set('user', 'user', `note ${number}`, `number ${number}`, { createdBy: 'test' })
    }
    // Closed before the file is damaged, and opened by a new service below, so that no open
    // connection answers from what it read earlier.
    service.closeAll()
    damageDatabase(join(folder, 'memory/user.db'), part)

    const opened = new MemoryService({ baseDir: service.baseDir, now: service.now, log() {} })
    t.after(() => opened.closeAll())
    // The graph is asked for first and so has to cope with the damage itself. It arrives as
    // gzipped JSON in base64, which is undone here from the outside in.
    const { files } = JSON.parse(gunzipSync(Buffer.from(await packMemoryGraph(opened), 'base64')).toString())
    assert.equal(files.length, 1)
    assert.equal(opened.search('number', { scope: 'user', scopeId: 'user', limit: 999 }).length, 300)
    // The key exists already, so this write replaces a memory and the count below must stay at
    // 300.
    opened.set('user', 'user', 'note 5', 'another', { createdBy: 'test' })
    assert.equal(opened.list('user', 'user', { limit: 999 }).length, 300)
    checkIntegrity(opened)
  })
}

test('nothing but the scope goes to the thread that makes the graph: some values can go to none', async (t) => {
  const { service } = createTestMemories(t)
  // `more` is an array nested 20,000 deep, too deep to be copied to another thread, so the call
  // succeeds only if `scope` alone is passed on.
  const asked = { scope: 'user' as const, more: JSON.parse('['.repeat(20_000) + ']'.repeat(20_000)) }
  assert.ok(await packMemoryGraph(service, asked))
})

test('a file that cannot be opened is named in one sentence', (t) => {
  const { service } = createTestMemories(t)
  // A folder in the place of the file makes SQLite fail to open it, whatever rights the test runs
  // with.
  mkdirSync(join(service.baseDir, 'user.db'))
  assert.throws(() => service.list('user', 'user'), /^Error: The memories in .*user\.db cannot be opened: unable to/)
})

test('scopes lead to their own files and nowhere else', (t) => {
  const { service } = createTestMemories(t)
  assert.deepEqual(listScopeDatabases(service.baseDir), [])
  service.list('agent', 'a1')
  // The id given here is not kept: the user scope is listed below under the id `user`.
  service.list('user', 'whoever')
  service.list('global', 'global')
  mkdirSync(join(service.baseDir, 'departments'))
  // A file that is no database must not be listed as a department.
  writeFileSync(join(service.baseDir, 'departments', 'notes.txt'), '')
  assert.deepEqual(listScopeDatabases(service.baseDir), [
    { scope: 'agent', scopeId: 'a1' },
    { scope: 'global', scopeId: 'global' },
    { scope: 'user', scopeId: 'user' },
  ])
  // As part of a path, these would climb out of the scope's folder, name the folder itself or
  // reach into another one.
  for (const scopeId of ['../user', '', '..', 'a/b', 'a\\b']) {
    assert.throws(() => service.list('agent', scopeId), /cannot name/)
  }
  // Every plain object inherits `toString`, so a lookup that ignores where a property comes from
  // would take it for a scope.
  assert.throws(() => service.list('toString' as 'agent', 'a1'), /no memory scope/)
})

/** `TARVIO_TEST_KILLS=200 node --test main/memory/memory-files.test.ts` looks longer. */
const KILLS = Number(process.env.TARVIO_TEST_KILLS ?? 2)

test('writers that are killed lose nothing that they have written, also when two write at once', async (t) => {
  const { service } = createTestMemories(t)
  const written = new Set<string>()
  for (let kill = 0; kill < KILLS; kill++) {
    // The round is part of the name, as in `ann0` and `ann1`, so no round reuses the keys of an
    // earlier one.
    const writers = ['ann', 'bob'].map((name) => {
      const program = join(import.meta.dirname, 'endless-writer.ts')
      return spawn(process.execPath, [program, service.baseDir, `${name}${kill}`], {
        stdio: ['ignore', 'pipe', 'inherit'],
      })
    })
    // Reading starts before the kill, so a full pipe cannot hold the writers up and what they
    // printed is still collected after their end.
    const outputs = writers.map(async ({ stdout }) => Buffer.concat(await stdout.toArray()).toString())
    // At least one writer must have printed something, or the round could end without a single key
    // to check.
    await Promise.race(writers.map(({ stdout }) => once(stdout, 'readable')))
    await delay(Math.random() * 100)
    for (const writer of writers) writer.kill('SIGKILL')

    // What comes after the last line break was not finished.
    const lines = (await Promise.all(outputs)).flatMap((output) => output.split('\n').slice(0, -1))
    assert.ok(lines.length > 0)
    // A writer prints a key only after storing it, so each complete line stands for a memory that
    // must be found at the end.
    for (const key of lines) written.add(key)
    checkIntegrity(service)
  }
  // The limit is far above what the rounds write, so a missing key means a lost memory and not a
  // shortened list.
  const found = service.listByTag('user', 'user', 'kept', { limit: 1_000_000 }).map(({ key }) => key)
  assert.deepEqual(
    [...written].filter((key) => !found.includes(key)),
    [],
  )
})
