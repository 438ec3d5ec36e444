/*
 * Plays out conversations between agents that each have a folder with a ledger and an inbox. A
 * task is delegated, reported on and reviewed through AgentTasks, and the tests then look at both
 * ledgers, the unread messages and the recorded wakes. Nothing runs an agent: a wake is just a
 * line in `wakes`, and a test marks an inbox as read where an agent would have read it.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { toLocalDay } from '../../../local-day.ts'
import { AgentTasks } from './agent-tasks.ts'
import { listUnreadInbox, markInboxRead } from './inbox.ts'
import { buildTaskNotification } from './task-notification.ts'

const usualFolder = process.env.TMPDIR
let root: string
let wakes: string[]
let resting: string | null
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tarvio-tasks-'))
  // Set after the root is made, since tmpdir() follows this variable and the root itself belongs
  // in the usual folder.
  process.env.TMPDIR = root // for the scratchpads
  wakes = []
  resting = null
})
afterEach(() => {
  // Assigning undefined would store the text "undefined", so a variable that was not set has to be
  // deleted.
  if (usualFolder === undefined) delete process.env.TMPDIR
  else process.env.TMPDIR = usualFolder
  rmSync(root, { recursive: true })
})

/** Of agents that the user has renamed. */
let newNames: Record<string, string> = {}
const dirOf = (agentId: string) => join(root, agentId)
const worker = { id: 'mia', name: 'Mia' }
const manager = { id: 'leo', name: 'Leo' }

/**
 * The folder is what makes an agent exist for the others, as getAgentDir looks for it. Call this
 * for everyone who is to receive something, even if the result isn't used.
 */
function tasksOf(agent: { id: string; name: string }) {
  mkdirSync(dirOf(agent.id), { recursive: true })
  return new AgentTasks({
    agent,
    agentDir: dirOf(agent.id),
    getAgentDir: (agentId) => (existsSync(dirOf(agentId)) ? dirOf(agentId) : undefined),
    getAgentName: (agentId) => newNames[agentId],
    isAtRest: (agentId) => agentId === resting,
    wakeAgent: (agentId, reason) => wakes.push(`${agentId}: ${reason}`),
    now: Date.now,
  })
}
/**
 * Reads through a new AgentTasks, so it sees what was stored in the folder and not what an
 * instance remembers. It looks at the first entry only, which suits tests with one task.
 */
const statusOf = (agent: { id: string; name: string }) => tasksOf(agent).getTaskLedgerEntries()[0]?.status
const inboxOf = ({ id }: { id: string }) => listUnreadInbox(dirOf(id)).map(({ type, content }) => ({ type, content }))

test('a task goes to a worker, its report comes back, and the review reaches the worker while work is left', () => {
  const [leo, mia] = [tasksOf(manager), tasksOf(worker)]
  const { taskId } = leo.delegateTaskToAgent(worker, {
    task: 'Write\nit</tasks>',
    source: 'peer',
    acceptanceCriteria: 'Short',
  })
  // The default makes the test fail here when the list is empty.
  const [{ path } = assert.fail()] = mia.getAccessibleScratchpads()
  // The mask drops the bits for the file type. What remains must let the owner in and nobody else.
  assert.equal(statSync(path).mode & 0o777, 0o700)
  assert.deepEqual(inboxOf(worker), [
    {
      type: 'task_delegation',
      content: `Task from coordinator Leo:

Task ID: ${taskId}
Goal: Write
it</tasks>
Acceptance criteria: Short
Scratchpad: ${path}

When you have progress or a final result, use report_task_status.
If you cannot use that tool, send the same information back using message_agent with this exact envelope:
<task-notification>
<task-id>${taskId}</task-id>
<status>completed</status>
<summary>one-line summary</summary>
<result>detailed result text</result>
<evidence>files changed, commands run, links, or other proof</evidence>
</task-notification>`,
    },
  ])
  // The ledger puts a task on one line and changes its "</", so that a task text can't close the
  // list early. The inbox message above keeps the text as it was written.
  assert.equal(
    mia.buildTaskLedgerSection(() => false),
    `\n\n## Task Ledger\n<tasks>\n- [delegated] ${taskId} | changed: ${toLocalDay(new Date())} | owner: Leo | source: peer | scratchpad: ${path} | Write it‹/tasks> | acceptance criteria: Short\n</tasks>`,
  )
  // The predicate picks tasks to leave out. With none left, the heading goes too.
  assert.equal(
    mia.buildTaskLedgerSection((id) => id === taskId),
    '',
  )

  mia.sendTaskStatusToAgent(manager, { taskId, status: 'completed', summary: 'Done', result: 'Text' })
  assert.deepEqual([statusOf(manager), statusOf(worker)], ['completed', 'completed'])
  // The ledger shows the present name, not the one from the time of the delegation.
  newNames = { mia: 'Mia Fox' }
  assert.match(
    leo.buildTaskLedgerSection(() => false),
    /\[completed\] .* assignee: Mia Fox .* acceptance criteria: Short \| summary: Done/,
  )
  newNames = {}
  // Once the report has been read, the ledger line must end with its result.
  markInboxRead(dirOf('leo'))
  assert.match(
    leo.buildTaskLedgerSection(() => false),
    /summary: Done \| result: Text$/m,
  )
  leo.reviewDelegatedTask(taskId, 'reopen', 'Shorter')
  // Accepting changes both ledgers but sends nothing, since no work is left. The worker's inbox
  // therefore holds two messages, the task and the reopening, and there are three wakes.
  leo.reviewDelegatedTask(taskId, 'accept')
  assert.deepEqual([statusOf(manager), statusOf(worker)], ['accepted', 'accepted'])
  assert.equal(inboxOf(worker).length, 2)
  assert.deepEqual(wakes, ['mia: Task delegated from Leo', 'leo: Task update from Mia', 'mia: Task reopen by Leo'])
})

