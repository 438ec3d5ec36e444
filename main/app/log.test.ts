import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { LogWriter } from './log.ts'

let home: string
let writer: LogWriter
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tarvio-log-'))
  writer = new LogWriter(home)
})
afterEach(() => rmSync(home, { recursive: true, maxRetries: 5 })) // an append on its way may still create the file

const loggedMessages = () =>
  readFileSync(writer.path, 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => line.replace(/^\[\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z\] \[main\] /, ''))

const numbers = (count: number) => Array.from({ length: count }, (_, number) => `${number}`)

test('many batches reach the file in order, and the last lines without a further call', async () => {
  const messages = numbers(64 * 50 + 1)
  for (const message of messages) writer.log('main', message)
  const deadline = Date.now() + 10_000
  const isWritten = () => existsSync(writer.path) && loggedMessages().length === messages.length
  while (!isWritten() && Date.now() < deadline) await wait(20)
  assert.deepEqual(loggedMessages(), messages)
})

test('a quit in the middle of writing loses no line, and other users can read none', async () => {
  for (const message of numbers(200)) writer.log('main', message)
  await Promise.resolve() // the first batch is on its way
  writer.flushLogSync()
  assert.deepEqual([...new Set(loggedMessages())], numbers(200))
  assert.equal(statSync(writer.path).mode & 0o077, 0)

  writer.log('main', 'later')
  writer.flushLogSync()
  assert.ok(loggedMessages().includes('later'))
})

test('a key in a line stays out of the file', () => {
  writer.log('main', `Opening https://example.com/login?token=abc with sk-${'a1'.repeat(12)}`)
  writer.flushLogSync()
  assert.deepEqual(loggedMessages(), ['Opening https://example.com/login?token=<redacted> with <redacted>'])
})

test('logging never fails, even where nothing can be written', async () => {
  writer = new LogWriter(join(home, 'missing'))
  for (const message of numbers(65)) writer.log('main', message)
  await wait(20)
  writer.flushLogSync()
  assert.equal(existsSync(writer.path), false)
})
