/*
 * Checks splitText against a table of texts and the exact pieces expected, all with one small
 * limit so that short samples already need cutting.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { splitText } from './split-text.ts'

/**
 * With a limit of 24, splitText sets aside 4 characters for a closing fence, even where no code is
 * open. Thus 30 letters without a space come out as 20 and 10.
 */
const cases = [
  { rule: 'a short text stays whole', text: 'One\n\ntwo', pieces: ['One\n\ntwo'] },
  {
    rule: 'a long one is cut between paragraphs',
    text: 'One tulip\n\nTwo tulips and more',
    pieces: ['One tulip', 'Two tulips and more'],
  },
  {
    rule: 'a block of code is not cut where it fits',
    text: 'Run this:\n```\nnpm install\n```',
    pieces: ['Run this:', '```\nnpm install\n```'],
  },
  {
    rule: 'a block that is too long goes on as a block',
    text: '```sh\nfirst line\nsecond line\n```',
    pieces: ['```sh\nfirst line\n```', '```sh\nsecond line\n```'],
  },
  {
    rule: 'a paragraph is cut between words',
    text: 'Ten tulips and more asters',
    pieces: ['Ten tulips and more', 'asters'],
  },
  { rule: 'no piece is empty', text: `One\n\n  ${'a'.repeat(24)}`, pieces: ['One', 'a'.repeat(24)] },
  { rule: 'a word without an end is cut anywhere', text: 'a'.repeat(30), pieces: ['a'.repeat(20), 'a'.repeat(10)] },
]

for (const { rule, text, pieces } of cases) {
  test(rule, () => assert.deepEqual(splitText(text, 24), pieces))
}
