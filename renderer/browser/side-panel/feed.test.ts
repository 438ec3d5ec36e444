/*
 * Checks the side panel's feed from raw input to what is shown. Transcript lines go through
 * `readTranscript` and activity through `live`, and `buildFeed` joins the two by time. The later
 * tests cover how long replies are shortened, how announcements are split off, and which words
 * stand while the user waits. Many inputs sit exactly on a limit or one past it, so a changed
 * constant or comparison shows here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentActivityEvent } from '../../../window-bridge/agent-activity.ts'
import {
  addOnTheirWay,
  buildFeed,
  isOversizedReply,
  type LiveEvent,
  makeReplyPreview,
  readTranscript,
  toLiveEvent,
} from './feed.ts'
import { isSidePanelNarration, splitNarration } from './narration.ts'
import { toolVerb, waitingLabel } from './waiting-labels.ts'

const agent = { agentId: 'ada', agentName: 'Ada', color: '' }
/**
 * Numbers events by their place in the list, dropped ones included, as the ids contain that
 * number.
 */
const live = (events: Partial<AgentActivityEvent>[]): LiveEvent[] =>
  events.flatMap((event, number) => toLiveEvent({ ...agent, ...event } as AgentActivityEvent, number) ?? [])

test('what an agent does stands folded between what is said', () => {
  // The tool line goes before answers are compared, so 'I begin' is directly followed by another
  // answer and dropped. The last message has 501 characters, one more than is shown.
  const said = readTranscript([
    { role: 'user', content: '[Chat message from the user]\n\nGo', timestamp: 1 },
    { role: 'assistant', content: 'I begin', timestamp: 2 },
    { role: 'tool', content: 'clicked', timestamp: 3 },
    { role: 'assistant', content: 'Done\n\nGot it — I recorded a reflection', timestamp: 90_000 },
    { role: 'user', content: 'x'.repeat(501), timestamp: 90_001 },
  ])
  // 30_010 is exactly 30_000 after 10 and stays in the first group; 60_011 is 30_001 later and
  // opens a second. The thought 'Done' repeats the stored answer and is left out.
  const events = live([
    { type: 'tool_call', toolName: 'browse_web', content: '[recent_actions] open', timestamp: 10 },
    { type: 'tool_call', toolName: 'browse_web', content: '{"raw":1}', timestamp: 11 },
    { type: 'thought', content: 'I look', timestamp: 30_010 },
    { type: 'tool_call', toolName: 'browse_web', content: 'click', timestamp: 60_011 },
    { type: 'thought', content: 'Done', timestamp: 60_011 },
    { type: 'error', content: 'SessionEnd hook failed', timestamp: 60_012 },
    { type: 'error', content: 'No network', timestamp: 60_013 },
    { type: 'inbox', content: 'news', timestamp: 60_014 },
  ])
  assert.deepEqual(
    buildFeed(said, events).map((entry) => ('segments' in entry ? entry.segments.length : entry)),
    [
      { kind: 'user_message', id: 'said-0', timestamp: 1, content: 'Go' },
      2,
      1,
      { kind: 'error', id: 'live-6-60013', timestamp: 60_013, content: 'No network' },
      { kind: 'agent_message', id: 'said-3', timestamp: 90_000, content: 'Done' },
    ],
  )
  const message = { id: 'new', senderId: '', senderName: '', isUser: true }
  // Gives the texts of the feed for one message on its way, with or without an answer at 95_000.
  const tell = (content: string, timestamp: number, answer?: string) => {
    const reply = answer ? { ...message, isUser: false, content: answer, timestamp: 95_000 } : null
    const feed = addOnTheirWay(said, [{ ...message, content, timestamp }], reply)
    return feed.map((entry) => ('content' in entry ? entry.content : ''))
  }
  assert.deepEqual(tell('Go', 0), ['Go'], 'what is said on the way is no answer')
  assert.deepEqual(tell('Go', 0, 'Done'), ['Go', 'Done'])
  // 'Done' at 90_000 lies between the question and the reply but differs from it, so it gives way
  // to 'Bought'.
  assert.deepEqual(tell('Go', 0, 'Bought'), ['Go', 'Bought'])
  assert.deepEqual(tell('Done', 99_000), ['Go', 'Done', 'Done'])
  // The stored 'Go' is from 1, before 99_000, so it cannot be the message just sent.
  assert.deepEqual(tell('Go', 99_000), ['Go', 'Done', 'Go'], 'said before in the same words')
  const [first, second] = ['Go', 'On\n\n\nand on'].map((content) => ({ ...message, content, timestamp: 1 }))
  const next = readTranscript([
    { role: 'user', content: 'Go', timestamp: 1 },
    { role: 'assistant', content: 'Gone', timestamp: 2 },
    { role: 'user', content: 'On\n\n\nand on', timestamp: 3 },
    { role: 'assistant', content: 'I begin', timestamp: 4 },
  ])
  // Only the last entry can be taken for unfinished talk, so 'Gone' stays and 'I begin' goes.
  assert.deepEqual(addOnTheirWay(next, [first!, second!], null), next.slice(0, 3), 'the first answer stays')
  assert.equal(addOnTheirWay([], [first!, second!], null).length, 2)
})

