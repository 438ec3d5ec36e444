/*
 * Covers the path of a mention on plain strings: finding what is being typed at the caret, putting
 * a chosen name in its place, keeping ranges through an edit and writing the line for the model.
 * Each row of the two tables becomes a test of its own, and the tests share no state.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  findActiveTrigger,
  insertMention,
  type MentionRange,
  reconcileMentions,
  sanitizeName,
  serializeForSend,
} from './mentions.ts'

/** The mentions of `name` in a text, each an agent called like it. */
function mention(text: string, name: string): MentionRange[] {
  const start = text.indexOf(`@${name}`)
  return [{ uid: name, kind: 'agent', entityId: `id-${name}`, name, start, end: start + 1 + name.length }]
}

const triggers: [typed: string, query: string | null][] = [
  ['@', ''],
  ['hi #op', 'op'],
  ['(@ada', 'ada'],
  ['ada@example', null],
  ['@ada now', null],
]

for (const [typed, query] of triggers) {
  test(`"${typed}" ${query === null ? 'opens nothing' : `looks for "${query}"`}`, () => {
    // The caret stands at the end of the text. An empty query still counts as a trigger, as `??`
    // replaces only a missing one.
    assert.equal(findActiveTrigger(typed, typed.length, [])?.query ?? null, query)
  })
}

test('a chosen name takes the place of what was typed, and of a shorter mention that was typed on', () => {
  const text = 'hi @sal and @Ada'
  const trigger = findActiveTrigger(text, 7, mention(text, 'Ada'))!
  const chosen = insertMention(text, mention(text, 'Ada'), trigger, { kind: 'agent', id: 'a1', name: 'Sales Lead' })
  assert.partialDeepStrictEqual(chosen, {
    text: 'hi @Sales-Lead  and @Ada',
    caret: 15,
    mentions: [
      { entityId: 'a1', start: 3, end: 14 },
      { entityId: 'id-Ada', start: 20, end: 24 },
    ],
  })

  // The caret at 5 is past the old range, 0 to 4, so a trigger opens; that range overlaps it and
  // is dropped.
  const longer = findActiveTrigger('@Adam', 5, mention('@Adam', 'Ada'))!
  const replaced = insertMention('@Adam', mention('@Adam', 'Ada'), longer, { kind: 'agent', id: 'a2', name: 'Adam' })
  assert.deepEqual(
    replaced.mentions.map(({ entityId }) => entityId),
    ['a2'],
  )
})

/**
 * In the third row the texts share 6 characters at the start and 1 at the end, so the change
 * reaches into the mention at 4 to 8.
 */
const edits: [edit: string, before: string, after: string, start: number | null][] = [
  ['text before it moves it', 'ask @Ada', 'please ask @Ada', 11],
  ['text after it leaves it', 'ask @Ada', 'ask @Ada, soon', 4],
  ['a letter less ends it', 'ask @Ada', 'ask @Aa', null],
  ['a new text ends it', 'ask @Ada', 'Bob', null],
]

for (const [edit, before, after, start] of edits) {
  test(`a mention is kept as long as it stands whole in the text: ${edit}`, () => {
    assert.equal(reconcileMentions(before, after, mention(before, 'Ada'))[0]?.start ?? null, start)
  })
}

test('the model is told who is meant, in the order of the text', () => {
  const text = 'ask @Ada, then @Bob'
  const mentions = [...mention(text, 'Bob'), ...mention(text, 'Ada')]
  // The mentions are handed over in reverse, so the expected order comes from sorting by `start`.
  assert.equal(serializeForSend(text, mentions), `${text}\n\n[TARVIO_MENTIONS: agent:id-Ada:Ada, agent:id-Bob:Bob]`)
  assert.equal(serializeForSend(text, []), text)
  assert.deepEqual(['Q&A  Team', '花子'].map(sanitizeName), ['QA-Team', 'unnamed'])
})
