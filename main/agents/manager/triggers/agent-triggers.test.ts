/*
 * Tests what makes agents run by themselves: schedules, catching up, heartbeats, task check-ins
 * and watched files. Most tests open an office, a test manager with `AgentTriggers` on top, then
 * move mocked time forward and count the runs that the office has recorded. `RunsElsewhere` and
 * `Schedules` are also tested alone. The tests of files use real time and real folders, since they
 * depend on what the system reports.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import fs, { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as delay, setImmediate as turn } from 'node:timers/promises'
import type { AgentActiveTask } from '../../../channels/index.ts'
import type { AgentConfig, AgentTrigger } from '../../agent-config.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import { createTestManager } from '../manager-fixture.ts'
import { AgentTriggers } from './agent-triggers.ts'
import { RunsElsewhere } from './runs-elsewhere.ts'
import { Schedules } from './schedules.ts'

const MINUTE = 60_000
/** Half a minute past it. */
const NOON = new Date(2027, 0, 4, 12, 0, 30).getTime()

type Work = Parameters<typeof createTestManager>[1]

async function openOffice(
  t: TestContext,
  agents: (Partial<AgentConfig> & { id: string })[],
  work?: Work,
  keysUnlocked?: Promise<void>,
) {
  const office = createTestManager(t, work ?? (() => ({ output: 'Done' })))
  for (const agent of agents) office.store(agent)
  const { manager } = office
  await manager.loadAll(keysUnlocked)
  const tasks: AgentActiveTask[] = []
  const budget = { withinBudget: true }
  const begunElsewhere: number[] = []
  const triggers = new AgentTriggers({
    agentManager: manager,
    agentActiveTaskStore: {
      getActiveTask: (id) => tasks.find((task) => task.id === id) ?? null,
      listActiveTasks: () => tasks,
      listActiveTasksForAgent: (agentId) => tasks.filter((task) => task.agentId === agentId),
    },
    channelStore: { getChannel: () => null },
    creditTracker: { checkBudget: () => budget as never },
    wakeSchedule: { update() {}, close() {} } as never,
    runsElsewhere: {
      // A slot listed in `begunElsewhere` counts as already taken by another computer.
      isFirst: async (_config, slot) => !begunElsewhere.includes(slot),
      follow: async (_id, run) => void (await run),
    },
    broadcastToWindows() {},
    homeFolder: office.account.folder,
    environment: {},
    now: Date.now,
    log: (line) => void office.logged.push(line),
  })
  // Otherwise timers and watchers would outlive the test.
  t.after(() => triggers.shutdown())
  return { office, manager, triggers, tasks, budget, begunElsewhere }
}

/** Runs end between the steps. */
async function pass(t: TestContext, ms: number, step = 5_000) {
  // Time goes in small steps because a run that has started needs real turns of the event loop to
  // end. `setImmediate` is not mocked, so these turns pass although the clock stands still.
  for (let passed = 0; passed < ms; passed += step) {
    t.mock.timers.tick(step)
    for (let at = 0; at < 20; at++) await turn()
  }
}

