/*
 * Tests how messages, help requests and reactions reach the user. The first test calls the
 * executors directly and reads what landed in the inbox list; the second drives UserInbox with
 * stub windows that record what they are told; the third lets a scripted model call the reaction
 * tool within real runs, where the source of the run decides whether it is allowed.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { AppWindow } from '../../../../desktop/desktop-shell.ts'
import { chat } from '../../../../test/fakes/outside.ts'
import type { AgentActivityEvent } from '../../../../window-bridge/agent-activity.ts'
import { UserInbox } from '../../manager/messaging/user-inbox.ts'
import { createTestRuntime, createTestTool } from '../../runtime/run/runtime-fixture.ts'
import { toolRefusal, toolTextResult } from '../../runtime/run/tools/agent-tool.ts'
import { createTestToolbox } from '../toolbox-fixture.ts'
import { createUserMessageTools } from './user-message-tools.ts'

test('what an agent tells the user stands in the inbox', async (t) => {
  const { caller, inbox, pushed, beginRun } = await createTestToolbox(t)
  const call = caller(createUserMessageTools())
  assert.equal(await call('notify_user', { title: 'Roses', body: 'cut' }), 'Notification sent')
  // Of 600 characters 500 arrive, and the answer has to tell the agent so.
  assert.match(await call('message_main', { message: 'x'.repeat(600) }), /first 500 characters alone/)
  assert.equal(await call('request_help', { message: 'Which ones?' }), 'Help request sent to user.')
  assert.deepEqual(inbox, ['Roses: cut', 'x'.repeat(500), 'Which ones?'])
  // No urgency was given, so the default is sent. The request goes to the windows as well as into
  // the inbox.
  assert.partialDeepStrictEqual(pushed('tarvio:agent-help-request'), [{ agentId: 'ann', urgency: 'medium' }])

  // The caller looks up the setting at each call, so the same call now acts within a review.
  // Nothing more may reach the inbox.
  await beginRun({ source: 'review_request' })
  for (const tool of ['notify_user', 'message_main'] as const) {
    assert.match(await call(tool, { message: 'x' }), /^Error: \w+ is not available during review requests/)
  }
  assert.equal(inbox.length, 3)
})

test('a window that lists the agents later is told the newest twenty messages, once, and after a restart those that are unread', (t) => {
  const folders = [1, 2].map(() => mkdtempSync(join(tmpdir(), 'tarvio-inbox-')))
  t.after(() => folders.forEach((folder) => void rmSync(folder, { recursive: true })))
  const told: AgentActivityEvent[] = []
  const open = (events: AgentActivityEvent[]) =>
    ({ push: (_channel: string, event: AgentActivityEvent) => void events.push(event) }) as unknown as AppWindow
  const readAt: Record<string, number> = {}
  // A second start reads the same folder with a fresh object, which stands for a restart of the
  // app.
  const start = () =>
    new UserInbox({
      locateAgentsFolder: () => folders[0]!,
      getReadTimes: () => readAt,
      broadcastToWindows: (_channel, ...args) => void told.push(...(args as AgentActivityEvent[])),
      // The clock stands still, yet the 25 messages must get 25 different timestamps, since read
      // times are compared with them.
      now: () => 5,
      log: assert.fail,
    })
  const inbox = start()
  for (let number = 0; number < 25; number++) inbox.add({ id: 'ann', name: 'Ann', color: '' }, `${number}`)
  const later: AgentActivityEvent[] = []
  const window = open(later)
  for (let time = 0; time < 2; time++) inbox.tellWindow(window)
  // Of messages 0 to 24 the newest twenty begin at index 5. The second call for the same window
  // adds nothing.
  assert.deepEqual(later, told.slice(5))
  assert.equal(new Set(told.map(({ timestamp }) => timestamp)).size, 25)
  // Read up to the eighteenth of the twenty, which leaves two for the window after the restart.
  readAt['ann'] = later[17]!.timestamp
  const afterRestart: AgentActivityEvent[] = []
  const restarted = start()
  restarted.tellWindow(open(afterRestart))
  assert.deepEqual(afterRestart, later.slice(18))
  // Everything from Bob counts as read, so his 25 messages are neither told nor push out the two
  // unread ones from Ann.
  readAt['bob'] = Number.POSITIVE_INFINITY
  for (let number = 0; number < 25; number++) restarted.add({ id: 'bob', name: 'Bob', color: '' }, 'read at once')
  const stillUnread: AgentActivityEvent[] = []
  restarted.tellWindow(open(stillUnread))
  assert.deepEqual(stillUnread, afterRestart)

  restarted.clear()
  // The folder is looked up through folders[0], so reversing the list switches to the empty one.
  folders.reverse() // another account
  const ofNextAccount: AgentActivityEvent[] = []
  restarted.tellWindow(open(ofNextAccount))
  assert.deepEqual(ofNextAccount, [])
})

test('a reaction to the user is the whole answer', async (t) => {
  const { react_to_message } = createUserMessageTools()
  const answers: unknown[] = []
  const { runtime, modelAnswers, requests, pushed } = await createTestRuntime(t, {
    tools: (setting) => [
      createTestTool('react', async () => {
        // The spaces around the emoji must be gone in what is pushed.
        const answer = react_to_message({ emoji: ' 🎉 ' }, setting)
        answers.push(answer)
        return typeof answer === 'string' ? toolTextResult(answer) : answer
      }),
    ],
  })
  // The model is asked twice: it calls the tool, then ends with an empty text, which is the output
  // of the run.
  modelAnswers(chat([{ name: 'react', args: {} }]), chat(['']))
  const { output } = await runtime.run('Thanks!', { source: 'agent_message', requestedBy: 'user' })
  assert.deepEqual([output, requests().length], ['', 2])
  assert.partialDeepStrictEqual(pushed('tarvio:agent-reaction'), [{ emoji: '🎉', targetPromptSnippet: 'Thanks!' }])
  modelAnswers(chat([{ name: 'react', args: {} }]), chat(['Done']))
  // A run started by the clock has no user message to react to, so the second answer is a refusal
  // and the count of reactions stays at one.
  await runtime.run('Work', { source: 'cron' })
  assert.deepEqual(
    answers[1],
    toolRefusal('react_to_message is only available when responding to a user chat message.'),
  )
  assert.equal(pushed('tarvio:agent-reaction').length, 1)
})
