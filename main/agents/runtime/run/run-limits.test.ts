/** What an agent may use, where its model is asked, and what it has read. */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { providerEntry } from '../../../../test/fakes/model-providers.ts'
import { chat, json } from '../../../../test/fakes/outside.ts'
import { appendInboxMessage, listUnreadInbox, makeInboxMessage } from '../tasks/inbox.ts'
import { createTestConfig, createTestRuntime, createTestTool } from './runtime-fixture.ts'

/**
 * Runs an agent in a temporary app against a scripted model server and checks what stops, delays
 * or redirects a run: token and money budgets, failures in a row, refusals by the service, and
 * inbox messages. Each test builds its own runtime and compares the result of its runs with the
 * shared config object, the files in the agent's folder or the requests that reached the server.
 * Answers given to `modelAnswers` are used in order and the last one repeats, so a count of
 * requests shows whether the model was asked too often. A default answer costs 15 tokens, which
 * explains the 15 in the budget checks.
 */
const DAY_MS = 86_400_000

/**
 * The daily limit in the test config is 200,000 tokens. With 199,000 used there is still room,
 * while exactly 200,000 already counts as used up.
 */
const checkpoints: [rule: string, ageDays: number, tokensUsedToday: number, status: string][] = [
  ['an agent that was cut off goes on counting', 0, 199_000, 'idle'],
  ['an agent that has used up its day rests', 0, 200_000, 'paused'],
  ['what it has used up yesterday does not count', 1, 200_000, 'idle'],
]
for (const [rule, ageDays, tokensUsedToday, status] of checkpoints) {
  test(rule, async (t) => {
    const { runtime, agentDir, config, modelAnswers } = await createTestRuntime(t)
    modelAnswers(chat(['Ready.']))
    const counts = { messagesCount: 1, tokensUsedSession: 1, tokensUsedToday, consecutiveFailures: 0 }
    // The status `running` is what a run leaves behind when it never came to its end. The runtime
    // exists before this file is written, so it has to read the checkpoint when a run starts, not
    // when it is constructed.
    const checkpoint = { timestamp: Date.now() - ageDays * DAY_MS, ...counts, lastOutput: '', status: 'running' }
    writeFileSync(join(agentDir, 'checkpoint.json'), JSON.stringify(checkpoint))
    const { output } = await runtime.run('Dig')
    assert.equal(output, status === 'paused' ? 'Daily token budget exceeded. Agent paused.' : 'Ready.')
    // In numbers: 199,000 becomes 199,015 and the agent is idle, 200,000 stays as it is because no
    // model was asked, and a count from yesterday is dropped, so only the new 15 remain.
    assert.deepEqual(
      [config.status, config.budget.tokensUsedToday],
      [status, ageDays ? 15 : tokensUsedToday + (output === 'Ready.' ? 15 : 0)],
    )
    // A run that ends with an answer removes the checkpoint. An agent that rests keeps it.
    assert.equal(existsSync(join(agentDir, 'checkpoint.json')), status === 'paused')
  })
}

test('counts that are no numbers do not spoil the budget', async (t) => {
  const { runtime, config, modelAnswers } = await createTestRuntime(t)
  // Both counts are strings here. The first run must add nothing, not even the 7, so the total
  // after two runs is the 15 of the second answer.
  modelAnswers(
    chat(['Ready.'], { usage: { prompt_tokens: 'many', completion_tokens: '7' } as never }),
    chat(['Again.']),
  )
  await runtime.run('Dig')
  await runtime.run('Dig')
  assert.equal(config.budget.tokensUsedToday, 15)
})

test('the third failure in a row ends an agent, also over restarts', async (t) => {
  const { createRuntime, config, modelAnswers } = await createTestRuntime(t)
  // The first run succeeds, and the refusal then repeats for the other three. Failures one and two
  // leave the agent idle, and the third sets it to `failed`.
  modelAnswers(chat(['Ready.']), json({}, 400))
  const statuses: string[] = []
  for (let run = 0; run < 4; run++) {
    // Each run gets a new runtime, so the length of the streak cannot live in the runtime object
    // itself.
    const runtime = createRuntime()
    await runtime.run('Dig', { source: 'cron' })
    statuses.push(config.status)
    await runtime.close()
  }
  // `failCount` is 1 after three failed runs, so it is not a count of single failures.
  assert.deepEqual([statuses, config.failCount], [['idle', 'idle', 'idle', 'failed'], 1])
})

