/*
 * Tries the lock on real folders below the temporary one, setting their times by hand instead of
 * waiting for minutes.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { ComputerUseFileLock } from './computer-use-file-lock.ts'

test('one copy of the app holds the lock, for as long as it needs; that of a crashed one is taken over', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-lock-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const lock = new ComputerUseFileLock({ environment: { TARVIO_USER_DATA_PATH: folder }, log: () => {} })
  const ageMinutes = (minutes: number) => {
    // utimesSync takes seconds, so 4 minutes ago is the current time in seconds minus 240.
    const time = Date.now() / 1_000 - minutes * 60
    utimesSync(lock.lockPath, time, time)
  }
  mkdirSync(lock.lockPath)
  // Less than the five minutes after which a lock is stale, so it is respected; the six below are
  // more.
  ageMinutes(4)
  assert.partialDeepStrictEqual(await lock.acquire(0), { reason: 'lock acquire timed out after 0ms' })
  ageMinutes(6)

  // Just setInterval is faked, before acquire sets its renewal: one tick of 60000 renews the
  // folder, while the clock stays real.
  t.mock.timers.enable({ apis: ['setInterval'] })
  const taken = await lock.acquire(0)
  assert.ok(taken.ok)
  ageMinutes(6)
  t.mock.timers.tick(60_000)
  assert.ok(Date.now() - statSync(lock.lockPath).mtimeMs < 60_000)
  assert.equal((await lock.acquire(0)).ok, false)
  taken.release()
  assert.equal(existsSync(lock.lockPath), false)
})

test('who slept for long leaves the lock to the copy that took it over', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-lock-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const lock = new ComputerUseFileLock({ environment: { TARVIO_USER_DATA_PATH: folder }, log: () => {} })
  const sleeper = await lock.acquire(0)
  assert.ok(sleeper.ok)
  // Puts a new folder at the same path, as another copy would. release compares identities and
  // must leave it.
  rmSync(lock.lockPath, { recursive: true })
  mkdirSync(lock.lockPath)
  sleeper.release()
  assert.ok(existsSync(lock.lockPath))
})
