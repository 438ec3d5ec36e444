import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { checkIntegrity, createTestMemories } from './memory-fixture.ts'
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
  const edge = service.getDb('user', 'user').prepare('SELECT * FROM edges').get()
  assert.partialDeepStrictEqual({ ...edge }, { weight: 1, co_activations: 0, created_by_phase: 'wikilink' })
  checkIntegrity(service)
})

test('a file that is no database is named in one sentence, and left as it is', (t) => {
  const { service } = createTestMemories(t)
  writeFileSync(join(service.baseDir, 'user.db'), 'not a database, but long enough to be taken for one '.repeat(99))
  assert.throws(() => service.list('user', 'user'), /^Error: The memories in .*user\.db cannot be opened: file is not/)
})

test('scopes lead to their own files and nowhere else', (t) => {
  const { service } = createTestMemories(t)
  assert.deepEqual(listScopeDatabases(service.baseDir), [])
  service.list('agent', 'a1')
  service.list('user', 'whoever')
  service.list('global', 'global')
  mkdirSync(join(service.baseDir, 'departments'))
  writeFileSync(join(service.baseDir, 'departments', 'notes.txt'), '')
  assert.deepEqual(listScopeDatabases(service.baseDir), [
    { scope: 'agent', scopeId: 'a1' },
    { scope: 'global', scopeId: 'global' },
    { scope: 'user', scopeId: 'user' },
  ])
  for (const scopeId of ['../user', '', '..', 'a/b', 'a\\b']) {
    assert.throws(() => service.list('agent', scopeId), /cannot name/)
  }
  assert.throws(() => service.list('toString' as 'agent', 'a1'), /no memory scope/)
})

/** `TARVIO_TEST_KILLS=200 node --test main/memory/memory-files.test.ts` looks longer. */
const KILLS = Number(process.env.TARVIO_TEST_KILLS ?? 2)

test('writers that are killed lose nothing that they have written, also when two write at once', async (t) => {
  const { service } = createTestMemories(t)
  const written = new Set<string>()
  for (let kill = 0; kill < KILLS; kill++) {
    const writers = ['ann', 'bob'].map((name) => {
      const program = join(import.meta.dirname, 'endless-writer.ts')
      return spawn(process.execPath, [program, service.baseDir, `${name}${kill}`], {
        stdio: ['ignore', 'pipe', 'inherit'],
      })
    })
    const outputs = writers.map(async ({ stdout }) => Buffer.concat(await stdout.toArray()).toString())
    await Promise.race(writers.map(({ stdout }) => once(stdout, 'readable')))
    await delay(Math.random() * 100)
    for (const writer of writers) writer.kill('SIGKILL')

    // What comes after the last line break was not finished.
    const lines = (await Promise.all(outputs)).flatMap((output) => output.split('\n').slice(0, -1))
    assert.ok(lines.length > 0)
    for (const key of lines) written.add(key)
    checkIntegrity(service)
  }
  const found = service.listByTag('user', 'user', 'kept', { limit: 1_000_000 }).map(({ key }) => key)
  assert.deepEqual(
    [...written].filter((key) => !found.includes(key)),
    [],
  )
})