test('an agent runs at each full minute of its schedule, and once after the computer has slept', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: NOON })
  const schedule = '* * * * *'
  const planned: AgentTrigger = {
    id: 'c',
    type: 'cron',
    enabled: true,
    config: { expression: schedule, task: 'Water' },
  }
  const { triggers, office, manager, begunElsewhere } = await openOffice(t, [
    { id: 'ann', schedule, triggers: [planned] },
    { id: 'bob' },
  ])
  triggers.startCron('ann', schedule)
  // The 31st of February never comes, so `bob` adds nothing to the counts below.
  triggers.startCron('bob', '0 0 31 2 *')
  // From 12:00:30 to 12:02:30, which holds the full minutes 12:01 and 12:02.
  await pass(t, 2 * MINUTE)
  assert.equal(office.runs.length, 2)
  assert.equal(office.runs[0]!.task, 'Scheduled run — execute your recurring task.\n\nWater')
  // The time of the slot, 12:02:00, and not the moment at which the run began or ended.
  assert.equal(readFileSync(office.locate('ann', 'last-run.txt'), 'utf8'), String(NOON + 1.5 * MINUTE))
  // Moves the clock without firing timers, as sleep does. Almost an hour of slots is passed over,
  // and one run makes up for all of them.
  t.mock.timers.setTime(NOON + 60 * MINUTE)
  await pass(t, 25_000)
  // This is 13:01:00, the only full minute in the next step. As it was begun elsewhere, the count
  // stays at two runs plus the one after the sleep.
  begunElsewhere.push(NOON + 60.5 * MINUTE)
  await pass(t, MINUTE)
  assert.equal(office.runs.length, 3)
  manager.getAgentConfig('ann')!.cronPaused = true
  const { length } = office.runs
  await pass(t, 2 * MINUTE)
  assert.equal(office.runs.length, length)
  // Such a short form is not taken as a schedule. `bob` then has none, and its status is left as
  // it was.
  triggers.startCron('bob', '@daily')
  assert.equal(triggers.hasCron('bob'), false)
  assert.equal(manager.getAgentConfig('bob')!.status, 'idle')
})

test('an agent begins on time where it was made, elsewhere when nobody else has, and also where nobody tells', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: NOON })
  // Collects two things in the order in which they happen: the id of each agent that the pages are
  // told of, and the pair of id and answer once `isFirst` has resolved. `splice(0)` empties it
  // between the steps.
  const told: unknown[] = []
  const runs = new RunsElsewhere({
    broadcastToWindows: (_channel, ...[run]) => void told.push((run as { agentId: string }).agentId),
    now: Date.now,
  })
  const ask = async (id: string, isFromElsewhere: boolean, slot: number) =>
    told.push([id, await runs.isFirst({ id, isFromElsewhere } as AgentConfig, slot)])
  void ask('made', false, NOON)
  void ask('come', true, NOON)
  // Made here, but its slot is an hour old. It therefore has to wait like one that is not on time,
  // though less long than `come`.
  void ask('missed', false, NOON - 60 * MINUTE)
  await turn()
  assert.deepEqual(told.splice(0), ['made', ['made', true]])
  await pass(t, 45_000)
  assert.deepEqual(told.splice(0), ['missed', ['missed', true]])
  await pass(t, 15_000)
  // Another computer has begun this slot, so the waiting `isFirst` resolves to false.
  runs.answer('come', NOON, false)
  await turn()
  assert.deepEqual(told.splice(0), ['come', ['come', false]])
  const withoutKey: AgentRunResult = { output: '', tokensUsed: 0, unanswered: 'No key' }
  // Of these three results, which differ in `unanswered` and `isReason`, just one leads to a
  // message. The run that fails leads to one as well, and its error still reaches the caller.
  const results: AgentRunResult[] = [{ output: '', tokensUsed: 0 }, { ...withoutKey, isReason: true }, withoutKey]
  for (const result of results) await runs.follow('made', Promise.resolve(result))
  await assert.rejects(runs.follow('come', Promise.reject(new Error('No program'))))
  await turn()
  assert.deepEqual(told, ['made', 'come'])
})

test('while the keys are locked, a scheduled run is left to the other computers, unless the agent was made here', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: NOON })
  const schedule = '* * * * *'
  const agents = [{ id: 'made' }, { id: 'come', isFromElsewhere: true }]
  // The promise never settles, so the keys stay locked for the whole test.
  const { triggers, office } = await openOffice(t, agents, undefined, new Promise(() => {}))
  for (const { id } of agents) triggers.startCron(id, schedule)
  await pass(t, MINUTE)
  // `last-run.txt` shows who took the slot at 12:01. For `come` it must not be written, or the
  // slot would look done here.
  assert.deepEqual([office.exists('made', 'last-run.txt'), office.exists('come', 'last-run.txt')], [true, false])
})

