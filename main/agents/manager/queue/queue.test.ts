/*
 * Runs the queue, the run state and the remembered keys against real files in a temporary folder
 * that each test gets for itself. Time comes from a variable that the tests move by hand, so order
 * and expiry are exact. A restart is played by building a second store on the same folder, which
 * knows only what the first one wrote. Anything that a store logs throws, since its log is
 * `assert.fail`.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { IdempotencyStore } from './idempotency-store.ts'
import { writeQueuesOnce } from './queue-file.ts'
import { RunQueue } from './run-queue.ts'
import { RunStateStore } from './run-state.ts'

let agentDir: string
let now: number
/**
 * `now` is read at each call, so moving the clock also reaches stores that were built before.
 */
const agent = () => ({ agentDir, now: () => now, log: assert.fail })
const stored = (file: string) => JSON.parse(readFileSync(join(agentDir, file), 'utf8'))

beforeEach(() => {
  agentDir = mkdtempSync(join(tmpdir(), 'tarvio-queue-'))
  now = 1_000
})
// `force` is needed because one test deletes the folder itself.
afterEach(() => rmSync(agentDir, { recursive: true, force: true }))

test('the most urgent run comes first, then the oldest; a repeated request joins the one that waits', () => {
  const queue = new RunQueue(agent())
  queue.enqueue('old', { dedupeKey: ' report ' })
  now++
  queue.enqueue('newer', { dedupeKey: ' ' })
  now++
  const urgent = queue.enqueue('urgent', { priority: 1 }).job
  assert.partialDeepStrictEqual(queue.enqueue('again', { dedupeKey: 'report' }), {
    duplicate: true,
    job: { task: 'old' },
  })
  // A key of blanks is trimmed to nothing and joins no other, although 'newer' was given the same
  // one.
  assert.equal(queue.enqueue('blank', { dedupeKey: ' ' }).duplicate, false)

  const order = []
  for (let next = queue.peekNext(); next; next = queue.peekNext()) {
    order.push(next.task)
    queue.markRunning(next.id)
    // `next` is a copy taken before `markRunning` raised the count, so it says 0 only on the first
    // try. Put back, the run keeps its priority and its time, and comes first again.
    if (next.id === urgent.id && next.attemptCount === 0) queue.requeue(next.id, 'busy')
    else queue.markCompleted(next.id, { output: 'done', tokensUsed: 1 })
  }
  assert.deepEqual(order, ['urgent', 'urgent', 'old', 'newer', 'blank'])
  // The run with this key has ended, and only one that waits or runs stands for a new one.
  assert.equal(queue.enqueue('once more', { dedupeKey: 'report' }).duplicate, false)
})

test('runs that are asked for at once are written once, when all are there', () => {
  const queue = new RunQueue(agent())
  writeQueuesOnce(() => {
    for (const file of ['one', 'two']) queue.enqueue(file)
    assert.ok(!existsSync(join(agentDir, 'run-queue.json')))
  })
  assert.equal(stored('run-queue.json').jobs.length, 2)
})

test('a run that was cut off waits again after a restart, and the newest 50 outcomes are kept', () => {
  const queue = new RunQueue(agent())
  for (let number = 0; number < 60; number++) {
    now++
    queue.markFailed(queue.enqueue(`${number}`).job.id, 'no')
  }
  const { job } = queue.enqueue('cut off')
  queue.markRunning(job.id)
  const { jobs } = stored('run-queue.json')
  // The 60 failures end at 1001 to 1060. The newest 50 are '10' to '59', and the open run makes
  // 51, sorted by when they were asked for.
  assert.deepEqual([jobs.length, jobs[0].task], [51, '10'])

  const restarted = new RunQueue(agent())
  const error = 'Recovered interrupted run after restart.'
  assert.partialDeepStrictEqual(restarted.peekNext(), { id: job.id, attemptCount: 1, error })
  assert.equal(restarted.markQueuedBlocked('Stopped').length, 1)
  // The second count comes from the file: what was blocked does not wait again after another
  // restart.
  assert.deepEqual([restarted.getQueuedCount(), new RunQueue(agent()).getQueuedCount()], [0, 0])
})

test('a damaged queue is kept beside the new one, odd jobs get defaults, and a deleted agent gets no folder back', () => {
  writeFileSync(join(agentDir, 'run-queue.json'), '{"jobs": [{"id"')
  new RunQueue(agent()).enqueue('new')
  assert.equal(readdirSync(agentDir).length, 2)

  const odd = { status: 'odd', result: { output: 'x', extra: 1 }, upstreamFinalReply: null, wakeChainDepth: '1' }
  writeFileSync(join(agentDir, 'run-queue.json'), JSON.stringify({ jobs: [1, odd, odd] }))
  const queue = new RunQueue(agent())
  const defaults = { task: '', source: 'direct', priority: 0, status: 'queued', enqueuedAt: now, attemptCount: 0 }
  const result = { output: 'x', tokensUsed: 0 }
  // The 1 is dropped before ids are given. 1000 is 'rs' in base 36, and the second job gets 1001,
  // 'rt'. The unknown status becomes 'queued', while `extra` and the depth given as text are left
  // out.
  assert.deepEqual(queue.peekNext(), { id: 'run-rs', ...defaults, result, upstreamFinalReply: null })
  queue.markFailed('run-rs', 'busy')
  assert.equal(queue.markRunning(queue.peekNext()!.id)?.id, 'run-rt')

  const twins = ['a', 'b'].map((task) => ({ id: 'twin', task }))
  writeFileSync(join(agentDir, 'run-queue.json'), JSON.stringify({ jobs: twins }))
  // Jobs are gathered by id, so the later twin replaces the first.
  assert.equal(new RunQueue(agent()).getQueuedCount(), 1)

  rmSync(agentDir, { recursive: true })
  queue.enqueue('late')
  assert.equal(existsSync(agentDir), false)
})

test('the state follows the queue, and nothing runs after a restart', () => {
  const state = new RunStateStore(agent())
  state.markRunning('run-1', 'cron', 1)
  assert.equal(state.syncQueueDepth(0).state, 'running')
  // Strict equality also shows that `activeRunId` is gone, not merely undefined.
  assert.deepEqual(new RunStateStore(agent()).recover(2), {
    state: 'queued',
    queuedJobs: 2,
    lastRunId: 'run-1',
    lastRunSource: 'cron',
    lastRunStartedAt: now,
    updatedAt: now,
  })
  assert.partialDeepStrictEqual(state.markCompleted('run-1', 'cron', 2), {
    state: 'queued',
    lastRunStatus: 'completed',
  })
  assert.equal(state.markBlocked('run-1', 'cron', 2, 'budget').state, 'blocked')
  assert.partialDeepStrictEqual(state.syncQueueDepth(0), { state: 'idle', blockedReason: 'budget' })
})

test('a key is remembered for less than 15 minutes', () => {
  new IdempotencyStore(agent()).remember('mail-1')
  const restarted = new IdempotencyStore(agent())
  now += 15 * 60_000 - 1
  assert.equal(restarted.has('mail-1'), true)
  now++
  assert.equal(restarted.has('mail-1'), false)
  assert.deepEqual(stored('idempotency.json'), { seen: {} })

  restarted.remember('mail-2', now + 86_400_000) // the clock was a day ahead
  // A key stamped later than the present does not count, or it would be remembered for a day too
  // long.
  assert.equal(restarted.has('mail-2'), false)
})
