/*
 * Drives whole runs of an agent against scripted model replies and checks what they leave behind:
 * the result, statuses, transcript, events, files and the requests sent to the model. A test first
 * builds a runtime in a folder of its own, then lines up the replies in the order in which the
 * calls will use them, and only then starts a run. A run with a tool call therefore needs two
 * replies, one for the call and one for the words after it. Services are reached through the
 * fixture, and files are read back from the agent's folder.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { AppWindow } from '../../../../desktop/desktop-shell.ts'
import { chat, json } from '../../../../test/fakes/outside.ts'
import type { PlaybookEntry } from '../../../../window-bridge/agent-learning.ts'
import type { ApprovalRequest } from '../../../../window-bridge/agents.ts'
import { FileMemory } from '../../../memory/index.ts'
import { AgentTracer } from '../tracing/agent-tracer.ts'
import { createTestRuntime, createTestTool } from './runtime-fixture.ts'

/**
 * With these options a run counts as a chat with the user; without them it is work that nobody is
 * waiting for in the chat.
 */
const FROM_USER = { source: 'agent_message', requestedBy: 'user' } as const
const REFUSED = json({ error: { message: 'Incorrect API key provided' } }, 401)

test('the pages follow an answer to the user, and the transcript and the trace keep how it came about', async (t) => {
  const agent = await createTestRuntime(t, { tools: [createTestTool('look')] })
  agent.modelAnswers(chat(['Let me see.', { name: 'look', args: { what: 'roses' } }]), chat(['They bloom.']))
  const logsDir = join(agent.agentDir, 'logs')
  const tracer = new AgentTracer({ logsDir, now: Date.now, log: assert.fail })
  const runSpan = tracer.startRun('ann', 'Ann', 'gpt-5.4')
  const result = await agent.runtime.run('How are the roses?', { ...FROM_USER, runSpan })
  runSpan.end('OK')

  // The 30 tokens are two model calls of 15 each: 10 in and 5 out, as the credit entry at the end
  // shows for one of them.
  assert.partialDeepStrictEqual(result, {
    output: 'They bloom.',
    tokensUsed: 30,
    activityIcons: [{ key: 'code:look' }],
  })
  assert.deepEqual(agent.statuses, [
    ['running', undefined],
    ['idle', 'They bloom.'],
  ])
  // The tool's start and end come before the first thought, because a turn is reported only when
  // it is over, with its tools done.
  assert.deepEqual(
    agent.activities().map(({ type }) => type),
    ['tool_start', 'tool_end', 'thought', 'tool_call', 'thought', 'run_done'],
  )
  // The answer stands there twice: hidden as the model's last turn, and once more as the chat
  // message that the user sees.
  assert.deepEqual(
    agent.transcript().map(({ role, content, displayMode }) => [role, content, displayMode]),
    [
      ['user', 'How are the roses?', 'chat'],
      ['assistant', 'Let me see.', 'hidden'],
      ['tool', 'look done', 'hidden'],
      ['assistant', 'They bloom.', 'hidden'],
      ['assistant', 'They bloom.', 'chat'],
    ],
  )
  // The trace has one line for each run, so a single run must leave nothing after the first.
  const [trace, ...more] = readFileSync(join(logsDir, readdirSync(logsDir)[0]!), 'utf8')
    .trim()
    .split('\n')
  assert.equal(more.length, 0)
  assert.partialDeepStrictEqual(JSON.parse(trace!), {
    events: [{ name: 'tool_call', attributes: { 'tool.name': 'look', 'tool.success': true } }],
  })
  const [entry] = agent.services.creditTracker.getRecentEntries()
  assert.partialDeepStrictEqual(entry, { feature: 'agent', agentId: 'ann', inputTokens: 10, outputTokens: 5 })
})