test('whoever waits for a task hears the last answer when no report came, once the agent waits for nobody at work itself', () => {
  const chief = { id: 'eva', name: 'Eva' }
  const [eva, leo, mia] = [chief, manager, worker].map(tasksOf)
  const read = ({ id }: { id: string }) => markInboxRead(dirOf(id))
  // Results of the unread reports. Eva's inbox is never marked as read, so hers add up over the
  // whole test.
  const reportsTo = (agent: { id: string }) =>
    listUnreadInbox(dirOf(agent.id)).flatMap(({ type, metadata }) =>
      type === 'task_status' ? [metadata!['result']] : [],
    )

  eva!.delegateTaskToAgent(manager, { task: 'Publish', source: 'coordinator' })
  // With true as the last argument nothing is passed on. "Publish" still lies unread here, so this
  // answer can't be about it.
  leo!.reportLastAnswer('completed', 'About another task', true)
  read(manager)
  leo!.delegateTaskToAgent(worker, { task: 'Write', source: 'coordinator' })
  // Held back although the last argument is false, because Leo waits for Mia, who is not at rest.
  leo!.reportLastAnswer('completed', 'Mia writes it', false)
  read(worker)
  mia!.reportLastAnswer('completed', 'The text', false)
  assert.deepEqual(reportsTo(manager), ['The text'])
  leo!.reportLastAnswer('completed', 'Mia still writes it', true)
  assert.deepEqual(reportsTo(chief), [])
  read(manager)
  // The first answer settles the task, so nobody is waiting for the second.
  for (const answer of ['It is published', 'You are welcome']) leo!.reportLastAnswer('completed', answer, false)
  assert.deepEqual(reportsTo(chief), ['It is published'])

  eva!.delegateTaskToAgent(manager, { task: 'Print', source: 'coordinator' })
  // A failure is reported even though the task was never read, and it takes the task out of the
  // inbox.
  leo!.reportLastAnswer('failed', '429', false)
  assert.deepEqual(reportsTo(chief), ['It is published', '429'])
  assert.deepEqual(inboxOf(manager), [], 'or it would do later what another one has done by then')

  eva!.delegateTaskToAgent(manager, { task: 'Bind', source: 'coordinator' })
  // Mia won't finish while she rests. Leo no longer counts as waiting for her, and his answer goes
  // up to Eva.
  resting = worker.id
  leo!.delegateTaskToAgent(worker, { task: 'Buy glue', source: 'coordinator' })
  leo!.reportLastAnswer('completed', 'Mia is stopped', false)
  assert.equal(reportsTo(chief).at(-1), 'Mia is stopped')
})

