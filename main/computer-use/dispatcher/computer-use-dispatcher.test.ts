/*
 * Drives the dispatcher through whole tasks with a session that the test itself starts, finishes
 * and stops, and with a real DesktopGate. createDispatcher wires them up and hands back two
 * records, one of events and one of file locks, while the session notes its own calls. A test
 * gives a task, polls status until that task runs, then ends it by finish or by a stop and
 * compares the answer with the records. The polling matters: finish and the stops act on whatever
 * is current at that moment, so too early they would meet another stage of the task.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ComputerUseEvent } from '../../../window-bridge/computer-use.ts'
import { DesktopGate } from '../safety/desktop-gate.ts'
import { ComputerUseDispatcher } from './computer-use-dispatcher.ts'
import type { PtyTaskResult, SessionState } from './pty-claude-session.ts'

const GOOD: PtyTaskResult = { success: true, isTimedOut: false, finalText: 'Done.', rawOutput: '', errors: [] }

/** A Claude Code that starts and works until the test lets it go on. */
class FakeSession {
  state: SessionState = 'idle'
  readonly calls: string[] = []
  /**
   * Settled by shutdown alone, so a slow start hangs until the test stops it.
   */
  readonly #starting = Promise.withResolvers<void>()
  /**
   * Made anew by each runTask, as a promise settles once.
   */
  #working = Promise.withResolvers<PtyTaskResult>()
  isSlowToStart = false

  async start() {
    this.calls.push('start')
    this.state = 'starting'
    if (this.isSlowToStart) await this.#starting.promise
    this.state = 'ready'
  }

  runTask(task: string, { timeoutMs }: { timeoutMs: number }) {
    this.calls.push(`run ${task} ${timeoutMs}`)
    this.state = 'running'
    this.#working = Promise.withResolvers<PtyTaskResult>()
    return this.#working.promise
  }

  /**
   * Sets the state before it resolves, because the dispatcher reads session.state after runTask
   * has answered, to tell a crash from a failure.
   */
  finish(result: Partial<PtyTaskResult> = {}, state: SessionState = 'ready') {
    this.state = state
    this.#working.resolve({ ...GOOD, ...result })
  }

  async shutdown() {
    // An idle session leaves no 'shutdown' in calls, though the dispatcher calls this before a
    // start as well.
    if (this.state === 'idle') return
    this.calls.push('shutdown')
    this.state = 'idle'
    this.#starting.reject(new Error('stopped'))
    // When no start is waiting, the rejection would otherwise count as unhandled and fail the test
    // run.
    this.#starting.promise.catch(() => {})
    // Ends the task with half an answer instead of rejecting. After finish it changes nothing, as
    // the promise is settled by then.
    this.#working.resolve({ ...GOOD, success: false, finalText: 'Half', errors: ['stopped'] })
  }
}

function createDispatcher() {
  const session = new FakeSession()
  const desktopGate = new DesktopGate()
  const events: string[] = []
  const locks: string[] = []
  const dispatcher = new ComputerUseDispatcher({
    session,
    desktopGate,
    fileLock: {
      async acquire() {
        locks.push('taken')
        return { ok: true, release: () => void locks.push('released') }
      },
    },
    captureScreenshot: async () => 'data:image/png;base64,AAAA',
    log: () => {},
  })
  // Flattens an event to its values with blanks between them, so the type comes first and the
  // reason of an abort last.
  dispatcher.on((event: ComputerUseEvent) =>
    events.push(
      Object.values(event)
        .filter((value) => value !== '')
        .join(' '),
    ),
  )
  return { session, desktopGate, dispatcher, events, locks }
}

const untilRunning = async (dispatcher: ComputerUseDispatcher, text: string) => {
  // Gives the event loop a turn between two looks, so that the dispatcher's own steps can go on.
  while (dispatcher.status().currentTaskText !== text) await new Promise(setImmediate)
}

/**
 * An answer arrives before the pump has stopped, so awaiting the task isn't enough to know that
 * the dispatcher is free.
 */
const untilIdle = async (dispatcher: ComputerUseDispatcher) => {
  while (dispatcher.status().state !== 'idle') await new Promise(setImmediate)
}

test('tasks run one after the other in one session; a sixth that waits is refused', async () => {
  const { session, dispatcher, locks } = createDispatcher()
  const first = dispatcher.dispatch('one', { timeoutMs: 30_000, returnScreenshot: true })
  await untilRunning(dispatcher, 'one')
  // Given while 'one' runs, so they line up in this order; before that, each would have gone to
  // the front.
  const waiting = ['two', 'three', 'four', 'five', 'six'].map((text) => dispatcher.dispatch(text))
  assert.equal(dispatcher.status().queueDepth, 5)
  const refused = await dispatcher.dispatch('seven')
  assert.deepEqual(refused.errors, ['queue full — desktop control is busy'])

  session.finish()
  assert.partialDeepStrictEqual(await first, {
    ...{ success: true, result: 'Done.', costUsd: null },
    finalScreenshot: 'data:image/png;base64,AAAA',
  })
  await untilRunning(dispatcher, 'two')
  // One start for both tasks, as a success keeps the session. The 30000 asked for 'one' is raised
  // to 90000; 'two' names no time and gets 300000.
  assert.deepEqual(session.calls, ['start', 'run one 90000', 'run two 300000'])
  assert.deepEqual(locks, ['taken', 'released', 'taken'])
  await dispatcher.shutdown()
  const answers = await Promise.all(waiting)
  // 'two' was at work and gives its half answer; the four behind it never began.
  assert.deepEqual(
    answers.map(({ result }) => result),
    ['Half', ...Array(4).fill('dispatcher shut down')],
  )
  assert.equal((await dispatcher.dispatch('eight')).result, 'dispatcher is shut down')
})