test('a schedule holds when the clock of the computer is put right', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  // The clock starts a year ahead. `Date` is not mocked, since `Schedules` gets its time from
  // `now`, which the test can set back apart from the timers.
  let now = NOON + 365 * 24 * 60 * MINUTE
  const called: string[] = []
  const schedules = new Schedules({ onSlot: (agentId) => void called.push(agentId), now: () => now })
  schedules.set('ann', '* * * * *')
  const wait = (ms: number) => {
    now += ms
    t.mock.timers.tick(ms)
  }
  wait(30_000)
  // Back by a year. A schedule that kept waiting for the next slot it had worked out before would
  // now be silent for that long.
  now = NOON
  wait(30_000)
  wait(30_000)
  wait(30_000)
  assert.equal(called.length, 2)
})

test('a schedule goes by the clocks of the place where the user is now', (t) => {
  const timeZone = process.env.TZ
  // Assigning undefined to an environment variable would store the text `undefined`, so a zone
  // that was not set has to be deleted.
  t.after(() => (timeZone === undefined ? delete process.env.TZ : Object.assign(process.env, { TZ: timeZone })))
  t.mock.timers.enable({ apis: ['setTimeout'] })
  process.env.TZ = 'Europe/Berlin'
  let now = Date.parse('2027-01-04T07:59:50Z')
  let calls = 0
  const schedules = new Schedules({ onSlot: () => void calls++, now: () => now })
  schedules.set('ann', '0 9 * * *')
  const wait = (until: string) => {
    now = Date.parse(until)
    t.mock.timers.tick(30_000)
    return calls
  }
  // 08:00 UTC is nine o'clock in Berlin in winter. In New York that hour comes at 14:00 UTC, so
  // the same schedule is due a second time on that day.
  assert.equal(wait('2027-01-04T08:00:00Z'), 1)
  process.env.TZ = 'America/New_York'
  assert.equal(wait('2027-01-04T08:00:30Z'), 1)
  assert.equal(wait('2027-01-04T14:00:00Z'), 2)
})

test('what was missed is caught up one after the other, unless it was done meanwhile', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: NOON })
  const schedule = '0 10 * * *'
  const names = ['ann', 'bob', 'cat', 'dan', 'eve', 'fay']
  const { triggers, office, manager } = await openOffice(
    t,
    names.map((id) => ({ id, schedule })),
  )
  const day = 24 * 60 * MINUTE
  // All were due at 10:00 and it is 12:00:30. `cat` ran at 11:00:30, after its slot, and has
  // missed nothing. `eve` has no last run at all, and is not caught up either.
  const lastRuns = { ann: NOON - day, bob: NOON - day, cat: NOON - 60 * MINUTE, dan: NOON - day, fay: NOON - day }
  for (const [id, time] of Object.entries(lastRuns)) writeFileSync(office.locate(id, 'last-run.txt'), String(time))
  // Its new slot at 11:00 is past too, but the schedule was only set now, so nothing was missed
  // under it.
  manager.records.updateAgent('fay', { schedule: '0 11 * * *' })
  triggers.runCatchUpTasks()
  await pass(t, 5_000)
  // Just one run after five seconds: the others wait their turn. The delay is 120.5 minutes or a
  // little more, told as 121.
  assert.deepEqual(
    office.runs.map(({ task }) => task),
    ['Catch-up run — you were scheduled 121 minutes ago but the computer was off/asleep. Execute your task now.'],
  )
  // `bob` has run while it waited, so its turn is passed over and `dan` comes next.
  writeFileSync(office.locate('bob', 'last-run.txt'), String(Date.now()))
  await pass(t, 20_000)
  assert.deepEqual(
    office.runs.map(({ agentId }) => agentId),
    ['ann', 'dan'],
  )
  triggers.runCatchUpTasks()
  // Shutting down also drops the catch-up that has just been asked for.
  triggers.shutdown()
  manager.getAgentConfig('ann')!.status = 'stopped'
  await pass(t, 20_000)
  assert.equal(office.runs.length, 2)
})

