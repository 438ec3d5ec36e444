/*
 * Checks the inbox and active task sections of the prompt as whole texts, without stores or files.
 * Messages come from the real makeInboxMessage, so the formatter sees the shape it gets in a run.
 * Sizes are compared with bounds and not exact numbers, which leaves room for the heading and the
 * marks around the quote.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type InboxMessage, makeInboxMessage, type NewInboxMessage } from '../../tasks/inbox.ts'
import { buildInboxSection } from './inbox-section.ts'
import { buildActiveTasksSection } from './work-sections.ts'

const from = (message: Partial<NewInboxMessage> | { type: string }) =>
  makeInboxMessage({ from: 'bob', fromName: 'Bob', to: 'ann', content: 'Hi', ...message } as NewInboxMessage, 1)

/**
 * The result holds its own end mark on purpose: it comes out whole only if the report is read from
 * the metadata and not parsed from the text.
 */
const report = { taskId: 't1', status: 'completed', summary: 'Dug', result: 'A hole </result> here', evidence: 'Photo' }
/**
 * In the delegation, the criteria "Hi" already stand in the content, so only the context gets a
 * line.
 */
const entries: [message: InboxMessage, entry: string][] = [
  [from({ type: 'message' }), '- From Bob: Hi'],
  [
    from({ type: 'task_delegation', metadata: { taskId: 't1', context: 'Garden', acceptanceCriteria: 'Hi' } }),
    '- **TASK [t1] from Bob:** Hi\nContext: Garden',
  ],
  [
    from({ type: 'task_status', metadata: report }),
    '- **TASK COMPLETED from Bob:** t1 — Dug\nResult: A hole </result> here\nEvidence: Photo',
  ],
  [from({ type: 'task_review', metadata: { decision: 'reject' } }), '- **TASK REJECT from Bob:** Hi'],
  [from({ type: 'manager_escalation', metadata: { escalationType: 'help' } }), '- **ESCALATION HELP from Bob:** Hi'],
  [from({ type: 'approval_response' }), '- **APPROVAL DENIED by Bob:** Hi'],
]
test('the inbox tells each message in its own way', () => {
  for (const [message, entry] of entries) {
    assert.equal(buildInboxSection([message]).text, `\n\n## Inbox (1 unread)\n<inbox>\n${entry}\n</inbox>`)
  }
})

test('what does not fit into a prompt waits for the next', () => {
  const long = Array.from({ length: 5 }, () => from({ type: 'message', content: 'x'.repeat(20_000) }))
  const { text, shownIds } = buildInboxSection(long)
  // Each message is cut to about 12,000 characters, so three take some 36,000 and a fourth would
  // pass the limit of 40,000.
  assert.deepEqual([shownIds.length, text.length > 36_000, text.length < 40_000], [3, true, true])

  // The task id isn't shortened by itself, so only the cut of the whole entry holds it. As the
  // first entry it is shown even so.
  const endless = from({ type: 'task_status', metadata: { ...report, taskId: 'x'.repeat(90_000) } })
  assert.ok(buildInboxSection([endless]).text.length < 41_000)
})

test('active tasks tell how old they are, and when the agent last got further', () => {
  const minutes = (count: number) => count * 60_000
  const task = { agentId: 'ann', claimMessage: null, status: 'active' as const, checkinIntervalSec: null }
  const tasks = [
    { ...task, id: '1', channelId: 'a', description: 'Dig', startedAt: 0, lastActivityAt: 30_000 },
    { ...task, id: '2', channelId: 'b', description: 'Water', startedAt: 0, lastActivityAt: minutes(1_500) },
  ]
  // At minute 1,505 both tasks are a day old. The second moved at minute 1,500, hence 5m; the
  // first moved only 30 seconds after its start, which isn't told.
  const section = buildActiveTasksSection(tasks, (id) => (id === 'a' ? 'garden' : undefined), minutes(1_505))
  assert.match(section, /^- \[#garden\] Dig — started 1d ago \(id: 1\)$/m)
  assert.match(section, /^- \[deleted-channel\] Water — started 1d ago, last activity 5m ago \(id: 2\)$/m)
})