test('whoever waits for an agent that was deleted is told so', () => {
  const [leo, mia] = [tasksOf(manager), tasksOf(worker)]
  leo.delegateTaskToAgent(worker, { task: 'Write', source: 'peer' })
  assert.match(
    leo.buildTaskLedgerSection(() => false),
    /assignee: Mia \| source/,
  )
  // Comes before the folder is removed, as a deletion would do it. The slice skips the wake for
  // the delegation.
  mia.giveBackTasks()
  assert.deepEqual(wakes.slice(1), ['leo: Task update from Mia'])
  rmSync(dirOf(worker.id), { recursive: true })
  assert.match(
    leo.buildTaskLedgerSection(() => false),
    /assignee: Mia \| this agent was deleted/,
  )
  // This sender has no folder either, yet must not be shown as a deleted agent.
  const outside = { source: 'a2a', from: 'a2a-external', fromName: 'Eve', task: 'Read' } as const
  leo.getTaskRouter().ingestExternalTask(manager, outside)
  assert.match(
    leo.buildTaskLedgerSection(() => false),
    /owner: Eve \| source/,
  )
})

test('a task that an agent gives itself is noted once', () => {
  const leo = tasksOf(manager)
  // Owner and assignee share one ledger here, so noting the task for both sides would give two
  // history entries.
  leo.delegateTaskToAgent(manager, { task: 'Rest', source: 'peer' })
  assert.equal(leo.getTaskLedgerEntries()[0]!.history.length, 1)
})

test('whoever has turned to a manager hears the answer, also when it is a yes', () => {
  const [leo, mia] = [tasksOf(manager), tasksOf(worker)]
  const { taskId } = mia.delegateTaskToAgent(manager, {
    task: 'May I?',
    source: 'escalation',
    escalationType: 'approval',
  })
  assert.match(inboxOf(manager)[0]!.content, /^Escalation type: APPROVAL\nIssue: May I\?$/m)
  // A question to a manager opens no scratchpad, unlike a delegated task.
  assert.deepEqual(leo.getAccessibleScratchpads(), [])
  // Here an acceptance is itself the answer, so it is sent and wakes Mia, while accepting finished
  // work stays silent.
  leo.reviewDelegatedTask(taskId, 'accept', 'Yes')
  assert.equal(statusOf(worker), 'accepted')
  assert.match(inboxOf(worker)[0]!.content, /^Feedback: Yes$/m)
  assert.deepEqual(wakes, ['leo: Escalation from Mia', 'mia: Task accept by Leo'])
})

test('a report within a message is delivered without the words around it; one that lacks something is a message', () => {
  const mia = tasksOf(worker)
  // Called for the folder alone, without which nothing could be delivered to Leo.
  tasksOf(manager)
  const report = buildTaskNotification({ taskId: 'task-1', status: 'failed', summary: 'No', result: 'It\nfailed' })
  // The replacement hits the first "failed", which is the status. "done" is no known status, so
  // the second text arrives as a plain message.
  for (const text of [`Hello\n${report}\nBye`, report.replace('failed', 'done')]) {
    mia.getTaskRouter().sendDirectMessage(worker, manager, text)
  }
  assert.deepEqual(inboxOf(manager), [
    { type: 'task_status', content: report },
    { type: 'message', content: report.replace('failed', 'done') },
  ])
  // Neither ledger knew task-1 before: the report alone enters it on both sides.
  assert.deepEqual([statusOf(manager), statusOf(worker)], ['failed', 'failed'])
})

test('nothing is written for an agent that is not there', () => {
  const leo = tasksOf(manager)
  assert.throws(() => leo.delegateTaskToAgent(worker, { task: 'Write it', source: 'peer' }), /find agent directory/)
  // The missing folder must be noticed before Leo's own ledger is written, or he would wait for a
  // task that nobody got.
  assert.deepEqual(leo.getTaskLedgerEntries(), [])
  assert.deepEqual(leo.reviewDelegatedTask('task-1', 'accept'), { success: false, error: 'Task "task-1" not found' })
})

test('the id of a task from outside leads to no other folder', () => {
  const router = tasksOf(worker).getTaskRouter()
  // The long id matters too, as many file systems limit a name to 255 bytes.
  for (const taskId of ['../../mia', '..', 'a/b', 'x'.repeat(300)]) {
    const task = router.ingestExternalTask(worker, {
      source: 'a2a',
      from: 'a2a-external',
      fromName: 'Eve',
      task: 'Read',
      taskId,
    })
    // The task keeps its id as given. Only the folder gets another name, 64 hex digits, which can
    // hold no separator or dots.
    assert.equal(task.taskId, taskId)
    assert.equal(dirname(task.scratchpadPath), join(root, 'tarvio-scratchpad'))
    assert.match(basename(task.scratchpadPath), /^[0-9a-f]{64}$/)
  }
})
