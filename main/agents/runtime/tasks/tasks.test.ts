/*
 * Runs the task ledger, the counts of open work and the inbox on real files in a temporary
 * directory that each test gets anew. Ledgers are opened again in the middle of a test, so that
 * what one wrote must be found by the next. A counter stands in for the clock, which makes the
 * order of changes certain. The first tests follow tasks through assignment, report and review;
 * the last ones start from a ledger file that is damaged or holds records of another shape.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { appendInboxMessage, listUnreadInbox, makeInboxMessage, markInboxRead } from './inbox.ts'
import { OpenWork } from './open-work.ts'
import { TaskLedger } from './task-ledger.ts'

let agentDir: string
let now: number
beforeEach(() => {
  agentDir = mkdtempSync(join(tmpdir(), 'tarvio-agent-'))
  now = 1_000
})
afterEach(() => rmSync(agentDir, { recursive: true }))

/**
 * Each reading of the clock is one later than the last, also across ledgers, so no two changes tie
 * when sorted by time.
 */
const openLedger = () => new TaskLedger({ agentDir, now: () => now++ })
const mia = { actorId: 'mia', actorName: 'Mia' }
/**
 * Without as const the source would be any string and not fit the type of an assignment.
 */
const assignment = {
  taskId: 'task-1',
  ownerAgentId: 'leo',
  ownerAgentName: 'Leo',
  assigneeAgentId: 'mia',
  assigneeAgentName: 'Mia',
  source: 'peer',
  task: 'Write the report',
} as const
const report = { taskId: 'task-1', status: 'completed', summary: 'Done', result: 'See report.md' } as const

test('a task is assigned, reported on, reviewed and assigned again, and keeps what still holds', () => {
  const ledger = openLedger()
  ledger.createAssignment({ ...assignment, context: 'For Friday', lastInboxMessageId: 'msg-1' })
  ledger.recordNotification('task-1', { ...report, evidence: 'report.md' }, mia)
  // Reported again without evidence, to show that the earlier 'report.md' is not wiped out.
  ledger.recordNotification('task-1', { ...report, evidence: '' }, mia)
  ledger.reviewTask('task-1', 'reopen', { actorId: 'leo', actorName: 'Leo' }, 'Add the numbers')
  // Gives no context, message id or status: the context must go, while msg-1 and 'reopened' stay.
  ledger.createAssignment({ ...assignment, task: 'Write the numbers' })

  const [task] = openLedger().list()
  const { history, createdAt, updatedAt, ...fields } = task!
  // The comparison is strict, so a context left behind as undefined would fail here too.
  assert.deepEqual(fields, {
    id: 'task-1',
    ownerAgentId: 'leo',
    ownerAgentName: 'Leo',
    assigneeAgentId: 'mia',
    assigneeAgentName: 'Mia',
    source: 'peer',
    task: 'Write the numbers',
    status: 'reopened',
    lastInboxMessageId: 'msg-1',
    latestSummary: 'Done',
    latestResult: 'See report.md',
    evidence: 'report.md',
    reviewFeedback: 'Add the numbers',
  })
  // Five changes read the clock once each: created at 1000, last updated at 1004.
  assert.ok(createdAt < updatedAt)
  assert.deepEqual(
    history.map(({ type, status, summary }) => [type, status, summary]),
    [
      ['created', 'delegated', 'Task assigned'],
      ['status_update', 'completed', 'Done'],
      ['status_update', 'completed', 'Done'],
      ['review', 'reopened', 'Task reopened'],
      ['created', 'reopened', 'Task assigned'],
    ],
  )
  assert.deepEqual(history.at(-1)?.metadata, { reassigned: true, source: 'peer' })
})

