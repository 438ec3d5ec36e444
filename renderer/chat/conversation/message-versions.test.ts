/*
 * Pins down two small calculations: which version of a message is shown out of how many, and how
 * many messages stay hidden at each page.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { versionsOf } from './message-versions.ts'
import { messageWindow } from './message-window.ts'

const stored = { content: '', continuation: [] }
/**
 * The count is one more than the branches unless activeBranch points at one of them: one branch
 * with 1 gives 2, two branches with 0 also give 2.
 */
const messages = [
  { what: 'was never edited', fields: {}, versions: { shown: 0, count: 1 } },
  { what: 'was edited', fields: { branches: [stored], activeBranch: 1 }, versions: { shown: 1, count: 2 } },
  { what: 'went back', fields: { branches: [stored, stored], activeBranch: 0 }, versions: { shown: 0, count: 2 } },
]
for (const { what, fields, versions } of messages) {
  test(`the versions of a message that ${what} are counted`, () => {
    assert.deepEqual(versionsOf({ id: '', role: 'user', content: '', timestamp: 0, ...fields }), versions)
  })
}

test('a conversation shows its newest 100 messages, and 100 more at each request', () => {
  // Page 0 hides 250 - 100 = 150; page 2 would come to -50, which is held at 0.
  const shown = [0, 1, 2].map((pages) => messageWindow(250, pages))
  assert.deepEqual(shown, [
    { hidden: 150, next: 100 },
    { hidden: 50, next: 50 },
    { hidden: 0, next: 0 },
  ])
})
