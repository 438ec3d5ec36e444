/*
 * Lays out data as it was before there were accounts, signs users in through AccountProfiles and
 * checks what activateProfile moved. The cases cover which account receives the data, databases
 * with a pending write-ahead log, a damaged marker and a target on another volume. The databases
 * are real SQLite files, so counting their rows shows whether the log came along.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, test } from 'node:test'
import { AccountProfiles } from './account-profiles.ts'

let folder: string
let device: string
let accounts: AccountProfiles
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-migration-'))
  device = join(folder, 'device')
  accounts = new AccountProfiles({
    shellUserDataFolder: () => device,
    homeFolder: folder,
    environment: {},
    log: () => {},
  })
})
afterEach(() => rmSync(folder, { recursive: true }))

const write = (path: string, text: string) => {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}

/** Leaves all messages in the write-ahead log, as an app that was killed does. */
function writeKilledDatabase(path: string, messages: number) {
  const source = join(folder, 'writing.db')
  const database = new DatabaseSync(source)
  database.exec('PRAGMA journal_mode = WAL; CREATE TABLE messages (id INTEGER PRIMARY KEY)')
  // Each insert commits by itself and adds about one page to the log, so 500 stay below the 1000
  // pages at which SQLite by default writes the log back into the database.
  for (let id = 1; id <= messages; id++) database.exec(`INSERT INTO messages VALUES (${id})`)
  mkdirSync(dirname(path), { recursive: true })
  // Copied while the connection is open, because closing the last one writes the log back and
  // deletes it.
  for (const ending of ['', '-wal', '-shm']) cpSync(source + ending, path + ending)
  database.close()
  rmSync(source)
}

function countMessages(path: string) {
  // Opening the database replays a log that lies beside it, so the messages count only if both
  // files arrived.
  const database = new DatabaseSync(path)
  const row = database.prepare('SELECT count(*) AS messages FROM messages').get()
  database.close()
  return row?.messages
}

test('data from before there were accounts goes to the first one that signs in, and to no other', () => {
  write(join(folder, '.tarvio', 'agents', 'a1', 'config.json'), '{}')
  write(join(device, 'tarvio', 'usage.json'), '{}')
  write(join(device, 'tarvio', 'pricing-config.json'), '{}')
  writeKilledDatabase(join(device, 'tarvio-chats.db'), 500)

  accounts.activateProfile('user_A')
  assert.ok(existsSync(accounts.getAccountTarvioPath('agents', 'a1', 'config.json')))
  assert.ok(existsSync(accounts.getAccountUserDataPath('tarvio', 'usage.json')))
  assert.equal(countMessages(accounts.getAccountUserDataPath('tarvio-chats.db')), 500)
  assert.ok(existsSync(join(device, 'tarvio', 'pricing-config.json')), 'prices are the same for every account')

  // Arrives after the marker has named user_A: user_B must not get it, and user_A gets it at the
  // next sign-in.
  write(join(folder, '.tarvio', 'memory', 'late.md'), '')
  accounts.activateProfile('user_B')
  assert.deepEqual(readdirSync(accounts.getAccountTarvioRoot()), [])
  assert.deepEqual(readdirSync(accounts.getAccountUserDataRoot()), [])

  accounts.activateProfile('user_A')
  assert.ok(existsSync(accounts.getAccountTarvioPath('memory', 'late.md')))
  const marker = join(folder, '.tarvio', 'profile-migration-v1.json')
  // Both sign-ins of user_A add their results, that of user_B none. One run gives 25 for the home
  // entries and 35 for the user data: 20 plain entries and 5 databases with 3 files each. Moving
  // the prices back is not recorded.
  assert.equal(JSON.parse(readFileSync(marker, 'utf8')).moves.length, 2 * (25 + 35))
  assert.equal(statSync(marker).mode & 0o777, 0o600)
})

test('a database that the account already has is neither replaced nor given the old log', () => {
  const legacy = join(device, 'tarvio-chats.db')
  const own = join(device, 'profiles', 'user_A', 'tarvio-chats.db')
  writeKilledDatabase(legacy, 500)
  writeKilledDatabase(own, 40)
  assert.equal(countMessages(own), 40) // closing it leaves no log of its own

  // Now the main file exists on both sides, but a log only in the device's folder. Moved file by
  // file, that log would land beside the account's own database.
  accounts.activateProfile('user_A')
  assert.equal(countMessages(own), 40)
  assert.equal(countMessages(legacy), 500)
})

test('an unreadable marker stops every migration, because it may name another account', () => {
  // JSON that breaks off does not count as a missing marker. readMigrationMarker then answers with
  // a placeholder id, which differs from user_A, and the migration returns before any move.
  write(join(folder, '.tarvio', 'profile-migration-v1.json'), '{"version": 1, "clerkUs')
  write(join(folder, '.tarvio', 'agents', 'board.json'), '{}')
  accounts.activateProfile('user_A')
  assert.ok(existsSync(join(folder, '.tarvio', 'agents', 'board.json')))
})

const otherVolume = '/dev/shm'
/**
 * A rename between two devices fails, which is what sends renameOrCopy into its copying branch.
 */
const hasOtherVolume = existsSync(otherVolume) && statSync(otherVolume).dev !== statSync(tmpdir()).dev

test('accounts on another volume receive whole copies or nothing', { skip: !hasOtherVolume }, (t) => {
  const volume = mkdtempSync(join(otherVolume, 'tarvio-migration-'))
  t.after(() => rmSync(volume, { recursive: true }))
  mkdirSync(device)
  // Only the profiles lie on the other volume; the old data stays on the first one.
  symlinkSync(volume, join(device, 'profiles'))
  write(join(device, 'orbs', 'a', 'panel.html'), 'panel')
  // A relative link must be copied verbatim: resolved to a full path, it would point into the
  // source folder, which is removed afterwards.
  symlinkSync('a', join(device, 'orbs', 'latest'))
  writeKilledDatabase(join(device, 'tarvio-events.db'), 3)
  writeKilledDatabase(join(device, 'tarvio-chats.db'), 3)
  rmSync(join(device, 'tarvio-chats.db'))
  // The side files go first, so they have already crossed when the main file fails, and must be
  // moved back.
  execFileSync('mkfifo', [join(device, 'tarvio-chats.db')]) // cannot be copied

  accounts.activateProfile('user_A')
  assert.equal(readFileSync(accounts.getAccountUserDataPath('orbs', 'latest', 'panel.html'), 'utf8'), 'panel')
  assert.equal(countMessages(accounts.getAccountUserDataPath('tarvio-events.db')), 3)
  // The search by part of the name would also find a leftover ".copying" file.
  assert.deepEqual(
    readdirSync(volume, { recursive: true }).filter((name) => `${name}`.includes('chats')),
    [],
  )
  assert.ok(existsSync(join(device, 'tarvio-chats.db-wal')))
  assert.ok(!existsSync(join(device, 'orbs')))
})
