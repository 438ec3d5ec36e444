/*
 * Runs withLockFile on real files in one temporary folder, removed after the last test. Each test
 * has its own lock path, so neither waits for the other's lock.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { withLockFile } from './lock-file.ts'

const folder = mkdtempSync(join(tmpdir(), 'lock-file-'))
after(() => rmSync(folder, { recursive: true }))

test('work under one lock is done one after another, also after one that failed', async () => {
  const path = join(folder, 'tokens.lock')
  const steps: string[] = []
  const work = (name: string) => async () => {
    steps.push(`${name} begins`)
    // Gives the second call a turn while the first still holds the lock; without it the steps
    // could not interleave anyway.
    await nextTurn()
    steps.push(`${name} ends`)
    if (name === 'first') throw new Error('failed')
  }
  await Promise.allSettled([withLockFile(path, work('first')), withLockFile(path, work('second'))])
  assert.deepEqual(steps, ['first begins', 'first ends', 'second begins', 'second ends'])
  assert.equal(existsSync(path), false)
})

test('the lock of a process that died half a minute ago does not count', async () => {
  const path = join(folder, 'left.lock')
  // One millisecond past the 30,000 limit, so the lock is taken over at the first try.
  writeFileSync(path, JSON.stringify({ holder: 'gone', takenAt: Date.now() - 30_001 }))
  assert.equal(await withLockFile(path, async () => 'done'), 'done')
})
