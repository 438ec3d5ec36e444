/*
 * Runs the parser over one pair of memories in several layouts and expects the same outcome from
 * each: the topics Work and Home, in that order, and a count of two entries.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseMemoryImportText } from './memory-topics.ts'

/** The same two memories, as assistants write them and as they are copied out of a chat. */
const ANSWERS = {
  'with rules between': 'CATEGORY: Work\nCONTENT: Writes code\n---\nCATEGORY: Home\nCONTENT: Has a cat\n---',
  'in a code block': '```\nCATEGORY: Work\nCONTENT: Writes code\n\nCATEGORY: Home\nCONTENT: Has a cat\n```',
  'under headings': '### CATEGORY: Work\n**CONTENT:** Writes code\n\n## CATEGORY: Home\n- **CONTENT:** Has a cat',
  'under headings of their own':
    '## Work\nCATEGORY: Work\nCONTENT: Writes code\n## Life\nCATEGORY: Home\nCONTENT: Has a cat',
  'on one line': 'Category: Work | Content: Writes code\nCATEGORY: Home CONTENT: Has a cat\n\nAnything\nelse?',
  'with lists': 'CATEGORY: Work\nCONTENT:\n- Writes code\n\nCATEGORY: Home\nCONTENT:\nHas a cat',
}
for (const [form, text] of Object.entries(ANSWERS)) {
  test(`memories ${form} are found`, () => {
    const { topics, entries } = parseMemoryImportText(text)
    // The parser rebuilds each body as a list, so `CONTENT: Writes code` comes back as `- Writes
    // code` and reads `Work - Writes code` behind its title.
    const found = topics.map(({ title, body }) => `${title} ${body}`)
    assert.deepEqual([found, entries], [['Work - Writes code', 'Home - Has a cat'], 2])
  })
}
