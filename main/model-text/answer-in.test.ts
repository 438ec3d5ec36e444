/*
 * Compares what `answerIn` leaves of raw replies with the expected answers.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { answerIn } from './answer-in.ts'

/**
 * A thought that is never closed leaves an empty answer, while tags in backticks or a later code
 * fence stay.
 */
const answers = [
  [' Nora is done. ', 'Nora is done.'],
  ['<think>Is it {}?</think>\n\n{"important":true}', '{"important":true}'],
  ['Is it?\n</think>\n\nSKIP', 'SKIP'],
  ['<think>Is it important, or', ''],
  ['`</think>` ends a thought', '`</think>` ends a thought'],
  ['For example:\n```\n<think>Hm</think>\n```', 'For example:\n```\n<think>Hm</think>\n```'],
] as const

test('what a model thought before it answers is left out, and nothing of its answer', () => {
  for (const [text, answer] of answers) assert.equal(answerIn(text), answer)
})