test('a heartbeat beats each quarter of an hour, rests over budget, and gives up after three failures of its own', async (t) => {
  // Heartbeats use `setInterval`, so it has to be mocked here as well.
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: NOON })
  const { triggers, office, manager, budget } = await openOffice(t, [{ id: 'ann' }], () => ({
    error: office.runs.length > 4 ? 'no' : '402: Your credit is spent',
  }))
  const beat = (intervalMs: number) =>
    triggers.startHeartbeat({ ...manager.getAgentConfig('ann')!, heartbeat: { enabled: true, intervalMs } })
  // More than a timer can hold. Without the limit it would fire all the time, and the hour below
  // would be full of runs.
  beat(30 * 24 * 60 * MINUTE)
  await pass(t, 60 * MINUTE, MINUTE)
  assert.equal(office.runs.length, 0)
  beat(MINUTE)
  budget.withinBudget = false
  await pass(t, 30 * MINUTE, MINUTE)
  assert.equal(office.runs.length, 0)
  budget.withinBudget = true
  // The first four runs fail for want of credit, which does not count. The next three fail with
  // `no` and block the heartbeat, so the last three quarters bring nothing.
  for (let quarter = 0; quarter < 10; quarter++) {
    await pass(t, 15 * MINUTE, MINUTE)
    manager.getAgentConfig('ann')!.status = 'idle'
  }
  assert.equal(office.runs.length, 4 + 3)
  // The first run comes at 13:45:30: an hour under the long interval, half an hour over budget,
  // then one quarter.
  assert.match(office.runs[0]!.task, /^<tick>1:45.*<\/tick>\n\nYou are running in persistent mode\./)
})

test('an agent looks after its active tasks until they are done', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: NOON })
  const { triggers, office, tasks } = await openOffice(t, [{ id: 'ann' }])
  const task: AgentActiveTask = {
    id: 't1',
    agentId: 'ann',
    channelId: 'gone',
    description: 'Dig',
    claimMessage: null,
    startedAt: 0,
    lastActivityAt: 0,
    status: 'active',
    checkinIntervalSec: 300,
  }
  tasks.push(task)
  triggers.scheduleTaskCheckinsForAgent('ann')
  // With a check-in each 300 seconds, eleven minutes hold two, at five and at ten.
  await pass(t, 11 * MINUTE)
  const taskCheckin = { taskId: 't1', channelId: 'gone', channelName: '(unknown)', description: 'Dig' }
  assert.partialDeepStrictEqual(office.runs, Array(2).fill({ options: { source: 'task_checkin', taskCheckin } }))
  // Changes the object that the store hands out. The task is still listed, so it is the status
  // that ends the check-ins.
  task.status = 'completed'
  await pass(t, 11 * MINUTE)
  assert.equal(office.runs.length, 2)
})