test('after a restart, an agent knows what it had asked the user when the answer comes', async (t) => {
  const agent = await createTestRuntime(t, { tools: [createTestTool('forget')] })
  const forgets = chat([{ name: 'forget', args: { what: 'the address' } }])
  // The first request takes two replies, the tool call and the words after it, and the second
  // takes one. That makes three model calls before the restart, which is why the check below skips
  // three.
  agent.modelAnswers(forgets, chat(['Done.']), chat(['Red roses or white ones?']), chat(['White it is.']))
  for (const text of ['Forget my address', 'Order roses']) await agent.runtime.run(text, FROM_USER)
  // A second runtime on the same folder starts with an empty conversation, so what it knows of the
  // chat must come from what was stored.
  const reopened = agent.createRuntime()
  for (const text of ['The second', 'Thank you']) await reopened.run(text, FROM_USER)
  const [afterRestart, next] = agent
    .requests()
    .slice(3)
    .map(({ messages }) => JSON.stringify(messages.at(-1)))
  // The doubled backslashes match line breaks as JSON writes them. The pattern ties the first
  // entry to the opening tag, so it also proves that the message with the address is gone.
  const earlier =
    /<earlier_in_this_chat>\\n\[\S+ you: Done\.\\n\[\S+ the user: Order roses\\n\[\S+ you: Red roses or white ones\?\\n</
  assert.match(afterRestart!, earlier)
  // The earlier chat is given once after a restart; from then on the conversation itself holds it.
  assert.doesNotMatch(next!, /The second|White it is/)
})

test('an answer in the thread of a delivery is no part of the chat with the agent', async (t) => {
  const { runtime, modelAnswers, transcript } = await createTestRuntime(t)
  modelAnswers(chat(['Twelve.']))
  await runtime.run('How many?', {
    source: 'agent_message',
    requestedBy: 'user',
    replyToDelivery: { id: 'd0', threadId: 't1' },
  })
  // The set folds all entries into one value, so a single visible one would make this fail.
  assert.deepEqual(new Set(transcript().map(({ displayMode }) => displayMode)), new Set(['hidden']))
})

test('a refused key is told as such, and never passed off as the answer of an earlier run', async (t) => {
  const agent = await createTestRuntime(t)
  agent.modelAnswers(chat(['Monday is fine.']), REFUSED)
  await agent.runtime.run('Monday report', { source: 'cron' })
  const failed = await agent.runtime.run('Tuesday report', { source: 'cron' })
  // Nobody waits for a scheduled run, so the refusal comes back as an error, with the output made
  // from it.
  assert.match(failed.error!, /Incorrect API key/)
  assert.equal(failed.output, `Error: ${failed.error}`)

  agent.services.providerManager.reportSuccess('user-openai') // there is another key, which is refused too
  const told = await agent.runtime.run('What about today?', FROM_USER)
  const sentence = "The API key for **gpt-5.4** isn't working. Update it in Settings → AI Providers, or switch models."
  // The same refusal in a chat becomes the reply, and the error field stays empty.
  assert.deepEqual([told.output, told.error], [sentence, undefined])
  assert.equal(agent.transcript().at(-1)!.content, sentence)
  const events = agent.services.agentEventBuses.getAgentEventBus().getHistory('ann')
  assert.deepEqual(events.map(({ type }) => type).sort(), ['task.completed', 'task.failed', 'task.failed'])
  const ledger = readFileSync(join(agent.agentDir, 'memory/continuity-ledger.md'), 'utf8')
  // The newest run stands first, so the one success at the bottom is Monday's.
  assert.deepEqual(ledger.match(/^Status: .*$/gm), ['Status: failed', 'Status: failed', 'Status: success'])
  const lessons = JSON.parse(readFileSync(join(agent.agentDir, 'playbook.json'), 'utf8'))
  // Tuesday's failure leaves no lesson, and the chat turn is never handed over for learning.
  assert.deepEqual(
    lessons.map(({ taskSummary }: PlaybookEntry) => taskSummary),
    ['Monday report'],
  )
})

test('whoever mentions an agent in a channel hears why there is no answer', async (t) => {
  const agent = await createTestRuntime(t)
  // A mention is no chat with the user, yet somebody waits for the answer, so the failure is put
  // into words here too.
  agent.modelAnswers(REFUSED)
  const { output, error } = await agent.runtime.run('What about today?', { source: 'channel_mention' })
  assert.match(output, /^The API key for .* isn't working/)
  assert.equal(error, undefined)
})

test('who is woken for a task in a channel knows which one it is, and how to end it', async (t) => {
  const agent = await createTestRuntime(t)
  // Empty words are accepted outside of the chat, so this run makes no second request.
  agent.modelAnswers(chat(['']))
  const taskCheckin = { taskId: 't7', channelId: 'c1', channelName: 'garden', description: 'Count the roses' }
  await agent.runtime.run('active_task_checkin: Count the roses', { source: 'task_checkin', taskCheckin })
  assert.match(agent.requests()[0]!.messages[0]!.content, /Work done → call `clear_active_task` with `taskId=t7`/)
})

test('however long a run is, each call of the model has instructions, tools and task', async (t) => {
  const agent = await createTestRuntime(t, { tools: [createTestTool('look')] })
  // Fourteen rounds of three calls and one final answer make 15 requests. Uncut, the last would
  // hold 58 messages: instructions, task, and four for each round. The limit of 22 below proves
  // that old rounds are dropped.
  const round = chat([1, 2, 3].map((what) => ({ name: 'look', args: { what: `${what}` } })))
  agent.modelAnswers(...Array.from({ length: 14 }, () => round), chat(['All seen.']))
  assert.equal((await agent.runtime.run('Count the roses', FROM_USER)).output, 'All seen.')
  const requests = agent.requests()
  assert.equal(requests.length, 15)
  for (const { messages, tools } of requests) {
    assert.match(messages[0]!.content, /You are Ann[\s\S]*\nIt is \w+day, /)
    assert.match(messages[1]!.content, /Count the roses/)
    assert.equal(tools!.length, 1)
    assert.ok(messages.length <= 22)
  }
  // What a service has just read costs little, if the next request begins with it.
  const begins = requests.map(({ messages }, at) => {
    // The first request has none before it, so it is compared with an empty list and counts as
    // true. More than 10 of 15 leaves room for at most four requests that break the shared
    // beginning, as happens when old rounds are dropped.
    const last = requests[at - 1]?.messages ?? []
    return JSON.stringify(messages.slice(0, last.length)) === JSON.stringify(last)
  })
  assert.ok(begins.filter(Boolean).length > 10, `${begins}`)
})

test('of two risky commands in one answer, only the one that the user allows runs', async (t) => {
  const done: unknown[] = []
  const agent = await createTestRuntime(t, {
    tools: (setting) => [
      createTestTool('run', async (_id, { what }) => {
        // Answers null when the user allows it, otherwise the reason, which is passed to the model
        // as the tool's result.
        const refusal = await setting.requestApproval({
          toolName: 'run',
          toolDescription: `Run ${what}`,
          parameters: { what },
        })
        if (!refusal) done.push(what)
        return { content: [{ type: 'text', text: refusal ?? 'done' }] }
      }),
    ],
  })
  agent.modelAnswers(
    chat([
      { name: 'run', args: { what: 'ls' } },
      { name: 'run', args: { what: 'rm' } },
    ]),
    chat(['Listed.']),
  )
  // Not awaited yet, because the run can't end before the approvals below are given.
  const run = agent.runtime.run('Tidy up', FROM_USER)
  const asked = () => agent.pushed<ApprovalRequest>('tarvio:agent-approval-request')
  // Both commands came in one answer, but the second is asked about only after the first is
  // settled.
  await until(() => asked().length === 1)
  assert.equal(agent.config.status, 'pending_approval')
  assert.equal(agent.shell.system.notifications[0]!.title, 'Ann needs approval')
  const late: unknown[] = []
  // A window that opens while an approval is pending must be told of it, with the same request as
  // before.
  agent.runtime.tellWindow({ push: (...push: unknown[]) => late.push(push) } as unknown as AppWindow)
  assert.partialDeepStrictEqual(late, [['tarvio:agent-approval-request', asked()[0]]])
  agent.runtime.resolveApproval(asked()[0]!.approvalId, true)
  await until(() => asked().length === 2)
  // The first id again: it must not settle the second request, which is still open.
  agent.runtime.resolveApproval(asked()[0]!.approvalId, true) // a late second click
  agent.runtime.resolveApproval(asked()[1]!.approvalId, false)
  assert.equal((await run).output, 'Listed.')
  assert.deepEqual(done, ['ls'])
  assert.equal(agent.config.status, 'idle')
})

/** Waits for what comes over the network. */
async function until(isTrue: () => boolean) {
  // Has no time limit of its own, so a condition that never comes true keeps the test waiting.
  while (!isTrue()) await new Promise((resolve) => setTimeout(resolve, 2))
}

test('an agent is reminded of its own notes, not of those that the app writes of its runs', async (t) => {
  const agent = await createTestRuntime(t, { config: { role: 'Research' } })
  const { memorySync } = agent.services.agentRuntimeServices
  const notes = new FileMemory({ dir: join(agent.agentDir, 'memory'), memorySync, now: Date.now })
  notes.saveNamedNote('Roses', 'The user waters the roses at night.')
  agent.modelAnswers(chat(['They bloom.']))
  // This run leaves files of the app's own in the memory folder, such as the continuity ledger,
  // which the second run must not list as notes.
  await agent.runtime.run('How are the roses?', FROM_USER)
  await agent.runtime.run('And how are the roses today?', FROM_USER)
  assert.deepEqual(
    agent
      .requests()
      .at(-1)!
      .messages[1]!.content.match(/^- .*\.md/gm),
    ['- roses.md'],
  )
})

test('who leads others is not told that the tools it has are for its workers alone', async (t) => {
  // Workers get file_read on top of recall. Only this difference may be listed as out of the
  // leader's reach, so recall, which it has itself, must not appear.
  const buildTools = (_setting: unknown, mode: string) =>
    (mode === 'worker' ? ['recall', 'file_read'] : ['recall']).map((name) => createTestTool(name))
  const agent = await createTestRuntime(t, {
    config: { isManager: true, agentRole: 'ceo' },
    services: { agentTools: { refreshCustomTools: async () => {}, buildTools } },
  })
  agent.modelAnswers(chat(['Done.']))
  await agent.runtime.run('Lead')
  // The blank line right after file_read in the pattern makes sure that the list ends there.
  assert.match(agent.requests()[0]!.messages[0]!.content, /the following tools:\n- file_read\n\nYou do NOT have/)
})