test('a model of the user goes to their own endpoint, with its key alone and nothing that services refuse', async (t) => {
  const { runtime, services, outside, config } = await createTestRuntime(t, {
    config: { model: 'rose-1' },
    tools: [{ ...createTestTool('look'), parameters: { anyOf: [{ properties: { what: { type: 'string' } } }] } }],
  })
  const own = { id: 'custom-api:1', baseURL: `${outside.base}/own`, models: ['rose-1', 'rose-2'], apiKey: 'own-key' }
  services.providerManager.addProvider(providerEntry(own))
  const withoutReason = { finishReason: '' } // some servers never say that an answer is complete
  outside.on('POST own/chat/completions', chat(['Ready.'], withoutReason))
  // The OpenAI client library reads this variable by itself and would send it as a header. The
  // user's own endpoint must not receive it.
  process.env.OPENAI_ORG_ID = 'org'
  t.after(() => delete process.env.OPENAI_ORG_ID)
  assert.equal((await runtime.run('Dig')).output, 'Ready.')
  const [call] = outside.calls
  assert.deepEqual([call!.headers.authorization, call!.headers['openai-organization']], ['Bearer own-key', undefined])
  assert.partialDeepStrictEqual(call!.body, { model: 'rose-1', messages: [{ role: 'system' }, { role: 'user' }] })
  assert.ok(!('store' in (call!.body as object)))
  // The tool was declared with a bare `anyOf` at the top. What goes out is a plain object schema
  // that holds the properties of the branch.
  const parameters = { type: 'object', properties: { what: { type: 'string' } } }
  assert.deepEqual((call!.body as { tools: object[] }).tools, [
    { type: 'function', function: { name: 'look', description: 'Does look', parameters } },
  ])

  for (const [model, options] of [
    ['rose-2', {}],
    ['rose-1', withoutReason],
  ] as const) {
    // The runtime stays the same while its config changes, so the model has to be looked up anew
    // for each run.
    config.model = model
    outside.on('POST own/chat/completions', chat(['Ready.'], options))
    assert.equal((await runtime.run('Dig')).output, 'Ready.')
  }
})

test('a model that refuses all tools is asked without them, and knows that it has none', async (t) => {
  const agent = await createTestRuntime(t, { tools: [createTestTool('look')] })
  const refusal = json({ error: { message: 'This model does not support tools' } }, 400)
  agent.modelAnswers(refusal, chat(['Ready.']))
  assert.equal((await agent.runtime.run('Dig')).output, 'Ready.')
  assert.equal((await agent.runtime.run('Water')).output, 'Ready.')
  // The first request carried the tools and was refused. The other two are the second attempt of
  // the first run and the only request of the second run, which no longer offers tools at all.
  const [, ...later] = agent.requests()
  assert.equal(later.length, 2)
  for (const { tools, messages } of later) {
    assert.equal(tools, undefined)
    assert.match(messages[0]!.content, /You have 0 tools/)
  }
})

test('no model is called beyond what the user has allowed to spend', async (t) => {
  const { runtime, services, requests, modelAnswers } = await createTestRuntime(t)
  services.creditTracker.setBudgetPolicy({ perAgentDailyLimitUsd: 1 })
  services.creditTracker.record({
    feature: 'agent',
    model: 'gpt-5.4',
    providerId: 'x',
    costUsdOverride: 2,
    agentId: 'ann',
  })
  // This call names only the session limit. The daily limit of 1 dollar set before must survive
  // it, since that is the one the run is stopped by: 2 dollars are already recorded for this
  // agent.
  services.creditTracker.setBudgetPolicy({ sessionLimitUsd: 9 })
  modelAnswers(chat(['Ready.']))
  const { output } = await runtime.run('Dig', { source: 'agent_message', requestedBy: 'user' })
  assert.match(output, /^Budget exceeded \(agent_daily_limit\): spent \$2\.00 \/ limit \$1\.00\. .*go on tomorrow/)
  assert.equal(requests().length, 0)
})

