/*
 * Checks when runs begin, merge, fail and come to an end, mostly through a test manager whose
 * callback stands in for the work of an agent. `office.runs` collects the runs that took place, so
 * most tests compare it with what was asked for. Promises that a test resolves itself keep an
 * agent busy or hold back the start, and the clock tests move mocked time instead of waiting.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { WakeOptions } from '../../runtime/run/runtime-hooks.ts'
import { createTestManager } from '../manager-fixture.ts'
import { AgentWakes } from './agent-wakes.ts'
import { RunClock } from './run-clock.ts'
import { buildDedupeKey, shouldRetryRun } from './run-rules.ts'

test('the time of a run stands still while it waits, for one or for several', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  let isOver = false
  const clock = new RunClock(100, () => (isOver = true), Date.now)
  t.mock.timers.tick(60)
  const [one, other] = [clock.hold(), clock.hold()]
  t.mock.timers.tick(1_000)
  // Released twice on purpose: the second call must not undo the other hold. 60 of the 100 ms are
  // used up before the holds, so after `other()` exactly 40 remain, which the ticks of 39 and 1
  // show.
  one()
  one()
  t.mock.timers.tick(1_000)
  other()
  t.mock.timers.tick(39)
  assert.equal(isOver, false)
  t.mock.timers.tick(1)
  assert.equal(isOver, true)
})

test('the time of a run stands still while the computer sleeps, also where its clock goes on', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  const clock = new RunClock(60_000, assert.fail, Date.now)
  // The limit is 60,000 ms and 49,000 more follow, so the hour asleep may count for less than
  // 11,000, or `assert.fail` would be called.
  t.mock.timers.tick(3_600_000) // what is due rings once, as after a sleep
  clock.hold()()
  t.mock.timers.tick(49_000)
  clock.stop()
})

test('two things that happen at once wake an agent once, unless they are about different messages, deliveries or tasks', async (t) => {
  const office = createTestManager(t, () => ({ output: 'ok' }))
  for (const id of ['ann', 'bob']) office.store({ id })
  office.store({ id: 'eve', status: 'stopped' })
  const { manager } = office
  await manager.loadAll()
  const { agents, executeAgent, upstreamRuns } = manager
  const time = { now: 1_000 }
  const wakes = new AgentWakes(agents.require('ann'), {
    agents,
    executeAgent,
    upstreamRuns,
    now: () => time.now,
    log: assert.fail,
  })
  const review = (reviewDeliveryId: string): WakeOptions => ({
    source: 'review_request',
    metadata: { reviewDeliveryId },
  })
  const mention = (messageId: string): WakeOptions => ({
    source: 'channel_mention',
    channelContext: { channelId: 'c', channelName: 'c', messageId },
  })
  // Five of these seven get through: the second plain wake and the second `review('2')` repeat a
  // subject within five seconds. The two wakes further down make it seven for bob.
  for (const options of [{}, {}, review('1'), review('2'), review('2'), mention('1'), mention('2')]) {
    wakes.wakeAgent('bob', 'wake', options)
  }
  time.now += 5_000
  wakes.wakeAgent('bob', 'later')
  time.now -= 60_000
  wakes.wakeAgent('bob', 'after the clock was put right', review('1'))
  // These differ in source, so neither is a repeat. For a stopped agent the source decides whether
  // it is left alone, and only one of the two leads to a run.
  for (const options of [{}, review('3')]) wakes.wakeAgent('eve', 'wake', options)
  while (office.runs.length < 8) await nextTurn()
  // One turn more, so that a ninth run, if there were one, could still show up.
  await nextTurn()
  assert.deepEqual(office.runs.map(({ agentId }) => agentId).sort(), [...Array(7).fill('bob'), 'eve'])
})

test('a run whose answer only explains a failure counts as failed, but is not held against the agent', async (t) => {
  const office = createTestManager(t, () => ({ output: 'Your key was refused.', unanswered: '401' }))
  office.store({ id: 'ann' })
  const { manager } = office
  await manager.loadAll()
  // Each run is awaited before the next is asked for, so the shared key merges none of them and
  // the ledger gets three entries. Three failures in a row leave the agent idle, not paused.
  for (const _ of [1, 2, 3]) {
    const { output } = await manager.executeAgent('ann', 'Hi', { source: 'agent_message', dedupeKey: 'hi' })
    assert.equal(output, 'Your key was refused.')
  }
  assert.partialDeepStrictEqual(office.ledger('ann'), Array(3).fill({ status: 'failed', error: '401' }))
  assert.partialDeepStrictEqual(manager.listAgents(), [
    { status: 'idle', lastRunStatus: 'failed', lastOutput: 'Your key was refused.' },
  ])
})

test('a team goes on by itself after a night without network, key or credit, and what came meanwhile may come again', async (t) => {
  const reasons = [
    'Connection error.: getaddrinfo ENOTFOUND api',
    '401: Incorrect API key',
    "You've hit your 5-hour limit · resets 3am",
    "Claude Code's service is down or overloaded.",
  ]
  // The reason is picked by the number of runs so far, so that runs in a row meet different
  // causes. With `error` the call rejects, while `unanswered` in the test above lets it resolve.
  const office = createTestManager(t, () => ({ output: 'Error', error: reasons[office.runs.length % 4]! }))
  office.store({ id: 'ann' })
  const { manager } = office
  await manager.loadAll()
  for (const _ of reasons) {
    await assert.rejects(manager.executeAgent('ann', 'File it', { source: 'agent_message', dedupeKey: 'bill' }))
  }
  assert.partialDeepStrictEqual(manager.listAgents(), [{ status: 'idle', lastRunStatus: 'failed' }])

  // The first attempt after which there is no further one: 5 means four retries, 1 means none. A
  // scheduled run outlasts a lost network longer than a 503, a direct one is not repeated, and the
  // words "try again" in the 413 do not earn a retry.
  const attemptsOf = (source: 'cron' | 'direct', error: string) =>
    [1, 2, 3, 4, 5].find((attempt) => !shouldRetryRun(source, attempt, error))
  const attempts = [attemptsOf('cron', reasons[0]!), attemptsOf('cron', '503'), attemptsOf('direct', reasons[0]!)]
  assert.deepEqual([...attempts, attemptsOf('cron', '413: Adjust your input and try again')], [5, 2, 1, 1])
})

test('what several write to an agent that is at work is read in one run', async (t) => {
  const first = Promise.withResolvers<object>()
  const office = createTestManager(t, ({ task }) => (task === 'first' ? first.promise : { output: 'ok' }))
  office.store({ id: 'ann' })
  const { manager } = office
  await manager.loadAll()
  // Not awaited: it stays at work until `first` is resolved, so that the three messages find the
  // agent busy and have to queue.
  manager.executeAgent('ann', 'first')
  const wakes = ['Task from Bob', 'Message from Cat', 'Message from Dan'].map((task) =>
    manager.executeAgent('ann', task, { source: 'agent_message' }),
  )
  first.resolve({ output: 'ok' })
  // All three promises settle although only one run was made for them. It carries the text of the
  // message that came first.
  await Promise.all(wakes)
  assert.deepEqual(
    office.runs.map(({ task }) => task),
    ['first', 'Task from Bob'],
  )
})

test('an agent that is slower than its schedule does not collect runs', async (t) => {
  const first = Promise.withResolvers<object>()
  const office = createTestManager(t, ({ task }) => (task === 'first' ? first.promise : { output: 'ok' }))
  office.store({ id: 'ann' })
  const { manager } = office
  await manager.loadAll()
  manager.executeAgent('ann', 'first')
  const ticks = [1, 2, 3].map((minute) => {
    // The ticks belong to three different minutes, yet only one of them may wait at a time.
    const dedupeKey = buildDedupeKey('ann', 'cron', '* * * * *', minute * 60_000, 60_000)
    return manager.executeAgent('ann', 'tick', { source: 'cron', dedupeKey })
  })
  // Check-ins merge by task: a, b and a again make two runs.
  const checkins = ['a', 'b', 'a'].map((taskId) =>
    manager.executeAgent('ann', 'check', { source: 'task_checkin', metadata: { taskCheckin: { taskId } } }),
  )
  first.resolve({ output: 'ok' })
  await Promise.all([...ticks, ...checkins])
  assert.deepEqual(
    office.runs.map(({ task }) => task),
    ['first', 'tick', 'check', 'check'],
  )
})

test('a run waits until the keys of the user can be read, or it would only say that there is none', async (t) => {
  const office = createTestManager(t, () => ({ output: 'Done' }))
  office.store({ id: 'ann' })
  const keys = Promise.withResolvers<void>()
  // Loading ends although the keys are still awaited; only the runs are held back, as the queued
  // job below shows.
  await office.manager.loadAll(keys.promise)
  const run = office.manager.executeAgent('ann', 'Dig', { source: 'webhook' })
  assert.equal(office.manager.agents.require('ann').queue.getQueuedCount(), 1)
  assert.equal(office.runs.length, 0)
  const answer = office.manager.userMessages.messageAgent('ann', 'Hi')
  keys.resolve()
  assert.equal((await run).output, 'Done')
  await answer
  assert.equal(office.pushed.filter(({ channel }) => channel === 'tarvio:agent-activity').length, 1)
})

test('an agent that was paused after failures does not begin with all that waits for it when the app starts', async (t) => {
  const office = createTestManager(t, () => ({ output: 'Done' }))
  // The index serves as the time of queueing, so "one" is older than "two".
  const jobs = ['one', 'two'].map((task, enqueuedAt) => ({ id: task, task, enqueuedAt, source: 'webhook' }))
  office.store({ id: 'ann', status: 'paused' }, { 'run-queue.json': { jobs } })
  office.store({ id: 'bob' }, { 'run-queue.json': { jobs } })
  await office.manager.loadAll()
  // Both are bob's. Had ann begun by herself, her runs would stand among them in the list below.
  while (office.runs.length < 2) await nextTurn()
  // A new request gets the paused agent going again, and what has waited longer is done first.
  await office.manager.executeAgent('ann', 'three')
  assert.deepEqual(
    office.runs.map(({ agentId, task }) => `${agentId} ${task}`),
    ['bob one', 'bob two', 'ann one', 'ann two', 'ann three'],
  )
})

test('an agent that works after another and then writes to it does not keep both at work for ever', async (t) => {
  // `manager` is declared further down, which works because this callback first runs after that
  // line.
  const office = createTestManager(t, async ({ agentId }) => {
    const message = { senderId: 'bob', recipientName: 'ann', text: 'Better', waitForReply: false, chainDepth: 1 }
    if (agentId === 'bob') await manager.peerMessages.deliverPeerMessage(message)
    return { output: 'Done' }
  })
  const config = { upstreamAgentIds: ['ann'] }
  office.store({ id: 'ann' })
  office.store({ id: 'bob', triggers: [{ id: 't', type: 'agent_completion', enabled: true, config }] })
  const { manager } = office
  await manager.loadAll()
  await manager.executeAgent('ann', 'Write')
  // Nobody holds the promises of the runs that follow, so the test gives them many turns, enough
  // for a chain without end to pass eleven.
  for (let turn = 0; turn < 500; turn++) await nextTurn()
  assert.equal(office.runs.length, 11)
})

test('agents that mention each other in all they say come to an end', async (t) => {
  const end = Promise.withResolvers<string>()
  const office = createTestManager(t, ({ agentId }) => {
    const mentioned = agentId === 'ann' ? 'bob' : 'ann'
    // A message of its own for each mention, so that no wake counts as a repeat of an earlier one.
    const channelContext = { channelId: 'c', channelName: 'c', messageId: `${office.runs.length}` }
    const wakes = new AgentWakes(manager.agents.require(mentioned), { ...manager, now: Date.now, log: end.resolve })
    // Called while the run is still active, since the count of mentions is read from the active
    // run of `mentionedBy`.
    wakes.wakeAgent(mentioned, 'Thank you!', { source: 'channel_mention', channelContext, mentionedBy: agentId })
    return { output: '' }
  })
  const { manager } = office
  for (const id of ['ann', 'bob']) office.store({ id })
  await manager.loadAll()
  await manager.executeAgent('ann', 'Thank Bob')
  assert.match(await end.promise, /not woken/)
  // The first run comes from no mention and counts 0, so the 101st carries 100. Its own mention
  // would be number 101, above the limit of 100, and is only logged.
  assert.equal(office.runs.length, 101)
})
