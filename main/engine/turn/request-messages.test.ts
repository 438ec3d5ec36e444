/*
 * Builds requests from damaged or unusual conversations and checks that a strict service would
 * still accept them. Small helpers make the messages, a table names the damaged histories, and
 * each of these is built for two models and searched for faults. The tests behind it pin down
 * exact results: the ids of calls, the words that stand in for a picture, and the day put before
 * an older prompt.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findHistoryFault } from '../../../test/fakes/strict-history.ts'
import { PNG } from '../engine-fixture.ts'
import type { MainChatMessage } from '../main-chat-session.ts'
import { ImageBlocks } from './attachments.ts'
import { RequestMessages } from './request-messages.ts'

/**
 * Messages and clock share this time, so no prompt counts as sent on another day and no `[Sent on
 * …]` gets into the expected texts. The last test sets its own times.
 */
const timestamp = 1
const user = (content: string | null, more = {}): MainChatMessage => ({ role: 'user', content, timestamp, ...more })
const result = (tool_call_id: string, more = {}): MainChatMessage => ({
  ...{ role: 'tool', content: '{}', timestamp, tool_call_id },
  ...more,
})
/**
 * All the calls given go into one assistant message, as when a model asks for several tools at
 * once. The arguments stay raw strings, so a case can hold broken JSON.
 */
const calls = (...made: [id: string, name: string, args: string][]): MainChatMessage => {
  const tool_calls = made.map(([id, name, args]) => ({
    id,
    type: 'function' as const,
    function: { name, arguments: args },
  }))
  return { role: 'assistant', content: null, timestamp, tool_calls }
}

/** As crashes, stops, careless models and lying files leave them. */
const histories: Record<string, MainChatMessage[]> = {
  'a result that never came': [calls(['a', 'x', '{}'], ['b', 'x', '{}']), result('b'), user('Go on')],
  'a result that came too late': [calls(['a', 'x', '{}']), user('Go on'), result('a')],
  'a result without a call': [result('a'), user('Go on')],
  'arguments that are no JSON object': [
    calls(['a', 'x', ''], ['b', 'x', '{"cut'], ['c', 'x', '[1]'], ['d', 'x', 'null']),
  ],
  'ids that a server repeats': [calls(['0', 'x', '{}']), result('0'), calls(['0', 'x', '{}'], ['0', 'y', '{}'])],
  'ids and names that nobody accepts': [
    calls(['a b', 'web search!', '{}'], ['x'.repeat(50), '', '{}'], ['', 'x', '{}']),
  ],
  'an id like one that was made up': [calls(['', 'x', '{}'], ['call00000', 'x', '{}'], ['call00001', 'x', '{}'])],
  'nothing said': [user('Hi'), { role: 'assistant', content: '\n', timestamp }, user(''), user('Hello?')],
  'half a surrogate pair': [user('\ud83d'), calls(['a', 'x', '{"a":"\ud83d"}']), result('a', { content: '\ude00' })],
  'pictures that are none': [
    user('Look', { imageAttachments: [{ name: 'a.png', dataUrl: 'data:image/png;base64,aGVsbG8=' }] }),
    user(null, { imageAttachments: [{ name: 'b', dataUrl: PNG.replace('png', 'jpeg') }] }),
  ],
  'pictures between results': [
    calls(['a', 'x', '{}'], ['b', 'x', '{}'], ['c', 'x', '{}']),
    result('a', { imageAttachments: [{ name: 'screenshot', dataUrl: PNG }] }),
    result('b', { imageAttachments: [{ name: 'mcp-image-1.png', dataUrl: PNG }] }),
    result('c'),
    user('Stop'),
  ],
}

for (const [fault, messages] of Object.entries(histories)) {
  test(`a history is accepted in spite of ${fault}`, () => {
    const requests = new RequestMessages({ images: new ImageBlocks(), now: () => timestamp, log: () => {} })
    // The first of them is sent pictures, the second gets words in their place, so both ways are
    // checked with every history.
    for (const model of ['gpt-5.4', 'gpt-3.5']) {
      const request = requests.buildMessagesForApi('Be kind.', messages, model)
      assert.equal(findHistoryFault({ messages: request } as never), null)
      // A second build from the same messages has to be equal. It would differ if made-up ids were
      // counted on from one build to the next, or if building changed the messages.
      assert.deepEqual(request, requests.buildMessagesForApi('Be kind.', messages, model))
    }
  })
}

test("ids are such as Mistral's models want them", () => {
  const requests = new RequestMessages({ images: new ImageBlocks(), now: () => timestamp, log: () => {} })
  // `call_abc` has an underscore and only eight characters, so it is replaced; `aB3456789` is nine
  // letters and digits and stays.
  const made = [calls(['call_abc', 'x', '{}'], ['aB3456789', 'x', '{}']), result('call_abc'), result('aB3456789')]
  const [, asked, ...results] = requests.buildMessagesForApi('Be kind.', made, 'mistral-large')
  assert.partialDeepStrictEqual(asked, { tool_calls: [{ id: 'call00000' }, { id: 'aB3456789' }] })
  // The results must carry the same ids as the calls, or they would answer calls that nobody made.
  assert.partialDeepStrictEqual(results, [{ tool_call_id: 'call00000' }, { tool_call_id: 'aB3456789' }])
})

test('a model that cannot see is told what it misses', () => {
  const requests = new RequestMessages({ images: new ImageBlocks(), now: () => timestamp, log: () => {} })
  const shown = [calls(['a', 'see', '{}']), result('a', { imageAttachments: [{ name: 'screenshot', dataUrl: PNG }] })]
  // Builds anew at each call, so it also sees the prompt that is pushed further down.
  const lastFor = (model: string) => requests.buildMessagesForApi('', shown, model).at(-1)?.content
  assert.equal(lastFor('gpt-3.5'), '[Screenshot captured but not shown — gpt-3.5 does not support images]')
  // The empty object matches any block: only the presence of a second one behind the text is
  // checked.
  assert.partialDeepStrictEqual(lastFor('gpt-5.4'), [{ text: '[Screenshot captured — see image below]' }, {}])
  shown.push(user('Who is it?', { imageAttachments: [{ name: 'ann.png', dataUrl: PNG }] }))
  assert.equal(lastFor('gpt-3.5'), "Who is it?\n\n[Attachment 'ann.png' ignored — gpt-3.5 does not support images]")
})

test('a model is told which day it was when somebody spoke of tomorrow', () => {
  // 23:00 in local time, so that one hour, 3,600,000 ms, reaches midnight and the next day. The
  // first prompt then gets its day in front, while the second, sent on the day of the clock, stays
  // as it is.
  const friday = new Date(2027, 0, 1, 23).getTime()
  const requests = new RequestMessages({ images: new ImageBlocks(), now: () => friday + 3_600_000, log: () => {} })
  const said = [user('Call Ann tomorrow', { timestamp: friday }), user('When?', { timestamp: friday + 3_600_000 })]
  const asked = requests.buildMessagesForApi('', said, 'gpt-5.4').filter(({ role }) => role === 'user')
  assert.deepEqual(
    asked.map(({ content }) => content),
    ['[Sent on Fri Jan 01 2027] Call Ann tomorrow', 'When?'],
  )
})
