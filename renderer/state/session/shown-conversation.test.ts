/*
 * Runs `shownConversation` over small stored conversations, one test for each rule, and compares
 * the ids that come out and their order. The rows stand in the order of writing, so a changed
 * message often comes after the answers it once had.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TabMessage } from '../session-tab.ts'
import { shownConversation } from './shown-conversation.ts'

/**
 * The role follows from the id: one that contains 'question' is the user's, any other the
 * assistant's unless `fields` says otherwise.
 */
const said = (id: string, fields: Partial<TabMessage> = {}): TabMessage => {
  return { id, role: id.includes('question') ? 'user' : 'assistant', content: id, timestamp: 1, ...fields }
}
/** `versions` are what followed each of them. */
const edited = (id: string, activeBranch: number, ...versions: TabMessage[][]) =>
  said(id, { activeBranch, branches: versions.map((continuation) => ({ content: '', continuation })) })

const [question, next] = [said('question'), said('next question')]
const [one, two, three, four] = [said('one'), said('two'), said('three'), said('four')]
const note = said('withdrawn note', { role: 'system' })

/**
 * In the first case `activeBranch` is 2 while there are only versions 0 and 1, so the shown
 * wording has no stored continuation. 'one' and 'two' belong to the earlier wordings and are
 * hidden, and 'three' follows as a plain row. The id also loses its outer 'chat:' and ':user:3'.
 */
const conversations = [
  {
    rule: 'an edit takes the place of all that followed the earlier wordings, also after the app was started anew',
    rows: [one, two, edited('chat:chat:question:user:2:user:3', 2, [one], [two]), three],
    shown: ['chat:question:user:2', 'three'],
  },
  {
    rule: 'an earlier version has its own answer and what was said since',
    rows: [one, edited('chat:question:user:2', 0, [one, note], [two]), two, next, three],
    shown: ['question', 'one', 'next question', 'three'],
  },
  {
    rule: 'what was edited within a version counts as it was edited last',
    rows: [
      ...[one, two, edited('chat:question:user:2', 0, [one, next, two], [three]), three],
      ...[edited('chat:next question:user:3', 1, [two]), four],
    ],
    shown: ['question', 'one', 'next question', 'four'],
  },
  {
    rule: 'a hidden message takes all of its versions with it',
    rows: [
      ...[one, two, edited('chat:next question:user:2', 1, [two]), three],
      ...[edited('chat:question:user:3', 1, [one, edited('next question', 1, [two]), three]), four],
    ],
    shown: ['question', 'four'],
  },
  {
    rule: 'messages that merely have the same id stay',
    rows: [question, one, said('chat:question:user:2'), edited('next question', 1, [two]), three],
    shown: ['question', 'one', 'chat:question:user:2', 'next question', 'three'],
  },
]
// Only ids are compared, so a case says nothing about contents.
for (const { rule, rows, shown } of conversations) {
  test(rule, () => {
    assert.deepEqual(
      shownConversation('chat', rows).map(({ id }) => id),
      shown,
    )
  })
}
