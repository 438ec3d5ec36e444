/*
 * Checks an agent manager from the outside, from creating, running, stopping and deleting agents
 * to crashes, account switches and sync. A test gets its own office from createTestManager, with a
 * callback that plays the part of the run and, where needed, fakes for the services around it.
 * Agents put in with store must be on disk before loadAll reads them. Work then goes in through
 * executeAgent, and the outcome is read from what the caller hears, the runs the callback saw, the
 * ledger, the files and the messages pushed out. Runs overlap with the test, so promises and
 * polling fix the moment at which it steps in.
 */
import assert from 'node:assert/strict'
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { providerEntry } from '../../../test/fakes/model-providers.ts'
import type { AgentSyncRow } from '../../../window-bridge/sync.ts'
import { buildContinuityMemorySection } from '../../memory/agents/index.ts'
import { defaultAgentPermissions } from '../agent-permissions.ts'
import { createTestManager, type ScriptedRun } from './manager-fixture.ts'
import type { ManagerServices } from './manager-parts.ts'
import type { RunJobOptions } from './queue/run-job.ts'
import { createBudget } from './record/agent-defaults.ts'
import { noteOnUpdate } from './record/loose-requests.ts'
import type { AgentTriggers } from './triggers/agent-triggers.ts'

/**
 * Work that the user asks for in person. The combination matters: further down it gets a paused
 * agent going again, while requestedBy 'user' with the source 'a2a' does not.
 */
const user: RunJobOptions = { source: 'direct', requestedBy: 'user' }
/**
 * A run that is still at work for as long as the test lasts. Only stopping, deleting or unloading
 * can give its caller an answer.
 */
const never = () => new Promise<never>(() => {})
/**
 * Gives the event loop a turn between two looks at the condition, so that pending callbacks and
 * file work can go on. It has no time limit: a condition that never comes true hangs the test
 * instead of failing it.
 */
const settled = async (until: () => boolean) => {
  while (!until()) await nextTurn()
}

test('a new agent runs: the pages see it work and rest, and a line of it stays', async (t) => {
  const office = createTestManager(t, () => ({ output: 'Watered.', tokensUsed: 5 }))
  const { manager } = office
  await manager.loadAll()
  const [one, two] = await Promise.all([
    manager.records.createAgent({ name: 'Chief Technology', role: 'Builds', model: 'gpt-5.4' }),
    manager.records.createAgent({ name: 'Chief Technology', role: 'Builds', schedule: '0 9 * * *' }),
  ])
  // Both were created at the same time under the same name. With equal ids they would share one
  // folder, and one config would overwrite the other.
  assert.notEqual(one.id, two.id)
  assert.partialDeepStrictEqual(one, { agentRole: 'cto', isManager: true, status: 'created', promptToFollow: 'Builds' })
  // The schedule given at creation is kept on disk as the cron expression of the first trigger.
  assert.equal(office.read(two.id, 'config.json').triggers[0].config.expression, '0 9 * * *')

  const { output } = await manager.executeAgent(one.id, 'Water the garden', user)
  assert.equal(output, 'Watered.')
  // The answer reaches the caller without any promise that the agent is already shown at rest, so
  // the test waits for that before it looks at what was pushed.
  await settled(() => manager.listAgents()[0]?.runState === 'idle')
  // Takes the status of the first listed agent from each update; slice copes with an update that
  // lists nobody. The Set below drops repeats but keeps the order of first appearance, so created,
  // created, running, idle, idle counts as created, running, idle.
  const seen = office.pushed.flatMap(({ channel, args }) =>
    channel === 'tarvio:agent-status-update'
      ? (args[0] as { status: string }[]).slice(0, 1).map(({ status }) => status)
      : [],
  )
  assert.deepEqual([...new Set(seen)], ['created', 'running', 'idle'])
  assert.partialDeepStrictEqual(office.ledger(one.id), [{ status: 'completed', outputPreview: 'Watered.' }])
})

