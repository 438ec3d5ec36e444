/*
 * Checks that answerText strips a model's thinking from a single answer and never fails for want
 * of content.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { answerText } from './answer-text.ts'

/**
 * A lone closing tag ends the thinking, an unclosed one swallows everything, and tags quoted in a
 * sentence stay.
 */
const answers = [
  [' Nora is done. ', 'Nora is done.'],
  ['<think>Is it {}?</think>\n\n{"important":true}', '{"important":true}'],
  ['Is it?\n</think>\n\nSKIP', 'SKIP'],
  ['<think>Is it important, or', ''],
  ['Models write `<think>` and `</think>` around it.', 'Models write `<think>` and `</think>` around it.'],
  [null, ''],
] as const

test('the answer to a single question is told without what the model thought before', () => {
  for (const [content, said] of answers) {
    assert.equal(answerText({ choices: [{ message: { content } }] } as never), said)
  }
  assert.equal(answerText({ choices: [] } as never), '')
})
