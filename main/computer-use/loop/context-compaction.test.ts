/*
 * Checks how a conversation is cut down in place as it nears the size of the window: old pictures
 * go first, then older turns give way to a summary, and at last only the task is left. Each test
 * builds a history of a chosen size, compacts it and looks at the log lines, the summary and the
 * messages that remain. The helper also checks each result for faults in the history, such as a
 * tool result without its call.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findHistoryFault } from '../../../test/fakes/strict-history.ts'
import { type CompactionState, compactCuaContext, estimateCuaTokens } from './context-compaction.ts'
import type { CuaMessage } from './cua-session.ts'
import { joinUserMessages } from './sent-messages.ts'

const PICTURE = 'data:image/jpeg;base64,/9j/'
const WINDOW = 10_000

/** Each turn calls some tools, and is then shown the screen. */
function conversation(turns: number, tokensOfScreen: number, calls = 3): CuaMessage[] {
  const messages: CuaMessage[] = [
    { role: 'system', content: 'Rules' },
    { role: 'user', content: 'Task' },
  ]
  for (let turn = 0; turn < turns; turn++) {
    // The turn is part of the id, so that no two calls in the conversation share one and a result
    // left behind cannot pass for another's.
    const ids = Array.from({ length: calls }, (_, at) => `call_${turn}_${at}`)
    const called = { name: 'press_key', arguments: '{}' }
    messages.push(
      { role: 'assistant', content: null, tool_calls: ids.map((id) => ({ id, type: 'function', function: called })) },
      ...ids.map((id): CuaMessage => ({ role: 'tool', tool_call_id: id, content: 'Pressed' })),
      {
        role: 'user',
        content: [
          { type: 'text', text: `Accessibility Tree (9 elements):\n${'x'.repeat(4 * tokensOfScreen)}` },
          { type: 'image_url', image_url: { url: PICTURE, detail: 'low' } },
        ],
      },
    )
  }
  return messages
}

/**
 * Every fourth step fails, from the first on: 1, 5, 9 and 13. This is why a summary of steps 1 to
 * 10 counts three failures.
 */
const steps = (count: number) =>
  Array.from({ length: count }, (_, at) => `${at + 1}. key(a)${at % 4 ? '' : ' [FAILED]'}`)

/**
 * The default state is made anew for each call, so failures add up only when a test passes its
 * own. The summary is read from place 1, behind the instructions.
 */
function compact(messages: CuaMessage[], history: string[], state: CompactionState = { failures: 0 }) {
  const lines: string[] = []
  compactCuaContext(messages, history, WINDOW, 'Write a letter', state, (line) => lines.push(line))
  assert.equal(findHistoryFault({ messages: joinUserMessages(messages) }), null)
  return { lines: lines.join('\n'), summary: messages[1]?.content, state }
}

test('old pictures become a line of text, and the three newest stay', () => {
  const messages = conversation(5, 10)
  const before = estimateCuaTokens(messages)
  assert.match(
    compact(messages, steps(15)).lines,
    /^\[compact\] Layer 1: stripped 2 old screenshots \(~170 tokens freed\)$/,
  )
  // Two messages at the start and five turns of five: none is removed, only shortened. Place 6 is
  // the screen of the first turn.
  assert.equal(messages.length, 27)
  assert.ok(estimateCuaTokens(messages) < before)
  assert.match(JSON.stringify(messages[6]), /\[Screenshot: Accessibility Tree \(9 elements\):; x+\.\.\.\]/)
  assert.equal(JSON.stringify(messages).split(PICTURE).length - 1, 3)
})

test('a conversation that fills most of the window is summed up, and no result stays without its call', () => {
  // Five screens of 1,300 tokens make about 6,500 of the 10,000, even before the pictures are
  // counted.
  const messages = conversation(5, 1_300)
  const { summary } = compact(messages, steps(15))
  assert.match(`${summary}`, /^Steps 1-10: 10 key, 3 failed\.\nRecent:\n11\. key.*\nContinuing task: Write a letter$/s)
  assert.equal(messages.length, 8, 'two results of a call that is gone are left out')
})

test('the instructions stay at the beginning when little is left after the summary', () => {
  // One screen takes 9,000 of the 10,000 tokens, and nine calls make each turn eleven messages
  // long.
  const messages = conversation(3, 9_000, 9)
  compact(messages, steps(15))
  assert.equal(messages.filter(({ role }) => role === 'system').length, 1)
})

test('what is still too large begins anew with the newest turns, and at last with the task alone', () => {
  const state = { failures: 0 }
  // The conversation is new in each round but the state is shared, so the count climbs to 3. Three
  // screens of 5,000 tokens are too much for the window each time.
  for (const failures of [1, 2, 3]) {
    const { lines, summary } = compact(conversation(3, 5_000), steps(3), state)
    assert.match(`${summary}`, /^Progress \(3 actions completed\):\n1\. key.*\n\nContinuing task: Write a letter$/s)
    assert.match(lines, new RegExp(`still ≥90%, failure ${failures}/3$`))
  }
  const messages = conversation(3, 5_000)
  // With three failures already counted, this fourth attempt gives up the turns and the list of
  // steps as well, and keeps only the instructions and the task.
  compact(messages, steps(3), state)
  assert.deepEqual(messages.slice(1), [
    { role: 'user', content: 'Previous context was too large. Continue this task: Write a letter' },
  ])
})
