/*
 * Gives whole posts to parseStanceLine and compares all that it returns. Where the position is
 * null, the body must equal the post to the last blank.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseStanceLine } from './stance-line.ts'

/**
 * A bare "stand" counts as stand_aside, because the first five letters choose the position. Words
 * after the stance need a dash or colon before them, or the line is a sentence. The huge last row
 * would take very long if blanks were searched again from every position.
 */
const posts: [post: string, body: string, position: string | null, blockingIssue?: string][] = [
  ['Too dear.\n\nStance: block — no budget', 'Too dear.', 'block', 'no budget'],
  ['Too dear.\n> **Position: BLOCK: no budget**\n', 'Too dear.', 'block', 'no budget'],
  ['Fine.\nstance:stand-aside', 'Fine.', 'stand_aside'],
  ['Fine.\n- Stance: Stand Aside', 'Fine.', 'stand_aside'],
  ['Fine.\nStance: stand', 'Fine.', 'stand_aside'],
  ['Fine.\r\nStance: support — with all my heart', 'Fine.', 'support'],
  ['Stance: open', '', 'open'],
  ['Stance: block', '', 'block'],
  ['Stance: block\nAnd more.', 'Stance: block\nAnd more.', null],
  ['**Stance:** block', '**Stance:** block', null],
  ['Stance: blocking nobody', 'Stance: blocking nobody', null],
  ['Stance: support this ', 'Stance: support this ', null],
  ['', '', null],
  [`${'\n'.repeat(100_000)}>${' '.repeat(100_000)}x`, `${'\n'.repeat(100_000)}>${' '.repeat(100_000)}x`, null],
]

test('a stance ends a post, and is no part of its text', () => {
  for (const [post, body, position, blockingIssue = null] of posts) {
    assert.deepEqual(parseStanceLine(post), { body, position, blockingIssue }, post.slice(0, 80))
  }
})
