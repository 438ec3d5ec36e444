/*
 * Tests a file that holds one JSON record: partial updates, damaged content and a path that is no
 * regular file. Each test gets a new folder, and reads the disk itself to see what the class has
 * left there.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { JsonRecordFile } from './json-record-file.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-record-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('each writer changes its own members only, in a file that nobody else can read', () => {
  const path = join(folder, 'preferences.json')
  writeFileSync(path, '\ufeff{"channels":1,"selectedModel":"old"}') // as Notepad writes it
  // Any line logged fails the test: a byte order mark is no damage.
  const file = new JsonRecordFile({ locate: () => path, log: assert.fail })
  file.update({ selectedModel: 'new' })
  assert.deepEqual(file.read(), { channels: 1, selectedModel: 'new' })
  assert.equal(statSync(path).mode & 0o777, 0o600)
})

test('a damaged file reads as empty, and is kept beside the new one', () => {
  const path = join(folder, 'preferences.json')
  const log: string[] = []
  // Cut off, not valid JSON, and valid JSON that is no record.
  for (const damaged of ['{"providers":[{"apiKey":', '{"apiKey": secret}', '[]']) {
    writeFileSync(path, damaged)
    const file = new JsonRecordFile({ locate: () => path, log: (line) => log.push(line) })
    assert.deepEqual(file.read(), {})
    file.update({ selectedModel: 'new' })
    assert.deepEqual(file.read(), { selectedModel: 'new' })
    const copy = readdirSync(folder).find((name) => name.startsWith('preferences.json.damaged-'))!
    assert.equal(readFileSync(join(folder, copy), 'utf8'), damaged)
    // Otherwise the next round might find this copy instead of its own.
    rmSync(join(folder, copy))
  }
  // A parser's message may quote the text it failed on, and keys must not reach the log that way.
  assert.doesNotMatch(log.join(), /secret/)
})

test('a named pipe in place of a file holds up nobody', () => {
  const path = join(folder, 'preferences.json')
  // Opening a pipe to read blocks until somebody writes to it.
  execFileSync('mkfifo', [path])
  assert.equal(new JsonRecordFile({ locate: () => path, log() {} }).isReadable(), false)
})