test('a reply that is too long for the column is only hinted at', () => {
  assert.deepEqual(['x'.repeat(1_500), 'x'.repeat(1_501), '|---|'].map(isOversizedReply), [false, true, true])
  assert.equal(makeReplyPreview('```js\nlet a\n``` # [Here](https://a.b) **it** is'), '[code] Here it is')
  // 89 letters and the ellipsis make up the 90 allowed.
  assert.equal(makeReplyPreview('y'.repeat(100)), `${'y'.repeat(89)}…`)
})

test('a text full of marks that lead nowhere does not hold up the window', () => {
  assert.equal(makeReplyPreview('!['.repeat(500_000)).length, 90)
  // Noise is looked for in the first 10_000 characters only; a pattern such as `hook.*claude`
  // would otherwise start over at each 'hook' of the whole text.
  assert.equal(live([{ type: 'error', content: 'hook '.repeat(500_000) }]).length, 1)
})

test('what a reply announces is folded away, when there is much of it', () => {
  // 6 letters, 313 spaces and the x make 320, the longest announcement; one space more makes it
  // content.
  const narration = ["I'll look", 'Now, the next', `Let me${' '.repeat(313)}x`, 'It is loaded']
  const content = ['- Let me see', `Let me${' '.repeat(314)}x`, 'Nowhere else', 'I’ll look', 'Red shoes, 42']
  assert.deepEqual([...narration, ...content].filter(isSidePanelNarration), narration)
  const reply = [...narration.slice(0, 2), 'Red shoes, 42']
  assert.equal(splitNarration(reply.join('\n\n')), null)
  // With nothing left beside the announcements, the reply stays whole.
  assert.equal(splitNarration(narration.join('\n\n')), null)
  assert.deepEqual(splitNarration(['Opening it', ...reply].join('\n\n\n'))?.rest, ['Red shoes, 42'])
  // The empty line inside must not split the block, or 'loaded' would pass for an announcement.
  const code = '```js\nlet size = 42\n\n  loaded = true\n```'
  assert.deepEqual(splitNarration(['Opening it', ...reply, code, 'It is loaded'].join('\n\n'))?.rest, [
    'Red shoes, 42',
    code,
  ])
})

test('while the user waits, the latest step is named as long as it is new', () => {
  // 'read_file' also matches the verb for files, but the one for reading comes earlier in the
  // list.
  const [thought] = buildFeed([], live([{ type: 'tool_call', toolName: 'read_file', content: '', timestamp: 1_000 }]))
  assert.equal(waitingLabel(thought, 0, 5_000), 'Reading')
  // At 5_001 the step is 4_001 old and no longer named, so the time since the start decides.
  assert.deepEqual(
    [5_001, 8_000, 25_000].map((now) => waitingLabel(thought, 0, now)),
    ['Thinking', 'Still thinking', 'Working on it'],
  )
  assert.deepEqual(['Write_file', 'get_page', 'reflect'].map(toolVerb), ['Typing', 'Reading', 'Working'])
})
