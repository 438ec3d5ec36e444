/*
 * Checks what the overview page says about the agents, without drawing it. The first test feeds
 * raw output to the functions that shorten it, name a failure or tell an age, and compares the
 * exact wording. The second builds one queue from a small made-up state, in which nearly every
 * entry stands for one rule about what is listed, left out or cut off.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildQueue } from './queue.ts'
import { humanizeFailure, summarize, summarizeRunningStatus } from './texts.ts'
import { timeAgoCompact } from './time-ago.ts'

test('long texts of agents become one line that says what matters', () => {
  // Pairs of a text and its summary. JSON events are read by their type, and fields of the wrong
  // kind must not show up; what only looks like JSON stays as it is. A first sentence of 60
  // characters is enough by itself, while "Short." is not, so that text is cut after 7 + 93 = 100
  // characters.
  const cases: [string, string][] = [
    [
      '{"type":"turn.failed","error":{"message":"AuthRequired now"}}',
      'Authentication needed — run `codex auth` in terminal',
    ],
    ['{"type":5,"message":{}}', ''],
    ['{"type":"tool.called","name":7}', 'Using tool'],
    ['{not json}', '{not json}'],
    [`${'a'.repeat(59)}. ${'b'.repeat(90)}`, `${'a'.repeat(59)}.`],
    [`Short. ${'b'.repeat(150)}`, `Short. ${'b'.repeat(93)}...`],
  ]
  for (const [text, summary] of cases) assert.equal(summarize(text), summary)
  // Several texts hold words of more than one case, so the order in which the patterns are tried
  // matters: "No connected AI provider found" is about a missing model, not about the connection.
  const failures: [string, string][] = [
    ['HTTP 429 Too Many Requests', 'Rate limited — try again in a bit'],
    ['No connected AI provider found. Connect Claude in Settings.', 'Needs a connected model'],
    ['401 Unauthorized', 'Needs to be reconnected'],
    ["Can't reach OpenAI. Check your connection.", 'Connection problem'],
    ['Budget exceeded (session_limit): spent $1.22 / limit $1.00', 'Hit a usage limit'],
    ["You've hit your session limit · resets 3pm", 'Hit a usage limit'],
    ["Codex isn't authenticated.", 'Needs to be reconnected'],
    ['it reports status 502', 'Service is down'],
    ['was rate limited', 'Something went wrong'],
    ['Cleared after crash recovery', 'Was cancelled'],
    ['the run was cancelled', 'Was cancelled'],
    ['', 'Something went wrong'],
  ]
  for (const [output, reason] of failures) assert.equal(humanizeFailure(output), reason)
  // 29 characters and the ellipsis make 30, one less than the input.
  assert.equal(summarizeRunningStatus({ lastOutput: 'x'.repeat(31) }), `${'x'.repeat(29)}…`)
  // Units are rounded down: 61 minutes are one hour.
  const ages = [4_000, 59_000, 61 * 60_000, 3 * 86_400_000].map((age) => timeAgoCompact(0, age))
  assert.deepEqual(ages, ['just now', '59s ago', '1h ago', '3d ago'])
})

test('the queue holds what the user has not dealt with, the newest first', () => {
  const message = (agentId: string, timestamp: number) => ({
    type: 'inbox',
    agentId,
    agentName: agentId,
    content: 'Hi',
    timestamp,
  })
  // Dan is running again and eve is stopped, so neither is listed, but fay is paused and counts.
  // Ann has no time of a finished run and still comes first; cat at 9 goes before fay at 8.
  // Channel d was read at the very time of its last message, 4, and so has nothing new.
  const queue = buildQueue(
    {
      agents: [
        { id: 'ann', name: 'Ann', status: 'failed' },
        { id: 'bob', name: 'Bob', status: 'idle', lastRunStatus: 'completed' },
        {
          id: 'cat',
          name: 'Cat',
          status: 'idle',
          lastRunStatus: 'failed',
          lastOutput: 'Error: 401: invalid x-api-key',
          lastRunFinishedAt: 9,
        },
        { id: 'dan', name: 'Dan', status: 'running', lastRunStatus: 'failed' },
        { id: 'eve', name: 'Eve', status: 'stopped', lastRunStatus: 'failed' },
        { id: 'fay', name: 'Fay', status: 'paused', runState: 'queued', lastRunStatus: 'failed', lastRunFinishedAt: 8 },
      ],
      agentInbox: [...Array.from({ length: 10 }, (_, index) => message('ann', 100 - index)), message('bob', 5)],
      channels: [
        { id: 'c', name: 'main' },
        { id: 'd', name: 'read' },
      ],
      deliveries: [{ id: 'x', agentId: 'bob', agentName: 'Bob', title: '---', body: '**Sales** up', timestamp: 3 }],
      dmReadAt: { bob: 5 },
      channelLastMessageAt: { c: 4, d: 4 },
      channelReadAt: { d: 4 },
    } as never,
    200,
  )
  // Relies on the order of the groups in the queue object: failure, question, channel, delivery.
  const rows = Object.values(queue).map((items) => items.map(({ key, summary }) => `${key} ${summary}`))
  const failures = ['ann Something went wrong', 'cat Needs to be reconnected', 'fay Something went wrong']
  assert.deepEqual(
    rows[0],
    failures.map((row) => `failure-${row}`),
  )
  const remedies = queue.failure.map((item) => item.kind === 'failure' && item.remedy)
  assert.deepEqual(remedies, [undefined, 'providers', undefined])
  // Ten messages of ann are cut to the newest eight.
  assert.deepEqual([rows[1]!.length, rows[1]![0]], [8, 'question-ann-100 Hi'])
  // The title '---' leaves no words once the markup is gone, so the body is used.
  assert.deepEqual(rows.slice(2), [['channel-c New messages'], ['delivery-x Sales up']])
})
