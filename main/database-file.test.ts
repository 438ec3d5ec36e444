/*
 * Checks that stores sharing one SQLite file survive damage, a cut, a connection that cannot write
 * and a backup put in place. Before each test, two stores open the same path in a new folder, one
 * with 500 posts by one author, the other with a single file row. No test reopens a store by hand:
 * the next call after a close or a replacement does that.
 */
import assert from 'node:assert/strict'
import { copyFileSync, mkdtempSync, readdirSync, renameSync, rmSync, statSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { DatabaseFile } from './database-file.ts'
import { damageDatabase } from './database-fixture.ts'

let folder: string
let path: string
let posts: DatabaseFile
/** Another store of the same file, which knows nothing of the posts. */
let files: DatabaseFile
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-database-'))
  path = join(folder, 'channels.db')
  // The tables are created at each opening, also in a rescued file, hence IF NOT EXISTS
  // throughout.
  const openStore = (tables: string) =>
    new DatabaseFile({ locate: () => path, createTables: (db) => db.exec(tables), log: () => {} })
  posts = openStore(`
    CREATE TABLE IF NOT EXISTS authors (id TEXT PRIMARY KEY);
    CREATE TABLE IF NOT EXISTS posts (number INTEGER PRIMARY KEY, author TEXT REFERENCES authors(id), text TEXT);
    CREATE INDEX IF NOT EXISTS posts_by_text ON posts (text);`)
  files = openStore('CREATE TABLE IF NOT EXISTS files (name TEXT PRIMARY KEY, content BLOB)')
  // One transaction for all 500 rows. The nested posts.use inside post gets the same connection,
  // since a file is not taken for replaced during a transaction.
  posts.change((db) => {
    db.exec("INSERT INTO authors VALUES ('ada')")
    for (let number = 1; number <= 500; number++) post(number)
  })
  files.use((db) => db.exec("INSERT INTO files VALUES ('a', x'00ff')"))
})
afterEach(() => {
  posts.close()
  files.close()
  rmSync(folder, { recursive: true })
})

function post(number: number) {
  posts.use((db) => db.prepare("INSERT INTO posts VALUES (?, 'ada', ?)").run(number, `post ${number}`))
}
/**
 * The condition invites SQLite to use the index, and author is not in that index, so the rows are
 * needed as well.
 */
const countPosts = () =>
  posts.use((db) => db.prepare("SELECT count(author) AS count FROM posts WHERE text >= 'post'").get()!['count'])
const listFiles = () => files.use((db) => db.prepare('SELECT hex(content) AS content FROM files').all())

/**
 * Rows are copied without the index, which is then built anew, so its loss costs nothing. Lost
 * authors do not cost posts either, as foreign keys are off during the copy.
 */
const damages = [
  { part: 'posts_by_text', posts: 500 },
  { part: 'authors', posts: 500 },
  { part: 'posts', posts: 0 },
]
for (const damage of damages) {
  test(`with ${damage.part} damaged, a store goes on with all that can be read`, () => {
    posts.close()
    files.close()
    damageDatabase(path, damage.part)
    assert.equal(countPosts(), damage.posts)
    // Damage to authors comes to light here, as the count does not read that table. 'ada' must
    // stand there again before post 501 may refer to her.
    posts.use((db) => db.exec("INSERT OR IGNORE INTO authors VALUES ('ada')"))
    post(501)
    assert.equal(countPosts(), damage.posts + 1)
    // The rescue by one store also copies tables that only the other one knows.
    assert.deepEqual(listFiles().length, 1)
    assert.ok(readdirSync(folder).some((name) => name.startsWith('channels.db.damaged-')))
  })
}

test('of a file that was cut off, a store keeps what stands before the cut', () => {
  posts.close()
  files.close()
  truncateSync(path, statSync(path).size / 2)
  assert.ok(Number(countPosts()) > 100)
})

test('a file that can only be read is copied, and written from then on', () => {
  // Writes now fail as read-only, which counts as damage: the rows move to a new file and the
  // insert runs again there.
  posts.use((db) => db.exec('PRAGMA query_only = ON')) // file modes do not bind an administrator, who may run this
  post(501)
  assert.equal(countPosts(), 501)
  assert.equal(listFiles().length, 1)
})

test('when a backup is put in its place, every store goes on in that', () => {
  // Moves the log into the main file; otherwise the copy of that file alone could lack rows.
  posts.use((db) => db.exec('PRAGMA wal_checkpoint(TRUNCATE)'))
  copyFileSync(path, `${path}.backup`)
  post(501)
  // The rename gives the path another inode, by which each store notices the change at its next
  // call.
  renameSync(`${path}.backup`, path)
  assert.equal(countPosts(), 500)
  files.use((db) => db.exec("INSERT INTO files VALUES ('b', x'01')"))
  post(502)
  // Opening anew proves that the writes reached the new file: 500 posts and number 502 make 501,
  // and post 501 stayed in the old one.
  posts.close()
  files.close()
  assert.equal(countPosts(), 501)
  assert.equal(listFiles().length, 2)
})