test('files start runs when they have arrived whole; what is deleted starts none', async (t) => {
  const { office, triggers, manager } = await openOffice(t, [{ id: 'ann' }])
  const inbox = join(office.account.folder, 'inbox')
  mkdirSync(inbox)
  const note = join(office.account.folder, 'note.txt')
  writeFileSync(note, 'one')
  writeFileSync(join(inbox, 'old.pdf'), 'old')
  const watch = (path: string, pattern?: string) =>
    ({ id: path, type: 'file_watch', enabled: true, config: { path, pattern } }) as const
  const config = manager.getAgentConfig('ann')!
  // The entry that is null and the folder that does not exist must not keep the other watches from
  // starting.
  config.triggers = [
    null as never,
    watch('~/inbox', '*.{pdf,doc}'),
    watch('~/inbox', 'csv'),
    watch(note),
    watch('~/gone'),
  ]
  triggers.registerTriggers(config)

  // Waits for at least this many runs and answers all of them, so one too many shows up in the
  // comparison. They are sorted because separate watches may report in a different order.
  const tasksAfter = async (count: number) => {
    while (office.runs.length < count) await delay(20)
    return office.runs.map(({ task }) => task).sort()
  }
  // Neither the removal of a file that was there before nor `notes.txt`, which fits no pattern,
  // may start a run. `new.PDF` fits despite its capitals, but is still empty and has to wait for
  // content.
  rmSync(join(inbox, 'old.pdf'))
  writeFileSync(join(inbox, 'notes.txt'), '')
  writeFileSync(join(inbox, 'new.PDF'), '')
  writeFileSync(join(inbox, 'table.csv'), 'a')
  for (const name of ['._new.pdf', '~$table.csv']) writeFileSync(join(inbox, name), 'of a program')
  // As Firefox downloads.
  writeFileSync(join(inbox, 'fox.csv'), '')
  writeFileSync(join(inbox, 'x1.csv.part'), 'a')
  // As an editor saves.
  for (const text of ['two', 'three']) {
    writeFileSync(`${note}.new`, text)
    // The rename puts another file in the place of `note`, so a watch bound to the old file would
    // miss what follows. The two saves, 600 ms apart, make one run.
    renameSync(`${note}.new`, note)
    await delay(600)
    writeFileSync(join(inbox, 'new.PDF'), text)
  }
  const first = ['New file detected: new.PDF in ~/inbox', 'New file detected: table.csv in ~/inbox']
  assert.deepEqual(await tasksAfter(3), [`File changed: ${note}`, ...first])
  renameSync(join(inbox, 'x1.csv.part'), join(inbox, 'fox.csv'))
  writeFileSync(note, 'edited in place')
  assert.equal((await tasksAfter(5)).filter((task) => task.startsWith('File changed')).length, 2)

  const link = join(inbox, 'linked')
  symlinkSync(note, link)
  // The new list replaces the old watches, so `late.pdf` starts nothing. A change of the file
  // behind the link is told under the path of the link.
  config.triggers = [watch(link)]
  triggers.registerTriggers(config)
  writeFileSync(join(inbox, 'late.pdf'), '')
  writeFileSync(note, 'once more')
  assert.ok((await tasksAfter(6)).includes(`File changed: ${link}`))

  const folder = join(office.account.folder, 'scans')
  config.triggers = [watch(folder)]
  // The folder is new each time while its path and trigger stay the same. Registering again must
  // therefore watch the folder that is there now.
  for (const _time of ['made', 'made anew']) {
    rmSync(folder, { recursive: true, force: true })
    mkdirSync(folder)
    triggers.registerTriggers(config)
  }
  // The line break in the name becomes a space, so the task stays on one line.
  writeFileSync(join(folder, 'scan\nof.pdf'), '')
  assert.ok((await tasksAfter(7)).includes(`New file detected: scan of.pdf in ${folder}`))

  // This time nothing is registered again. The watch has to find the new folder by itself, along
  // with the file that was put there before it could notice.
  rmSync(folder, { recursive: true })
  mkdirSync(folder)
  writeFileSync(join(folder, 'early.pdf'), '')
  assert.ok((await tasksAfter(8)).includes(`New file detected: early.pdf in ${folder}`))
  writeFileSync(join(folder, 'later.pdf'), '')
  assert.ok((await tasksAfter(9)).includes(`New file detected: later.pdf in ${folder}`))
})

test('a new file is found on a network drive, too, of which the system tells nothing', async (t) => {
  // This watcher never reports an event, so the file can only be found by looking into the folder.
  const { mock } = t.mock.method(fs, 'watch', () => Object.assign(new EventEmitter(), { close() {} }))
  // Carries the replaced function over to modules that import `watch` by name. It is needed again
  // after the restore, or later tests would keep the silent one.
  syncBuiltinESMExports()
  t.after(() => {
    mock.restore()
    syncBuiltinESMExports()
  })
  const { office, triggers, manager } = await openOffice(t, [{ id: 'ann' }])
  const path = join(office.account.folder, 'scans')
  mkdirSync(path)
  writeFileSync(join(path, 'old.pdf'), '')
  triggers.registerTriggers({
    ...manager.getAgentConfig('ann')!,
    triggers: [{ id: 'f', type: 'file_watch', enabled: true, config: { path } }],
  })
  writeFileSync(join(path, 'new.pdf'), '')
  while (office.runs.length === 0) await delay(20)
  assert.deepEqual(
    office.runs.map(({ task }) => task),
    [`New file detected: new.pdf in ${path}`],
  )
})
