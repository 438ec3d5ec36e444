/*
 * Runs both writers against a real folder on disk and checks modes, links, long names, failure and
 * the removal of old temporary files. Every test gets a folder of its own, because the writer
 * tidies a folder only at its first write there in the life of the process.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import {
  chmodSync,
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
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { writeFileAtomically, writeLargeFileAtomically } from './write-file-atomically.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-files-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const modeOf = (path: string) => statSync(path).mode & 0o777

test('a secret file is private from the start and stays so when it is written again', () => {
  const path = join(folder, 'new', 'token.json')
  writeFileAtomically(path, 'one', 0o600)
  assert.equal(modeOf(path), 0o600)
  writeFileAtomically(path, 'two')
  assert.equal(modeOf(path), 0o600)
  assert.equal(readFileSync(path, 'utf8'), 'two')
})

test('a file that others may write too stays theirs', async () => {
  const path = join(folder, 'build.sh')
  writeFileSync(path, 'one')
  // Unlike a mode given at creation, this one is not cut by the umask: under 022, 0o776 would
  // become 0o754.
  chmodSync(path, 0o776)
  writeFileAtomically(path, 'two')
  assert.equal(modeOf(path), 0o776)
  await writeLargeFileAtomically(path, 'three')
  assert.equal(modeOf(path), 0o776)
})

test('a linked file is written where it lies', () => {
  writeFileSync(join(folder, 'real.json'), 'old')
  symlinkSync('real.json', join(folder, 'link.json'))
  writeFileAtomically(join(folder, 'link.json'), 'new')
  assert.equal(readFileSync(join(folder, 'real.json'), 'utf8'), 'new')
})

test('a file may have the longest name that the system allows', () => {
  // Each letter takes three bytes in UTF-8, so 85 make 255. The temporary name keeps 60 of them,
  // 180 bytes, and has room for its ending.
  const name = 'あ'.repeat(85)
  writeFileAtomically(join(folder, name), 'text')
  assert.deepEqual(readdirSync(folder), [name])
})

test('a failed write throws and leaves nothing behind', () => {
  // A folder in the target's place lets the temporary file be written and only the renaming fail.
  mkdirSync(join(folder, 'taken'))
  assert.throws(() => writeFileAtomically(join(folder, 'taken'), 'text'))
  assert.deepEqual(readdirSync(folder), ['taken'])
})

test('what a killed process left is removed by the next write in the folder, what another one is writing stays', () => {
  const leftBy = (pid: number) => `notes.md.${pid}-${randomUUID()}.tmp`
  const beingWritten = leftBy(process.ppid)
  // `spawnSync` returns after the process has ended, whereas the parent process of the test is
  // still running.
  const ended = spawnSync(process.execPath, ['--version']).pid
  for (const name of [leftBy(ended), leftBy(process.pid), beingWritten, 'mine.tmp'])
    writeFileSync(join(folder, name), '')
  writeFileAtomically(join(folder, 'other.md'), 'text')
  assert.deepEqual(readdirSync(folder).sort(), ['mine.tmp', beingWritten, 'other.md'].sort())
})
