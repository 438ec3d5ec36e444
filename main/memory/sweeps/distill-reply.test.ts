/*
 * Gives the parser three untidy replies that all carry the same note, and expects the same clean
 * title and summary from each; the links that a reply must bring do not come back.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseDistillReply } from './distill-reply.ts'

const replies: [how: string, reply: string][] = [
  [
    'in a fence, behind a word with braces',
    'For {Ada}:\n```json\n{"title":"Move","summary":"To Lyon","wikilinks":[]}\n```',
  ],
  ['with a comma too many', '{"title":" Move ","summary":"To Lyon","wikilinks":["Lyon",],}'],
  ['with line breaks in a text', '{"title":"Move\n","summary":"To Lyon\n","wikilinks":[]}'],
]
test('a note is read from whatever a model writes around and into it', () => {
  for (const [how, reply] of replies)
    assert.deepEqual(parseDistillReply(reply), { title: 'Move', summary: 'To Lyon' }, how)
})
