/*
 * Checks how answers of tools become what the cards show: commands, written files, text changes,
 * failures and automation traces. Each parser gets literal answers as a tool would give them, and
 * much of the weight lies on input that must yield null or an empty text instead of a card.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  formatSize,
  parseAutomationTraceResult,
  parseCommandOutcome,
  parseFailure,
  parseWrittenFile,
  textChangeOf,
  withHomeAsTilde,
} from './tool-results.ts'

test('a refused command shows as one that failed', () => {
  const outcome = parseCommandOutcome('{"success":false,"command":"rm -rf /","error":"Too dangerous","blocked":true}')
  // The answer names no exit code, so it reads 0 although the command failed; `success` is what
  // tells the failure.
  assert.deepEqual(outcome, {
    command: 'rm -rf /',
    folder: '',
    output: '',
    error: 'Too dangerous',
    exitCode: 0,
    success: false,
  })
})

test('a coding CLI tells the command before it runs, and then only what it printed', () => {
  const plain = { folder: '', error: '', exitCode: null, success: true }
  assert.deepEqual(parseCommandOutcome('\x1b[1;32mhi\x1b[0m\n', { command: 'echo hi' }), {
    ...plain,
    command: 'echo hi',
    output: 'hi\n',
  })
  // Inside the single quotes of the shell, `'\''` stands for one quotation mark. Both the shell
  // and this escaping have to be gone from the command shown.
  const asked = { command: `/bin/bash -lc 'echo '\\''a b'\\'''` }
  assert.deepEqual(parseCommandOutcome('(Bash completed with no output)', asked), {
    ...plain,
    command: `echo 'a b'`,
    output: '',
  })
})

test('a command that printed nothing has no output', () => {
  assert.equal(parseCommandOutcome('{"success":true,"command":"true","output":"(no output)"}')?.output, '')
})

test('what is no result of the kind gives no card', () => {
  // The texts fail at different steps: some do not begin with a brace, one is broken JSON, and the
  // last is a record whose `success` is false and whose `trace_id` is a number, not text.
  const texts = ['', 'Done.', '[1]', '{"cut off', 'null', '{}', '{"success":false,"path":"/a","trace_id":7}']
  for (const text of texts) {
    assert.equal(parseCommandOutcome(text), null)
    assert.equal(parseWrittenFile(text), null)
    assert.equal(parseAutomationTraceResult(text), null)
  }
  assert.equal(textChangeOf({ file_path: '/a', old_string: '', new_string: 'b' }), null)
  assert.equal(textChangeOf({ file_path: '/a', content: 'b' }), null)
  assert.equal(textChangeOf(undefined), null)
})

test('what was only deleted shows as a change, too', () => {
  const input = { file_path: '/a', old_string: 'b', new_string: '' }
  assert.deepEqual(textChangeOf(input), { path: '/a', removed: 'b', added: '' })
})

test('only a call that failed has a failure to show', () => {
  const texts = [
    '{"success":false,"error":"No such file"}',
    '{"error":"HTTP 404"}',
    '{"success":true,"error":"x"}',
    'error',
  ]
  // An `error` beside `success: true` is ignored, and text that is no record gives no failure.
  assert.deepEqual(texts.map(parseFailure), ['No such file', 'HTTP 404', '', ''])
})

test('a trace without a rate is told from one in which nothing was verified', () => {
  assert.equal(parseAutomationTraceResult('{"trace_id":"cua-1"}')?.verificationRate, null)
  assert.equal(parseAutomationTraceResult('{"trace_id":"cua-1","verification_rate":0}')?.verificationRate, 0)
})

test('sizes and folders read as people write them', () => {
  // The unit is chosen before rounding: one byte less than a megabyte is still counted in KB and
  // rounds up to 1024.0.
  assert.deepEqual([0, 1536, 1024 ** 2 - 1, 3 * 1024 ** 2].map(formatSize), ['0 B', '1.5 KB', '1024.0 KB', '3.0 MB'])
  assert.deepEqual(['/Users/alex/proj', '/home/alex/proj'].map(withHomeAsTilde), ['~/proj', '/home/alex/proj'])
})