test('a run waits while its service is only busy, and neither spent credit nor a refused key is tried again', async (t) => {
  const { runtime, services, requests, modelAnswers } = await createTestRuntime(t)
  const refuse = (status: number, message: string) => json({ error: { message } }, status)
  const [quota, key] = [refuse(429, 'You exceeded your current quota'), refuse(401, 'Incorrect API key')]
  modelAnswers(chat(['Ready.']), chat(['Better.']), quota, key)
  const dig = () => runtime.run('Dig', { source: 'cron' })
  // The pause is reported straight to the provider manager, so the server itself never answers
  // that it is busy. A run started now has to wait out the 50 ms and then succeed.
  const pause = () => services.providerManager.reportRateLimit('user-openai', { retryAfterMs: 50 })
  pause()
  assert.equal((await dig()).output, 'Ready.')
  pause()
  assert.equal((await runtime.sendMessage('Again')).output, 'Better.')
  // The service says 429, but a spent quota is told as 402. Had the run asked again, it would have
  // met the refused key, and the error would be another.
  assert.match((await dig()).error!, /^402: .*quota/)
  await dig()
  assert.match((await dig()).unanswered!, /^Authentication failed/)
  // Five runs make four requests, so at least one of them ended without asking the model.
  assert.equal(requests().length, 4)
})

test('what lies in the inbox stays unread until a model has seen it, and what comes meanwhile gets a run of its own', async (t) => {
  // `agent` is assigned only further down. That works because nothing calls this function before
  // then.
  const receive = (content: string) => {
    const message = { from: 'bob', fromName: 'Bob', to: 'ann', type: 'task_delegation', content } as const
    appendInboxMessage(agent.agentDir, makeInboxMessage(message, Date.now()))
  }
  const agent = await createTestRuntime(t, {
    tools: [
      createTestTool('wait', async () => {
        receive('Water')
        return { content: [] }
      }),
    ],
  })
  const { runtime, agentDir, requestedRuns, requests, modelAnswers } = agent
  receive(`Dig ${'deeper '.repeat(1_000)}`)
  // The first run meets the 400 and fails. The second calls the tool, which puts a new message in
  // the inbox, and then answers. The third gets the repeated last answer.
  modelAnswers(json({}, 400), chat([{ name: 'wait', args: {} }]), chat(['Ready.']))
  await runtime.run('Task delegated from Bob')
  // A failed request must not use up the message, or the work that Bob handed over would be lost.
  assert.equal(listUnreadInbox(agentDir).length, 1)
  await runtime.run('Task delegated from Bob')
  assert.deepEqual(
    listUnreadInbox(agentDir).map(({ content }) => content),
    ['Water'],
  )
  assert.equal(requestedRuns.length, 1)
  // The message reaches the model in the system instructions and uncut, with all 1,000
  // repetitions. Only the space at its end may be missing.
  assert.ok(requests()[1]!.messages[0]!.content.includes(`Dig ${'deeper '.repeat(999)}deeper`))
  // The run that was asked for reads the late message and asks for no further one, so the chain
  // comes to an end.
  await runtime.run(requestedRuns[0]!)
  assert.deepEqual([listUnreadInbox(agentDir).length, requestedRuns.length], [0, 1])
})

test('an answer counts also when the next run cannot be asked for', async (t) => {
  const message = { from: 'bob', fromName: 'Bob', to: 'ann', type: 'task_delegation', content: 'Water' } as const
  const { runtime, agentDir, modelAnswers } = await createTestRuntime(t, {
    tools: [
      createTestTool('wait', async () => {
        appendInboxMessage(agentDir, makeInboxMessage(message, 1))
        return { content: [] }
      }),
    ],
    hooks: {
      // The message that arrives during the run makes the runtime ask for another run. The error
      // thrown here must not replace the answer that is already there.
      requestRun() {
        throw new Error('The disk is full')
      },
    },
  })
  modelAnswers(chat([{ name: 'wait', args: {} }]), chat(['Ready.']))
  assert.partialDeepStrictEqual(await runtime.run('Dig'), { output: 'Ready.' })
})

test('the record on disk follows the one in memory, and a damaged one is kept beside it', async (t) => {
  const { runtime, agentDir, modelAnswers } = await createTestRuntime(t)
  // The text breaks off inside a key and cannot be parsed. The run must still leave a whole
  // record, written from the config in memory.
  writeFileSync(join(agentDir, 'config.json'), '{"id": "ann", "na')
  modelAnswers(chat(['Ready.']))
  await runtime.run('Dig')
  const stored = JSON.parse(readFileSync(join(agentDir, 'config.json'), 'utf8'))
  assert.partialDeepStrictEqual(stored, { id: createTestConfig().id, budget: { tokensUsedToday: 15 } })
})
