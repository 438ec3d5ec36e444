/*
 * Runs `WorkLock` on a real file in a temporary folder: first a lock that is held, then files left
 * behind with various contents, then a release.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { WorkLock } from './work-lock.ts'

test('work is done by one at a time, and its file remembers when it last succeeded', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-lock-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const path = join(folder, '.lock')
  const lock = new WorkLock(path)
  assert.equal(lock.readLastDoneAt(), 0)
  assert.equal(lock.tryAcquire(), true)
  assert.equal(new WorkLock(path).tryAcquire(), false)
  lock.rollBack()
  // There was no earlier success to restore, so the file itself goes.
  assert.equal(existsSync(path), false)

  // `spawnSync` returns once the child has exited, so this number belonged to a process that has
  // ended.
  const ended = spawnSync(process.execPath, ['--version']).pid
  for (const left of [String(ended), '0', '-1', 'nonsense', '99999999999999999999', '']) {
    writeFileSync(path, left)
    // `utimesSync` takes seconds and the lock answers in milliseconds, hence 1_000_000 below.
    utimesSync(path, 1_000, 1_000)
    assert.equal(lock.tryAcquire(), true, `taken over from "${left}"`)
    lock.rollBack()
    assert.deepEqual([readFileSync(path, 'utf8'), lock.readLastDoneAt()], ['', 1_000_000])
  }
  lock.tryAcquire()
  lock.release()
  assert.ok(lock.readLastDoneAt() > 1_000_000)
})