test('Stop ends a task wherever it is: in the queue, while its session starts, before the desktop is free, at work', async () => {
  const { session, desktopGate, dispatcher, events } = createDispatcher()
  session.isSlowToStart = true
  const starting = dispatcher.dispatch('one')
  // Waits until start is called, so that the stop falls into a start that hangs.
  while (session.calls.length === 0) await new Promise(setImmediate)
  assert.equal(dispatcher.abortCurrent(), true)
  assert.deepEqual((await starting).errors, ['aborted by user'])

  session.isSlowToStart = false
  await untilIdle(dispatcher)
  const atOnce = dispatcher.dispatch('at once')
  // dispatch makes the task the current one before it returns, so this stop meets it before start
  // is called.
  dispatcher.abortCurrent()
  assert.deepEqual((await atOnce).errors, ['aborted by user'])

  await untilIdle(dispatcher)
  const entered = await desktopGate.tryEnter('another model')
  const stop = new AbortController()
  const blocked = dispatcher.dispatch('two', { signal: stop.signal })
  // A ready session shows that the task is past its start and goes on to the gate, which the other
  // model holds.
  while (session.state !== 'ready') await new Promise(setImmediate)
  stop.abort()
  assert.deepEqual((await blocked).errors, ['aborted by user'])
  if (entered.ok) entered.pass.leave()

  const running = dispatcher.dispatch('three')
  await untilRunning(dispatcher, 'three')
  const stopQueued = new AbortController()
  const queued = dispatcher.dispatch('four', { signal: stopQueued.signal })
  stopQueued.abort()
  // Unlike a current task, one taken from the queue gets no error.
  assert.partialDeepStrictEqual(await queued, { success: false, errors: [], result: '' })
  dispatcher.abortCurrent()
  assert.partialDeepStrictEqual(await running, { success: false, errors: ['aborted by user'], result: 'Half' })
  assert.deepEqual(
    session.calls.filter((call) => call.startsWith('run')),
    ['run three 300000'],
  )
  // One for each stop: 'one', 'at once', 'two', 'four' and 'three'.
  assert.equal(events.filter((event) => /^task-aborted .* user$/.test(event)).length, 5)
})

const badEnds = [
  {
    rule: 'a time-out keeps what was answered by then',
    end: { success: false, isTimedOut: true, finalText: 'Half' },
    told: {
      errors: ['task timed out after 90000ms (partial output preserved below)'],
      result: 'Half',
    },
    event: 'task-aborted',
  },
  {
    rule: 'a crash is told as such',
    end: { success: false, errors: ['Claude Code exited with code 3'] },
    state: 'crashed' as const,
    told: { errors: ['Claude Code exited with code 3'] },
    event: 'session-crashed',
  },
  {
    rule: 'a failure stays one',
    end: { success: false, errors: ['No screenshots'] },
    told: { errors: ['No screenshots'] },
    event: 'task-finished',
  },
]

for (const { rule, end, state, told, event } of badEnds) {
  test(`${rule}, and the next task gets a new session`, async () => {
    const { session, dispatcher, events } = createDispatcher()
    const task = dispatcher.dispatch('one', { timeoutMs: 1 })
    await untilRunning(dispatcher, 'one')
    // Where no state is given, finish falls back to 'ready', so the new session must come from the
    // bad end itself and not from the state.
    session.finish(end, state)
    assert.partialDeepStrictEqual(await task, { success: false, ...told })
    // The first event is task-started, the second tells the end.
    assert.match(events[1]!, new RegExp(event))
    void dispatcher.dispatch('two')
    await untilRunning(dispatcher, 'two')
    assert.deepEqual(session.calls.slice(-3), ['shutdown', 'start', 'run two 300000'])
  })
}

test('who waits for the desktop gets it as soon as a stopped task can move nothing any more', async () => {
  const { desktopGate, dispatcher } = createDispatcher()
  const task = dispatcher.dispatch('one')
  await untilRunning(dispatcher, 'one')
  assert.partialDeepStrictEqual(await desktopGate.tryEnter('other'), { ok: false, heldBy: 'control_computer' })
  dispatcher.abortCurrent()
  // The stop has told the gate that its holder is ending, but the task hasn't left it yet when
  // this call is made.
  assert.equal((await desktopGate.tryEnter('other')).ok, true)
  await task
})
