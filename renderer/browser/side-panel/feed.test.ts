import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentActivityEvent } from '../../../window-bridge/agent-activity.ts'
import { buildFeed, isOversizedReply, type LiveEvent, makeReplyPreview, toLiveEvent } from './feed.ts'

const agent = { agentId: 'ada', agentName: 'Ada', color: '' }
const live = (events: Partial<AgentActivityEvent>[]): LiveEvent[] =>
  events.flatMap((event, number) => toLiveEvent({ ...agent, ...event } as AgentActivityEvent, number) ?? [])

test('what an agent does stands folded between what is said', () => {
  const message = { senderId: '', senderName: '' }
  const messages = [
    { ...message, id: 'u', isUser: true, content: 'Go', timestamp: 1 },
    { ...message, id: 'long', isUser: true, content: 'x'.repeat(501), timestamp: 2 },
    { ...message, id: 'a', isUser: false, content: 'Done', timestamp: 90_000 },
  ]
  const events = live([
    { type: 'tool_call', toolName: 'browse_web', content: 'open', timestamp: 10 },
    { type: 'tool_call', toolName: 'browse_web', content: '{"raw":1}', timestamp: 11 },
    { type: 'thought', content: 'I look', timestamp: 30_010 },
    { type: 'tool_call', toolName: 'browse_web', content: 'click', timestamp: 60_011 },
    { type: 'thought', content: 'Done', timestamp: 60_011 },
    { type: 'error', content: 'SessionEnd hook failed', timestamp: 60_012 },
    { type: 'error', content: 'No network', timestamp: 60_013 },
    { type: 'inbox', content: 'news', timestamp: 60_014 },
  ])
  const feed = buildFeed(messages, events)
  assert.deepEqual(
    feed.map((entry) => [entry.kind, entry.kind === 'thought' ? entry.segments.length : entry.id]),
    [
      ['user', 'u'],
      ['thought', 2],
      ['thought', 1],
      ['error', 'live-6-60013'],
      ['reply', 'a'],
    ],
  )
})

test('a reply that is too long for the column is only hinted at', () => {
  assert.deepEqual(['x'.repeat(1_500), 'x'.repeat(1_501), '|---|'].map(isOversizedReply), [false, true, true])
  assert.equal(makeReplyPreview('```js\nlet a\n``` # [Here](https://a.b) **it** is'), '[code] Here it is')
  assert.equal(makeReplyPreview('y'.repeat(100)), `${'y'.repeat(89)}…`)
})