test('a report on an unknown task makes its reporter the assignee, a review of one changes nothing', () => {
  const ledger = openLedger()
  // Comes before the report, while the task is still unknown.
  assert.equal(ledger.reviewTask('task-1', 'accept', mia), null)
  // Not even an empty ledger file may be left behind.
  assert.deepEqual(readdirSync(agentDir), [])
  const task = ledger.recordNotification('task-1', report, mia)
  assert.partialDeepStrictEqual(task, { source: 'external', ownerAgentId: '', assigneeAgentId: 'mia', task: '' })
  // The report itself is the only event; no assignment is made up for it.
  assert.equal(task.history.length, 1)
})

test('the list of agents tells what waits for each of them, also after a change', () => {
  // Kept for the whole test, so its counts must follow what other ledgers write to the same
  // directory.
  const work = new OpenWork('mia', agentDir)
  // The numbers below depend on the order in which taskSummary lists its fields.
  const summary = () => Object.values(work.taskSummary)
  assert.deepEqual([work.unreadInboxCount, ...summary()], [0, 0, 0, 0, 0])
  openLedger().createAssignment(assignment)
  assert.deepEqual(summary(), [1, 0, 0, 1])
  // The other direction: here mia is the owner. This raises the first two numbers and leaves the
  // last as it was.
  openLedger().createAssignment({ ...assignment, taskId: 'task-2', ownerAgentId: 'mia', assigneeAgentId: 'leo' })
  assert.deepEqual(summary(), [2, 1, 0, 1])
  // Completing task-2 moves it from the second number to the third; the first still counts both
  // tasks.
  openLedger().recordNotification('task-2', report, mia)
  assert.deepEqual(summary(), [2, 0, 1, 1])
  appendInboxMessage(
    agentDir,
    makeInboxMessage({ from: 'leo', fromName: 'Leo', to: 'mia', type: 'message', content: '' }, now),
  )
  assert.equal(work.unreadInboxCount, 1)
})

test('messages are read once, and one that came meanwhile stays unread', () => {
  const send = (content: string) => {
    const message = makeInboxMessage({ from: 'leo', fromName: 'Leo', to: 'mia', type: 'message', content }, now)
    appendInboxMessage(agentDir, message)
  }
  send('first')
  // The ids are taken before the second message is sent, as when a message arrives while the first
  // is being dealt with.
  const shown = listUnreadInbox(agentDir).map(({ id }) => id)
  send('second')
  markInboxRead(agentDir, shown)
  assert.deepEqual(
    listUnreadInbox(agentDir).map(({ content }) => content),
    ['second'],
  )
  // Without ids, whatever is still unread is marked.
  markInboxRead(agentDir)
  assert.deepEqual(listUnreadInbox(agentDir), [])
  // Marking does not delete: both messages are still in the file.
  assert.equal(JSON.parse(readFileSync(join(agentDir, 'inbox.json'), 'utf8')).length, 2)
})

/**
 * An empty file, JSON that breaks off in the middle, and sound JSON that is not a list.
 */
const damagedLedgers = ['', '[{"id":"task-0","own', '{"tasks":[]}']
for (const damaged of damagedLedgers) {
  test(`a ledger that holds ${damaged || 'nothing'} reads as empty, and a copy of it is kept`, () => {
    const path = join(agentDir, 'task-ledger.json')
    writeFileSync(path, damaged)
    const ledger = openLedger()
    assert.deepEqual(ledger.list(), [])
    ledger.createAssignment(assignment)
    assert.equal(ledger.list().length, 1)
    // Found by the start of its name, as the rest is not fixed here.
    const copy = readdirSync(agentDir).find((name) => name.startsWith('task-ledger.json.damaged-'))!
    assert.equal(readFileSync(join(agentDir, copy), 'utf8'), damaged)
  })
}

test('records that are not understood are passed over, and stay in the file', () => {
  const path = join(agentDir, 'task-ledger.json')
  // The first record lacks the other required fields and the second is no record at all. Both must
  // keep their content and place when the new task is written.
  writeFileSync(path, '[{"id":"task-0"},null]')
  openLedger().createAssignment(assignment)
  assert.equal(openLedger().list().length, 1)
  assert.deepEqual(JSON.parse(readFileSync(path, 'utf8')).slice(0, 2), [{ id: 'task-0' }, null])
})
