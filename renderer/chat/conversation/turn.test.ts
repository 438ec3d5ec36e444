/*
 * Takes short lists of words through the stages of a turn: groupMessages makes items of them,
 * joinPieces mends split sentences, and layOutTurn parts the way from the answer. Titles are
 * checked on the grouped segments directly, without joining. Most cases stand in tables whose rows
 * each become a test of their own.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TabMessage } from '../../state/session-tab.ts'
import { groupMessages, type TurnSegment } from './display-items.ts'
import { deriveThoughtTitle } from './thoughts.ts'
import { joinPieces, layOutTurn } from './turn-layout.ts'

const roles = { u: 'user', s: 'system', t: 'tool', memory_write: 'tool' } as const

/** "u", "s" and "t" are messages of those roles, as is the name of a tool; any other text is the assistant's. */
function messages(...texts: string[]): TabMessage[] {
  return texts.map((content, index) => {
    // A text that is no key of roles gives undefined here, and so becomes the assistant's.
    const role = roles[content as keyof typeof roles] ?? 'assistant'
    // The id is the place in the list, so "0" is the first message. Only tools get a toolName, by
    // which a note to the memory is told from other calls.
    return { id: `${index}`, role, content, timestamp: 0, ...(role === 'tool' && { toolName: content }) }
  })
}

/**
 * Tools appear as one "t" for each call whatever their name, so "memory_write" is shown as "t"
 * too.
 */
const show = (segments: readonly TurnSegment[]) =>
  segments.map((segment) => (segment.type === 'text' ? segment.message.content : 't'.repeat(segment.messages.length)))

test('a turn is all that the assistant says and does between two messages of others', () => {
  const items = groupMessages(messages('u', 't', 'a', 't', 't', 'b', 's', 'c', 'u'))
  const shown = items.map((item) => (item.kind === 'assistant-turn' ? show(item.segments) : item.kind))
  assert.deepEqual(shown, ['user', ['t', 'a', 'tt', 'b'], 'system', ['c'], 'user'])
})

const widget = '```tarvio-widget\n<svg/>\n```'
/**
 * In the first row "Let me check" has no closing mark and waits; "Found it." completes it, and the
 * call moves before the joined sentence. In the row with "42" the piece is already contained in
 * the sentence, but a single word is appended all the same. In the row with "Noted." the step back
 * over the memory call makes "The answer." the beginning of what is shown.
 */
const layouts = [
  { turn: ['Let me check', 't', 'Found it.'], thought: ['t'], shown: ['Let me check Found it.'] },
  { turn: ['Searching.', 't', 'The answer.'], thought: ['Searching.', 't'], shown: ['The answer.'] },
  { turn: ['Here you go.', 't'], thought: [], shown: ['Here you go.', 't'] },
  { turn: ['Working.', 't', 'Done.', 't', 't'], thought: ['Working.', 't'], shown: ['Done.', 'tt'] },
  { turn: ['Hello wor', 'Hello world.'], thought: [], shown: ['Hello world.'] },
  { turn: ['Checking whether it is 42', 't', '42'], thought: ['t'], shown: ['Checking whether it is 42 42'] },
  { turn: ['我先看一下。', 't', '好。'], thought: ['我先看一下。', 't'], shown: ['好。'] },
  {
    turn: ['Files:\n- a\n- b', 't', 'Both are there.'],
    thought: ['Files:\n- a\n- b', 't'],
    shown: ['Both are there.'],
  },
  { turn: ['I found', 't', '- one\n- two'], thought: ['t'], shown: ['I found\n\n- one\n- two'] },
  { turn: ['t', 't'], thought: [], shown: ['tt'] },
  {
    turn: ['Looking.', 't', 'The answer.', 'memory_write', 'Noted.'],
    thought: ['Looking.', 't'],
    shown: ['The answer.', 't', 'Noted.'],
  },
  {
    turn: ['Looking.', 't', 'The answer.', 't', '<suggestions>\nWhy?\n</suggestions>'],
    thought: ['Looking.', 't'],
    shown: ['The answer.\n\n<suggestions>\nWhy?\n</suggestions>', 't'],
  },
  { turn: ['Look.', 't', widget, 'Done.'], thought: [], shown: ['Look.', 't', widget, 'Done.'] },
]
for (const { turn, thought, shown } of layouts) {
  test(`a turn of ${JSON.stringify(turn)} is laid out`, () => {
    const [item] = groupMessages(messages(...turn))
    // No message of another role splits the turn, so one item is expected; the check also narrows
    // its type for the lines below.
    assert.ok(item?.kind === 'assistant-turn')
    const layout = layOutTurn(joinPieces(item.segments))
    assert.deepEqual({ thought: show(layout.thought), shown: show(layout.shown) }, { thought, shown })
  })
}

test('a joined text keeps the id of its first piece', () => {
  const [item] = groupMessages(messages('One', 't', 'two.'))
  assert.ok(item?.kind === 'assistant-turn')
  // "One" waits for its end, so the tool is put before the joined text, which therefore comes
  // last.
  const text = joinPieces(item.segments).at(-1)
  assert.equal(text?.type === 'text' && text.message.id, '0')
})

/**
 * The dot in "package.json" ends no sentence, as no blank follows it. Reasoning gives the title
 * only where nothing else was said. A text of 81 letters is over the limit of 80, so 79 of them
 * and the ellipsis remain.
 */
const titles = [
  { said: 'Checking the logs. Then reading.', isStreaming: false, title: 'Checking the logs.' },
  { said: 'I read package.json first. Then I go on.', isStreaming: false, title: 'I read package.json first.' },
  { said: '<think>The user asks.</think>I look it up.', isStreaming: false, title: 'I look it up.' },
  { said: '<think>Two ways. Take one.</think>', isStreaming: false, title: 'Two ways.' },
  { said: '1. I read **[the guide](https://a.b/c)**.', isStreaming: false, title: 'I read the guide.' },
  { said: '```sh\nRunning tests', isStreaming: true, title: 'Running tests' },
  { said: 't', isStreaming: false, title: 'Thought' },
  { said: 't', isStreaming: true, title: 'Thinking' },
  { said: 'a'.repeat(81), isStreaming: false, title: `${'a'.repeat(79)}…` },
]
for (const { said, isStreaming, title } of titles) {
  test(`a thought ${isStreaming ? 'in progress' : 'that is over'} is titled ${title.slice(0, 20)}`, () => {
    const [item] = groupMessages(messages(said))
    assert.ok(item?.kind === 'assistant-turn')
    assert.equal(deriveThoughtTitle(item.segments, isStreaming), title)
  })
}