test('an agent whose model nobody has chosen works with whatever the user has connected by then', async (t) => {
  // The fakes read this one array at every call. Pushing to it, emptying it or changing an entry
  // is therefore how the test connects and disconnects providers while the manager lives.
  const providers: ReturnType<ManagerServices['providerManager']['listProviders']> = []
  const hasModel = (model: string) => providers.some(({ models }) => models.includes(model))
  const { manager } = createTestManager(t, () => ({ output: 'Watered.' }), {
    providerManager: { hasModel, isCustomApiModel: hasModel, listProviders: () => providers },
    signIns: { mayRun: () => false },
  })
  await manager.loadAll()
  const ann = await manager.records.createAgent({ name: 'Ann', role: 'Waters' })
  // Creating an agent works without any provider; only running it is refused. The agent takes up
  // its model once a run finds one, which the two assertions after the push show.
  await assert.rejects(manager.executeAgent(ann.id, 'Water the garden', user), /No connected AI provider/)
  providers.push(providerEntry({ id: 'custom-api:home', baseURL: 'http://127.0.0.1:1', models: ['mine'] }))
  assert.equal((await manager.executeAgent(ann.id, 'Water the garden', user)).output, 'Watered.')
  assert.partialDeepStrictEqual(manager.listAgents()[0], { model: 'mine', adapterType: 'openai_inprocess' })

  const bob = await manager.records.createAgent({ name: 'Bob', role: 'Prunes' })
  // Makes a run first and reads the model afterwards, so it tells what that run settled on. It
  // rejects when the run does.
  const modelOfRun = async () => {
    await manager.executeAgent(bob.id, 'Prune the roses', user)
    return manager.getAgentConfig(bob.id)?.model
  }
  // A provider whose sign-in failed is still used while it is the only one. As soon as another is
  // connected the run moves to 'other', and it goes back to 'mine' when the sign-in works again.
  providers[0]!.authFailed = true
  assert.equal(await modelOfRun(), 'mine', 'there is no other yet')
  providers.push(providerEntry({ id: 'custom-api:new', baseURL: 'http://127.0.0.1:1', models: ['other'] }))
  assert.equal(await modelOfRun(), 'other')
  // The switch to 'other' is a stopgap of this device. The row for syncing keeps 'mine', or the
  // stopgap would replace the choice on the other computers.
  assert.equal(manager.records.getSyncRow(bob.id)?.model, 'mine', 'the user may have chosen it on another computer')
  providers[0]!.authFailed = false
  assert.equal(await modelOfRun(), 'mine')
  // Empties the array in place, since the fakes hold on to this very array, and keeps the entries
  // so that they can be put back below.
  const known = providers.splice(0)
  await assert.rejects(modelOfRun(), /No connected AI provider/)
  assert.match(`${manager.listAgents()[1]?.lastOutput}`, /No connected AI provider/, 'nothing of an earlier run')
  providers.push(...known)

  // No connected provider lists 'opus'. The change is accepted all the same, and the note says
  // that the agent can't work with it yet. The pattern also pins the leading space of the note.
  const wish = { model: 'opus' }
  manager.records.updateAgent(bob.id, wish)
  assert.match(noteOnUpdate(wish, bob.id, manager), /^ It can't work with .* yet/)
})

// Both fakes look at plans and hasKey when they are called, so each new agent meets the situation
// of that moment: a key alone gives openai_inprocess, a codex plan without a key gives
// codex_local, and with both plans claude_local comes first.
test('a new agent runs on a plan that the user has, else with their key', async (t) => {
  const plans: string[] = []
  let hasKey = true
  const office = createTestManager(t, () => ({ output: 'ok' }), {
    providerManager: { hasModel: () => hasKey, isCustomApiModel: () => hasKey, listProviders: () => [] },
    signIns: { mayRun: (cli) => plans.includes(cli) },
  })
  const make = async () => (await office.manager.records.createAgent({ name: 'Ada', role: 'Writes' })).adapterType
  assert.equal(await make(), 'openai_inprocess')
  hasKey = false
  plans.push('codex')
  assert.equal(await make(), 'codex_local')
  plans.push('claude')
  assert.equal(await make(), 'claude_local')
})

test('what fails for a passing reason is tried again, and three failures in a row pause the agent', async (t) => {
  let failures = 2
  // The counter is compared before it is lowered: 2 and 1 give the error, 0 gives 'ok'. The
  // webhook job thus needs three tries, which is the number of runs expected below.
  const office = createTestManager(t, () =>
    failures-- > 0 ? { output: 'Error', error: '503 overloaded' } : { output: 'ok' },
  )
  office.store({ id: 'ann' })
  const { manager } = office
  await manager.loadAll()
  const webhook: RunJobOptions = { source: 'webhook', dedupeKey: 'one' }
  // Two calls with the same dedupeKey, made while neither is done, share one job and both get its
  // answer. A call with that key after the job has ended is turned away as a duplicate, without a
  // run.
  const answers = await Promise.all([
    manager.executeAgent('ann', 'go', webhook),
    manager.executeAgent('ann', 'go', webhook),
  ])
  assert.deepEqual(
    answers.map(({ output }) => output),
    ['ok', 'ok'],
  )
  assert.equal(office.runs.length, 3)
  assert.equal((await manager.executeAgent('ann', 'go', webhook)).output, 'Duplicate wake suppressed.')

  // Enough failures for the two runs here and the third one below to end in an error. The success
  // before them does not count towards the three in a row.
  failures = 9
  for (const _ of [1, 2]) await assert.rejects(manager.executeAgent('ann', 'x', user), /503/)
  const last = manager.executeAgent('ann', 'x', { source: 'peer_message' })
  // Has to be queued before the third failure comes, so it must not wait for the line above. It
  // shows that a job already in the queue is answered when the agent is paused; its promise
  // resolves with a text and does not reject.
  const waiting = manager.executeAgent('ann', 'y', { source: 'peer_message' })
  await assert.rejects(last, /503/)
  assert.equal((await waiting).output, 'Agent is paused.')
  assert.equal(manager.getAgentConfig('ann')?.status, 'paused')
  assert.match(office.ledger('ann').at(-1)?.error ?? '', /^Auto-paused after 3 consecutive failures: 503/)

  // From here a run would succeed, so what holds the agent back is the pause alone. Neither a
  // schedule nor another agent that passes on a user's wish lifts it; the direct request at the
  // end does.
  failures = 0
  assert.equal((await manager.executeAgent('ann', 'x', { source: 'cron' })).output, 'Agent is paused.')
  assert.equal(
    (await manager.executeAgent('ann', 'x', { source: 'a2a', requestedBy: 'user' })).output,
    'Agent is paused.',
  )
  assert.equal((await manager.executeAgent('ann', 'x', user)).output, 'ok')
  await settled(() => office.runs.at(-1)?.task === 'x')
})

test('Stop ends the run, keeps the agent stopped and answers those who wait', async (t) => {
  // Only 'long' hangs. The other two would answer at once if they got a turn, so the single run
  // awaited below proves that they are waiting behind it.
  const office = createTestManager(t, ({ task }) => (task === 'long' ? never() : { output: 'ok' }))
  office.store({ id: 'ann' })
  const { manager } = office
  await manager.loadAll()
  const callers = ['long', 'next', 'last'].map((task) => manager.executeAgent('ann', task))
  await settled(() => office.runs.length === 1)
  manager.stopAgent('ann')
  // Stopping resolves the callers instead of rejecting them. wasStopped is true for all three, and
  // the text tells the run that was under way from those that had not begun. Each of them also
  // leaves a blocked entry in the ledger.
  const results = (await Promise.all(callers)).map(({ output, wasStopped }) => [output, wasStopped])
  const stopped = ['Agent stopped by user.', true]
  assert.deepEqual(results, [['Agent was stopped during execution.', true], stopped, stopped])
  assert.equal(office.read('ann', 'config.json').status, 'stopped')
  assert.deepEqual(
    office.ledger('ann').map(({ status }) => status),
    ['blocked', 'blocked', 'blocked'],
  )

  // Started again at once, while the old run is still ending.
  manager.executeAgent('ann', 'long')
  await settled(() => office.runs.length === 2)
  manager.stopAgent('ann')
  // The scripted promise of 'long' never settles, not even after the stop. This run can only come
  // about if the queue lets go of a stopped run without waiting for its end.
  assert.equal((await manager.executeAgent('ann', 'again', user)).output, 'ok')
})

test('the schedule of a stopped agent begins again when the user wants it to work, also after others have woken it', async (t) => {
  const schedules: string[] = []
  // Whatever method is asked for, the proxy hands out a function that does nothing except note the
  // id for startCron. The manager can thus call any trigger method without the test having to list
  // them.
  const agentTriggers = new Proxy(
    {},
    {
      get: (_, name) => (id: string) => {
        if (name === 'startCron') schedules.push(id)
      },
    },
  ) as AgentTriggers
  const office = createTestManager(
    t,
    () => ({ output: 'ok' }),
    {},
    () => ({ agentTriggers }),
  )
  office.store({ id: 'ann', schedule: '0 9 * * *' })
  const { manager } = office
  await manager.loadAll()
  manager.stopAgent('ann')
  await manager.executeAgent('ann', 'look', { source: 'channel_mention' })
  // The one entry comes from loadAll. The mention did get a run out of the stopped agent, but it
  // must not bring the schedule back.
  assert.deepEqual(schedules, ['ann'])
  // Runs twice because only the first request has a stopped schedule to start again. A second
  // start would show up as a third entry.
  for (const _ of [1, 2]) await manager.executeAgent('ann', 'work', user)
  assert.deepEqual(schedules, ['ann', 'ann'])
})

test('what an agent has written is delivered to nobody when it is stopped while that is judged', async (t) => {
  // Two gates around the judging: the first tells the test that it has begun, the second keeps it
  // open until the test gives the verdict. The stop falls exactly between them, when the output
  // exists but has not been delivered.
  const judging = Promise.withResolvers<void>()
  const verdict = Promise.withResolvers<string>()
  const routed: unknown[] = []
  const office = createTestManager(t, () => ({ output: 'A draft' }), {
    outputVerification: {
      verifyRunOutput() {
        judging.resolve()
        return verdict.promise
      },
    } as unknown as ManagerServices['outputVerification'],
    agentDeliveries: {
      countByAgent: () => 0,
      routeCompletedAgentOutput: async (...output: unknown[]) => void routed.push(output),
    } as unknown as ManagerServices['agentDeliveries'],
  })
  office.store({ id: 'ann', verificationPrompt: 'No drafts' })
  const { manager } = office
  await manager.loadAll()
  const run = manager.executeAgent('ann', 'write')
  await judging.promise
  manager.stopAgent('ann')
  verdict.resolve('A draft')
  await run
  assert.deepEqual(routed, [])
})

test('a manager that was stopped hands out no more, also when it has been started again meanwhile', async (t) => {
  // All workers share this one promise, so they stay busy together and are let go together. The
  // boss itself never finishes, and the result of its handing out reaches the test through
  // outcomes.
  const answers = Promise.withResolvers<object>()
  const outcomes = Promise.withResolvers<{ status: string }[]>()
  const workers = Array.from({ length: 6 }, (_, index) => ({ agentId: `w${index}`, task: 'work' }))
  const office = createTestManager(t, ({ agentId, task }) => {
    if (agentId !== 'boss') return answers.promise
    if (task === 'hand out') outcomes.resolve(office.manager.executeParallel('boss', workers))
    return never()
  })
  for (const id of ['boss', ...workers.map(({ agentId }) => agentId)]) office.store({ id, isManager: true })
  const { manager } = office
  await manager.loadAll()
  manager.executeAgent('boss', 'hand out')
  // Six runs are the boss and the first five workers. The sixth worker waits for a place, and that
  // is the one that must not be started after the stop.
  await settled(() => office.runs.length === 6)
  manager.stopAgent('boss')
  // Puts the boss to work again before the workers answer. It is not enough, then, to ask whether
  // the boss is running now; the handing out must know that the run it belongs to was stopped.
  manager.executeAgent('boss', 'something else')
  await settled(() => office.runs.length === 7)
  answers.resolve({})
  // Outcomes keep the order of the tasks, so the last one belongs to w5, the worker that was still
  // waiting.
  assert.equal((await outcomes.promise).at(-1)?.status, 'rejected')
})

test('a run that still waits when its deliberation is stopped is not made', async (t) => {
  const underWay = new Set(['pricing', 'hiring'])
  const channelDeliberationEngine = { isUnderWay: (sessionId: string) => underWay.has(sessionId) }
  const office = createTestManager(
    t,
    ({ task }) => ({ output: task }),
    {},
    () => ({ channelDeliberationEngine }),
  )
  office.store({ id: 'ann' })
  await office.manager.loadAll()
  // Uses the session id as the task too, and the callback returns the task as output, so the
  // outputs below tell which deliberation was run.
  const deliberate = (deliberationSessionId: string) => {
    const channelContext = { channelId: 'c', messageId: 'm', channelName: 'main', deliberationSessionId }
    return office.manager.executeAgent('ann', deliberationSessionId, {
      source: 'channel_deliberation',
      metadata: { channelContext },
    })
  }
  const runs = [office.manager.executeAgent('ann', 'first'), deliberate('pricing'), deliberate('hiring')]
  // Happens in the same turn in which the three were requested, while 'first' holds the agent.
  // Whether a deliberation is still under way must be asked when its job gets its turn, not when
  // it is queued: 'pricing' was fine at that time.
  underWay.delete('pricing')
  const outputs = (await Promise.all(runs)).map(({ output }) => output)
  assert.deepEqual(outputs, ['first', 'The deliberation has ended or is paused.', 'hiring'])
  assert.equal(office.runs.length, 2)
})

test('agents that wait for others run when those have ended, up to five in a row', async (t) => {
  const office = createTestManager(t, ({ agentId }) => ({ output: `by ${agentId}` }))
  const ids = ['a', 'b', 'c', 'd', 'e', 'f', 'g']
  for (const [index, id] of ids.entries()) {
    // ids.at(-1) is the last id, so 'a' waits for 'g' and the seven form a ring. Without a limit
    // on the depth, one run would go round for ever.
    const config = { upstreamAgentIds: [ids.at(index - 1)] }
    // The null stands for a damaged entry in a stored config. It must be passed over without
    // losing the valid trigger behind it.
    const triggers = [null as never, { id: 't', type: 'agent_completion' as const, enabled: true, config }]
    office.store({ id, triggers })
  }
  // Waits for 'a' just as 'b' does, but must not be woken, as it is stopped. It is missing from
  // the runs below.
  office.store({ id: 'stopped', status: 'stopped', triggers: office.read('b', 'config.json').triggers })
  const { manager } = office
  await manager.loadAll()
  await manager.executeAgent('a', 'begin')
  await settled(() => office.logged.some((line) => line.includes('depth cap')))
  // 'a' begins at depth 0 and 'f' runs at depth 5. 'g' would be the sixth in the chain and is held
  // back, which the awaited log line reports.
  assert.deepEqual(
    office.runs.map(({ agentId }) => agentId),
    ['a', 'b', 'c', 'd', 'e', 'f'],
  )
  const { options, task } = office.runs[1]!
  assert.equal(task, 'wake-on-completion of a')
  assert.partialDeepStrictEqual(options, { upstreamFinalReply: 'by a', upstreamStatus: 'completed', wakeChainDepth: 1 })
  assert.equal(manager.upstreamRuns.getRun(options.upstreamRunId!, 'a')?.finalReply, 'by a')
})

test('an account that is left gets nothing of the next one, and its run starts again when it is back', async (t) => {
  // Each run puts its own resolve in here, so finish only reaches the latest run. That is why the
  // test waits for the next run to appear before it calls finish again.
  let finish: (result: object) => void = () => {}
  const office = createTestManager(t, () => new Promise((resolve) => (finish = resolve)))
  office.store({ id: 'ann' })
  const { manager, account } = office
  await manager.loadAll()
  manager.executeAgent('ann', 'first')
  const queued = manager.executeAgent('ann', 'second')
  // These two wait behind 'first' like the one above, but they are of a kind that outlasts the
  // unloading. 'second' is not: its caller is told of the interruption.
  void manager.executeAgent('ann', 'decide', { source: 'review_request' })
  void manager.executeAgent('ann', 'How many?', { source: 'agent_message', requestedBy: 'user' })
  await settled(() => office.runs.length === 1)
  manager.unloadForProfileSwitch()
  assert.equal((await queued).output, 'Application shutdown interrupted the run.')

  const left = account.folder
  account.folder = `${left}/other`
  await manager.reloadForCurrentProfile()
  // Ends the run of the account that was left, while the other one is loaded. Neither an agent nor
  // a file may turn up in the other account's folder.
  finish({ output: 'late' })
  await nextTurn()
  assert.deepEqual([manager.listAgents(), readdirSync(office.locate())], [[], []])
  manager.unloadForProfileSwitch()

  account.folder = left
  // What the queue file holds after the first unloading: 'first' still counts as running and will
  // be started again, 'second' was answered and is closed, and the other two keep their places.
  // The runs after the return follow from this.
  assert.deepEqual(
    office.read('ann', 'run-queue.json').jobs.map(({ status }: { status: string }) => status),
    ['running', 'blocked', 'queued', 'queued'],
  )
  await manager.reloadForCurrentProfile()
  await settled(() => office.runs.length === 2)
  finish({ output: 'ok' })
  await settled(() => office.runs.length === 3)
  finish({ output: 'ok' })
  await settled(() => office.runs.length === 4)
  assert.deepEqual(
    office.runs.slice(1).map(({ task }) => task),
    ['first', 'decide', 'How many?'],
  )
})

test('an answer that was there when the app ended is delivered at the next start, and not worked out again', async (t) => {
  const routed: string[] = []
  // Reports its answer through onAnswered but never ends, as when the app is quit during work that
  // follows the answer. From that call on the answer must be kept on disk.
  const learnForEver = ({ options }: ScriptedRun) => {
    options.onAnswered?.({ output: 'Watered.', tokensUsed: 5 })
    return never()
  }
  const office = createTestManager(t, learnForEver, {
    agentDeliveries: {
      countByAgent: () => 0,
      routeCompletedAgentOutput: async (_config, _task, output) => void routed.push(output),
      ensureReviewRequestMadeDecision: async () => {},
    } as Partial<ManagerServices['agentDeliveries']> as ManagerServices['agentDeliveries'],
  })
  office.store({ id: 'ann' })
  const { manager } = office
  await manager.loadAll()
  manager.executeAgent('ann', 'water')
  await settled(() => office.runs.length === 1)
  // Has to be read before the unloading, while the run is still active. The ledger entry written
  // after the restart must carry this time and not that of the restart.
  const startedAt = manager.agents.get('ann')?.queue.getActiveRun()?.startedAt
  manager.unloadForProfileSwitch()
  await manager.reloadForCurrentProfile()
  await settled(() => office.ledger('ann').length === 1)
  // Still one run, and one delivery: the kept answer was used and the task was not done twice.
  assert.deepEqual([office.runs.length, routed], [1, ['Watered.']])
  assert.partialDeepStrictEqual(office.ledger('ann'), [{ status: 'completed', outputPreview: 'Watered.', startedAt }])
})

test('after a crash, agents rest, and a second instance beside the first leaves all as it is', async (t) => {
  const office = createTestManager(t, () => ({ output: 'ok' }))
  const job = { id: 'run-1', task: 'x', source: 'cron', status: 'running', enqueuedAt: 1, attemptCount: 1 }
  const files = {
    'run-queue.json': { jobs: [job] },
    'run-state.json': { state: 'running', queuedJobs: 0, updatedAt: 1 },
  }
  // Both agents have the same interrupted job; they differ only in the status in their config.
  // 'ran' was marked as running, so its job is cleared as failed. 'idle' was not, so its job is
  // run again.
  office.store({ id: 'ran', status: 'running' }, files)
  office.store({ id: 'idle' }, files)
  // This manager does not hold the single instance, and the next line points it at the same
  // folder. It must neither run the jobs nor tidy up after a crash, because the first instance may
  // be working on them.
  const second = createTestManager(t, never, { holdSingleInstance: () => false })
  second.account.folder = office.account.folder
  await second.manager.loadAll()
  second.manager.shutdown()
  assert.deepEqual([second.runs.length, office.read('ran', 'config.json').status], [0, 'running'])
  assert.equal(office.read('idle', 'run-queue.json').jobs[0].status, 'running')

  await office.manager.loadAll()
  await settled(() => office.runs.length === 1 && office.ledger('idle').length === 1)
  assert.equal(office.runs[0]?.agentId, 'idle')
  assert.partialDeepStrictEqual(office.read('ran', 'run-queue.json').jobs, [
    { status: 'blocked', error: 'Cleared after crash recovery' },
  ])
  await settled(() => existsSync(office.locate('ran', 'memory/continuity-ledger.md')))
  const notes = readFileSync(office.locate('ran', 'memory/continuity-ledger.md'), 'utf8')
  assert.match(notes, /Status: failed\s+Task \/ trigger:\s+x\s/, 'the agent knows what it may be asked to retry')
  // Agents come in the order idle, ran, although they were stored the other way round. The failed
  // last run belongs to 'ran', which is at rest and not left as running.
  assert.partialDeepStrictEqual(office.manager.listAgents(), [
    { runState: 'idle' },
    { runState: 'idle', status: 'idle', lastRunStatus: 'failed' },
  ])
})

test('an earlier agent for whom nobody had chosen tools reaches the connected services, and no other', async (t) => {
  const office = createTestManager(t, () => ({}))
  const permissions = defaultAgentPermissions('general', false, 'Reads web pages')
  // Three near-identical agents. 'ann' has both the expected spawnedByName and the three tools in
  // one exact order. 'bob' has the same tools in another order and 'cleo' another spawnedByName,
  // and either difference is enough to leave the tools alone.
  const store = (id: string, spawnedByName: string, ...allow: string[]) =>
    office.store({ id, permissions, spawnedByName, tools: { allow, deny: [], requireApproval: [] } })
  store('ann', 'Tarvio', 'notify_user', 'message_main', 'network_fetch')
  store('bob', 'Tarvio', 'network_fetch', 'notify_user', 'message_main') // it was to have no other
  store('cleo', 'Imported from Tarvio', 'notify_user', 'message_main', 'network_fetch')
  await office.manager.loadAll()
  const has = (id: string) => office.manager.getAgentConfig(id)!.tools.allow.includes('connector_api')
  assert.deepEqual(['ann', 'bob', 'cleo'].map(has), [true, false, false])
})

test('only what changes is written at a start; damaged folders, copies and strange ids do no harm', async (t) => {
  const office = createTestManager(t, () => ({}))
  // A text where a list belongs, which the types would not allow, hence the parsing. Loading turns
  // it into a list, fills in the missing ones and writes the result back.
  office.store({ id: 'ann', tools: JSON.parse('{ "allow": "file_read" }') })
  await office.manager.loadAll()
  assert.deepEqual(office.read('ann', 'config.json').tools, { allow: ['file_read'], deny: [], requireApproval: [] })
  // Taken after the repair has been written. The next start finds nothing to change, so the time
  // of the file must stay the same.
  const { mtimeMs } = statSync(office.locate('ann', 'config.json'))
  // The copy still has the id 'ann' inside. It must not show up as a second agent, nor is it
  // counted among the five unreadable ones below.
  cpSync(office.locate('ann'), office.locate('Ann copy'), { recursive: true })
  // Five configs that can't be used: no content, a list instead of an object, JSON that breaks
  // off, an id that leads out of the folder and an empty id. The two plain files written after
  // them are not agents and are not reported.
  for (const [id, text] of Object.entries({
    empty: '',
    list: '[]',
    cut: '{"id"',
    out: '{"id":".."}',
    none: '{"id":""}',
  })) {
    mkdirSync(office.locate(id))
    writeFileSync(office.locate(id, 'config.json'), text)
  }
  for (const file of ['sections.json', 'notes']) writeFileSync(office.locate(file), '[]')
  const manager = await office.restart()
  assert.deepEqual(manager.listAgentsLite(), [{ id: 'ann', name: 'ann' }])
  assert.equal(statSync(office.locate('ann', 'config.json')).mtimeMs, mtimeMs)
  assert.equal(office.logged.filter((line) => line.startsWith('Failed to load agent')).length, 5)
  assert.equal(manager.agents.unreadable.size, 5)
  // A row from the cloud would normally create an agent that is not loaded. Here it is declined,
  // since applying it would overwrite a file whose content may still be wanted.
  assert.equal(manager.records.applyAgentFromCloud({ agent_id: 'cut', updated_at: 9 }).applied, false)
  assert.equal(readFileSync(office.locate('cut', 'config.json'), 'utf8'), '{"id"', 'it may still be mended')

  // Joined to the agents folder, these ids would name the folder itself, its parent, a plain file
  // or a path below. Deleting by them must leave everything in place.
  for (const id of ['', '.', '..', 'sections.json', 'a/b', '../agents']) manager.deleteAgent(id)
  assert.equal(manager.records.applyAgentFromCloud({ agent_id: '../out', updated_at: 9 }).ok, false)
  assert.ok(office.exists('sections.json') && office.exists('ann', 'config.json'))
  // A last line that broke off, without a newline at its end, as a crash can leave it. The entry
  // of the next run must still be readable, and the broken line does not count as one.
  appendFileSync(office.locate('ann', 'run-ledger.jsonl'), '{"runId":"ä')
  await manager.executeAgent('ann', 'x')
  assert.equal(office.ledger('ann').length, 1)
})

test('a change that can not be written, as on a full disk, is told and taken back', async (t) => {
  const office = createTestManager(t, () => ({ output: 'ok' }))
  office.store({ id: 'ann', goal: 'Roses' })
  const { manager } = office
  await manager.loadAll()
  // A folder in the place of config.json makes the write fail without the need for a full disk.
  const file = join(manager.agents.require('ann').agentDir, 'config.json')
  rmSync(file)
  mkdirSync(file)
  assert.throws(() => manager.records.updateAgent('ann', { goal: 'Tulips' }))
  assert.throws(() => manager.records.setAgentAsManager('ann', true))
  // Both changes were undone in memory as well. Otherwise the pages would show a goal that is lost
  // at the next start.
  assert.partialDeepStrictEqual(manager.listAgents()[0], { goal: 'Roses', isManager: false })
  rmSync(file, { recursive: true })
  // Returns the names of the fields that changed, once the way is free again.
  assert.deepEqual(manager.records.updateAgent('ann', { goal: 'Tulips' }), ['goal'])
  assert.equal(office.read('ann', 'config.json').goal, 'Tulips')
})

test('a deleted agent is gone at once, also in the middle of a run, and its callers hear of it', async (t) => {
  const office = createTestManager(t, never)
  office.store({ id: 'ann' })
  const { manager } = office
  await manager.loadAll()
  const run = manager.executeAgent('ann', 'x')
  await settled(() => office.runs.length === 1)
  manager.deleteAgent('ann')
  assert.equal((await run).output, 'Agent was deleted.')
  // Gives the interrupted run a chance to finish its last steps. None of them may bring the
  // deleted folder back.
  await nextTurn()
  assert.equal(office.exists('ann'), false)
  const deletions = office.pushed.filter(({ channel }) => channel.startsWith('sync:'))
  assert.partialDeepStrictEqual(deletions, [{ args: [{ op: 'delete', agent: { agent_id: 'ann' } }] }])
})

test('the later change wins between this device and the cloud, and the agent works with it at once', async (t) => {
  const inChannels: string[] = []
  const channelSeeder = { onAgentCreated: (id: string) => void inChannels.push(id), onAgentDeleted() {} }
  const work = ({ config }: ScriptedRun) => ({ output: config.role })
  const office = createTestManager(t, work, {}, () => ({ channelSeeder }))
  office.store({ id: 'ann', goal: 'Eats', updatedAt: 5 })
  const { manager } = office
  await manager.loadAll()
  const { records } = manager
  // Has the same time as the stored agent, 5, and a tie goes to this device: the row is fine but
  // not applied. With 6 it is applied, and the null goal becomes an empty text.
  const row = { agent_id: 'ann', role: 'Cooks', updated_at: 5, config: '{"goal":null}' }
  assert.deepEqual(records.applyAgentFromCloud(row), { ok: true, applied: false })
  assert.notEqual(manager.listAgents()[0]?.role, 'Cooks')
  assert.deepEqual(records.applyAgentFromCloud({ ...row, updated_at: 6 }), { ok: true, applied: true })
  assert.partialDeepStrictEqual(manager.listAgents(), [{ role: 'Cooks', goal: '' }])
  assert.equal((await manager.executeAgent('ann', 'x')).output, 'Cooks')
  // Puts the local time about eleven and a half days ahead. If it were taken at its word, no
  // change from the cloud would get through until then, so the row with time 7 must still win.
  manager.getAgentConfig('ann')!.updatedAt = Date.now() + 1e9 // the clock was wrong
  assert.equal(records.applyAgentFromCloud({ ...row, updated_at: 7 }).applied, true)
  assert.equal(
    records.applyAgentFromCloud({ agent_id: 'new', role: 'Sings', model: 'gpt-5.5', updated_at: 1 }).applied,
    true,
  )
  assert.equal((await manager.executeAgent('new', 'x')).output, 'Sings')
  // The row said nothing of a budget, so the new agent got the default one.
  assert.equal(office.read('new', 'config.json').budget.perDayTokens, 200_000)
  assert.deepEqual(inChannels, ['new'])
  // Leaves a message in the inbox, to show that a deletion from the cloud clears it too. Deleting
  // 'gone', which was never here, is no error either.
  manager.tellUser('new', 'Shall I sing?')
  records.applyAgentFromCloud({ agent_id: 'new', deleted_at: 9 })
  assert.deepEqual(office.read('', 'user-inbox.json'), [])
  records.applyAgentFromCloud({ agent_id: 'gone', deleted_at: 9 })
  // Nothing has been pushed so far, although several rows were applied: what comes from the cloud
  // is not sent back to it.
  assert.deepEqual(
    [office.exists('new'), office.pushed.some(({ channel }) => channel.startsWith('sync:'))],
    [false, false],
  )
  // The first change made on this device. It carries the present time, so a row with time 8 is too
  // old to undo it, and it is the one change that is pushed.
  records.renameAgent('ann', 'Adelaide')
  assert.equal(records.applyAgentFromCloud({ ...row, name: 'Ann', updated_at: 8 }).applied, false)
  const pushes = office.pushed.filter(({ channel }) => channel === 'sync:push-agent')
  assert.partialDeepStrictEqual(pushes, [{ args: [{ op: 'update', agent: { name: 'Adelaide' } }] }])
})

test('a change on another computer counts at once, and leaves there what is missing here', async (t) => {
  const calls: string[] = []
  const note = (name: string) => (id: string) => void calls.push(`${name} ${id}`)
  const agentTriggers = {
    cancelCron: note('cancelCron'),
    startCron: note('startCron'),
    hasCron() {},
    registerTriggers() {},
  }
  const providerManager = {
    hasModel: (model: string) => model !== 'far-away',
    isCustomApiModel: () => false,
    listProviders: () => [{}] as never,
  }
  const office = createTestManager(t, never, { providerManager }, () => ({ agentTriggers: agentTriggers as never }))
  const tools = { allow: ['notify_user'], deny: [], requireApproval: [] }
  office.store({ id: 'ann', schedule: '0 9 * * *', updatedAt: 5, tools })
  const { manager } = office
  await manager.loadAll()
  // Forgets the calls that loading made, in place, because the fakes write to this array.
  calls.length = 0
  const row = { agent_id: 'ann', model: 'far-away', updated_at: 6 }
  // An empty schedule takes the old one away: the cron job is cancelled and no new one is started.
  manager.records.applyAgentFromCloud({ ...row, config: '{"schedule":"","adapterType":"openai_inprocess"}' })
  assert.deepEqual(calls, ['cancelCron ann'])
  const pushed = () =>
    (office.pushed.findLast(({ channel }) => channel === 'sync:push-agent')!.args[0] as { agent: AgentSyncRow }).agent
  // The model of the row can't be used here, so the agent works with another one. A change to a
  // different field must still push 'far-away', or this computer would undo the choice made on the
  // other. Only choosing a model here, as below, replaces it.
  manager.records.updateAgent('ann', { goal: 'Sings' })
  assert.notEqual(manager.getAgentConfig('ann')?.model, 'far-away')
  assert.equal(pushed().model, 'far-away')
  manager.records.updateAgent('ann', { model: 'gpt-5.5', adapterType: 'openai_inprocess' })
  assert.equal(pushed().model, 'gpt-5.5')
  const config = '{"adapterType":"of_a_newer_version"}'
  // The time must lie after the local changes just made, or the row would lose to them. An
  // adapterType unknown here is kept and passed on with the next push.
  manager.records.applyAgentFromCloud({ agent_id: 'ann', updated_at: Date.now() + 1, config })
  manager.records.updateAgent('ann', { goal: 'Dances' })
  assert.match(pushed().config!, /of_a_newer_version/)
  manager.getAgentConfig('ann')!.budget.perDayTokens = 900
  manager.records.updateAgent('ann', { goal: 'Rests' })
  // Applies the pushed row under a new id, as another computer would that has never seen the
  // agent. What the twin ends up with shows that the row carries the tools and the budget too.
  manager.records.applyAgentFromCloud({ ...pushed(), agent_id: 'twin' })
  assert.partialDeepStrictEqual(manager.getAgentConfig('twin'), { tools, budget: { perDayTokens: 900 } })
  manager.records.applyAgentFromCloud({ agent_id: 'eve', updated_at: 1, config: '{"schedule":"0 7 * * *"}' })
  assert.equal(calls.at(-1), 'startCron eve')
})

test('what an agent tells the user in any run also stands in the chat with it', async (t) => {
  const office = createTestManager(t, ({ tellUser }) => {
    tellUser('Shall I pay the duty?')
    return { output: 'Asked.' }
  })
  office.store({ id: 'ann' })
  await office.manager.loadAll()
  await office.manager.executeAgent('ann', 'Send the parcels', { source: 'cron' })
  // The chat holds only what was said to the user. Neither the task of the scheduled run nor its
  // output 'Asked.' appears in it.
  const chat = await office.manager.data.getTranscript('ann', { displayMode: 'chat' })
  assert.deepEqual(
    chat.map(({ role, content }) => [role, content]),
    [['assistant', 'Shall I pay the duty?']],
  )
})

test('the budget of an earlier day no longer holds an agent back', async (t) => {
  const office = createTestManager(t, () => ({ output: 'ok', tokensUsed: 1 }))
  // Nine of nine tokens are used. Whether that counts depends on lastResetDate alone, which is
  // compared by UTC date: with an old date the use is forgotten, with today's it blocks the run.
  const full = { perTurnTokens: 1, perSessionTokens: 1, perDayTokens: 9, tokensUsedToday: 9, tokensUsedSession: 0 }
  const today = new Date().toISOString().slice(0, 10)
  office.store({ id: 'ann', status: 'paused', budget: { ...full, lastResetDate: '2025-01-01' } })
  office.store({ id: 'bob', budget: { ...full, lastResetDate: today } })
  // A limit of null and no other fields must not be read as a budget that is spent; this agent
  // runs.
  office.store({ id: 'cleo', budget: JSON.parse('{ "perDayTokens": null }') })
  office.store({ id: 'dan', status: 'paused', budget: { ...full, lastResetDate: '2025-01-01' } })
  const withClaude = { adapterType: 'claude_local', model: 'claude-sonnet-4-6' } as const // which has no limit
  office.store({ id: 'eve', ...withClaude, budget: { ...full, lastResetDate: '2025-01-01' } })
  const { manager } = office
  await manager.loadAll()
  // Set after loading, so this pause has nothing to do with the budget. The new day sets its
  // tokens to zero but must not lift the pause, unlike that of 'dan', who was paused with a spent
  // budget.
  manager.getAgentConfig('eve')!.status = 'paused' // after failures
  assert.equal((await manager.executeAgent('ann', 'x', { source: 'cron' })).output, 'ok')
  assert.equal((await manager.executeAgent('cleo', 'x')).output, 'ok')
  assert.equal((await manager.executeAgent('bob', 'x')).output, 'Daily token budget exceeded. Agent paused.')
  assert.partialDeepStrictEqual(office.ledger('bob'), [{ status: 'blocked', error: 'Daily token budget exceeded.' }])
  await manager.userMessages.messageAgent('bob', 'Are you there?')
  const chat = await manager.data.getTranscript('bob', { displayMode: 'chat' })
  assert.deepEqual(
    chat.map(({ content }) => content),
    ['Are you there?', 'Daily token budget exceeded. Agent paused.'],
  )
  // The message is remembered although no run was made for it, so the agent will know of it when
  // it works again.
  assert.match(buildContinuityMemorySection(office.locate('bob'), ''), /Latest Messages .*\n- [\d-]+: Are you there\?/)
  // The gaps skip 'ann' and 'cleo', who have had their runs.
  const [, bob, , dan, eve] = manager.listAgents()
  assert.partialDeepStrictEqual(
    [bob, dan, eve],
    [
      { status: 'paused', tokensToday: 9 },
      { status: 'idle', tokensToday: 0 },
      { status: 'paused', tokensToday: 0 },
    ],
  )
})

test("a new file or a colleague's task that comes when the budget is spent waits for the next day, also when the app is quit by then", async (t) => {
  const office = createTestManager(t, () => ({ output: 'ok', tokensUsed: 1 }))
  const lastResetDate = new Date().toISOString().slice(0, 10)
  office.store({ id: 'ann', budget: { ...createBudget(0, 9), tokensUsedToday: 9, lastResetDate } })
  const { manager } = office
  await manager.loadAll()
  // These calls are not awaited, because their jobs stay in the queue until there is budget again.
  // Each file has its own dedupeKey, so the second is not taken for a repeat of the first.
  for (const file of ['first', 'second']) {
    void manager.executeAgent('ann', file, { source: 'file_watch', dedupeKey: file })
    await nextTurn()
  }
  void manager.executeAgent('ann', 'task', { source: 'agent_message' })
  // A schedule and the user get their refusal at once and leave nothing in the queue. Neither task
  // turns up among the runs at the end.
  await manager.executeAgent('ann', 'not again', { source: 'cron' })
  assert.match((await manager.executeAgent('ann', 'nor this', user)).output, /^Daily token budget exceeded/)
  // Resuming on the same day must start nothing: the budget is still spent and the jobs have to
  // stay queued.
  manager.resumeQueues()
  await nextTurn()
  assert.equal(office.runs.length, 0)
  manager.shutdown()
  const restarted = await office.restart()
  // Plays the part of the next day. The three jobs were read back from disk after the restart and
  // now run in the order in which they came.
  restarted.getAgentConfig('ann')!.budget.lastResetDate = '2025-01-01'
  restarted.resumeQueues()
  while (office.runs.length < 3) await nextTurn()
  assert.deepEqual(
    office.runs.map(({ task }) => task),
    ['first', 'second', 'task'],
  )
})

test('a manager hands out work in groups of five, and nobody waits for who waits for them', async (t) => {
  const office = createTestManager(t, async ({ agentId, task }: ScriptedRun) => {
    if (task !== 'ask back') return { output: agentId }
    // The boss is waiting for this worker, so a worker that waited for the boss in turn would
    // never end. The request is rejected at once, and the worker returns the reason as its output.
    const [answer] = await office.manager.executeParallel(agentId, [{ agentId: 'boss', task: 'help' }])
    return { output: answer?.status === 'rejected' ? answer.error : 'asked' }
  })
  const workers = Array.from({ length: 6 }, (_, index) => `w${index}`)
  for (const id of ['boss', ...workers]) office.store({ id, isManager: true })
  const { manager } = office
  await manager.loadAll()
  const tasks = workers.map((agentId) => ({ agentId, task: agentId === 'w0' ? 'ask back' : 'work' }))
  // Six workers are one more than a group, so a second group is needed. The boss also lists
  // itself, and that task alone is rejected, while the others are carried out.
  const outcomes = await manager.executeParallel('boss', [...tasks, { agentId: 'boss', task: 'own' }])
  assert.partialDeepStrictEqual(outcomes[0], { output: 'boss is waiting for your answer. Put your question into it.' })
  assert.deepEqual(
    outcomes.map(({ status }) => status),
    [...workers.map(() => 'fulfilled'), 'rejected'],
  )
  // An unknown id makes the whole call fail, unlike a refused task, which only becomes a rejected
  // outcome in the list.
  await assert.rejects(
    manager.executeParallel('boss', [
      { agentId: 'w0', task: 'x' },
      { agentId: 'none', task: 'x' },
    ]),
    /"none" not found/,
  )
})

test('Stop holds on all computers of the user, until they give the agent work on one of them', async (t) => {
  const [here, there] = [0, 1].map(() => createTestManager(t, () => ({ output: 'ok' })))
  for (const { store } of [here!, there!]) store({ id: 'ann', schedule: '0 9 * * *', updatedAt: 5 })
  await Promise.all([here!.manager.loadAll(), there!.manager.loadAll()])
  // Plays the cloud: takes the pushes made here since the last look and applies the first one
  // there. splice empties the list, so an earlier status can't be delivered a second time.
  const statusThere = () => {
    const [push] = here!.pushed.splice(0).filter(({ channel }) => channel === 'sync:push-agent')
    there!.manager.records.applyAgentFromCloud(push?.args[0] && (push.args[0] as { agent: AgentSyncRow }).agent)
    return there!.manager.getAgentConfig('ann')!.status
  }
  here!.manager.stopAgent('ann')
  assert.equal(statusThere(), 'stopped')
  await here!.manager.executeAgent('ann', 'Water')
  assert.equal(statusThere(), 'idle')
  // The other computer only received. Had it pushed the status on, the two could send it back and
  // forth.
  assert.deepEqual(
    there!.pushed.filter(({ channel }) => channel === 'sync:push-agent'),
    [],
  )
})
