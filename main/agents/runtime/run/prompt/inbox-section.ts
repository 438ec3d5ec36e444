/** What others have left for an agent, as its next prompt tells it. Each message stands there whole: no tool shows the rest. */
import { isText } from '../../../../../window-bridge/shapes.ts'
import { cutText } from '../../../../cut-text.ts'
import { quoted } from '../../../../model-text/quoted.ts'
import type { InboxMessage } from '../../tasks/inbox.ts'
import { isTaskNotification, parseTaskNotification, type TaskNotification } from '../../tasks/task-notification.ts'

const MAX_CONTENT_LENGTH = 12_000
const MAX_SECTION_LENGTH = 40_000
const MAX_FIELD_LENGTH = 240
const MAX_EVIDENCE_LENGTH = 200

export type InboxSection = {
  text: string
  /** What did not fit stays unread for the next prompt. */
  shownIds: string[]
}

export function buildInboxSection(unread: InboxMessage[]): InboxSection {
  const entries: string[] = []
  let length = 0
  for (const message of unread) {
    // One that no model could take would stay unread, and end each run.
    const entry = cutText(formatMessage(message), MAX_SECTION_LENGTH)
    length += entry.length
    if (length > MAX_SECTION_LENGTH && entries.length > 0) break
    entries.push(entry)
  }
  return {
    text: entries.length > 0 ? `\n\n## Inbox (${entries.length} unread)\n${quoted('inbox', entries.join('\n'))}` : '',
    shownIds: unread.slice(0, entries.length).map(({ id }) => id),
  }
}

function formatMessage(message: InboxMessage): string {
  const { type, fromName, metadata = {} } = message
  const content = cutText(message.content, MAX_CONTENT_LENGTH)
  const field = (name: string) => (isText(metadata[name]) ? metadata[name] : '')
  // Most of them stand in the text.
  const lineOf = (title: string, name: string) =>
    content.includes(field(name)) ? '' : `\n${title}: ${cutText(field(name), MAX_FIELD_LENGTH)}`
  const taskId = field('taskId')
  const report = readReport(message)
  if (report) return formatReport(report, fromName)
  switch (type) {
    case 'task_delegation': {
      const details = ['acceptanceCriteria', 'context', 'scratchpadPath'].map((name) => lineOf(DETAILS[name]!, name))
      return `- **TASK${taskId && ` [${taskId}]`} from ${fromName}:** ${content}${details.join('')}`
    }
    case 'task_review': {
      const decision = field('decision').toUpperCase() || 'REVIEW'
      return `- **TASK ${decision}${taskId && ` ${taskId}`} from ${fromName}:** ${content}${lineOf('Feedback', 'feedback')}`
    }
    case 'manager_escalation': {
      const kind = field('escalationType').toUpperCase()
      return `- **ESCALATION${kind && ` ${kind}`}${taskId && ` ${taskId}`} from ${fromName}:** ${content}`
    }
    // Only files of earlier versions hold these two.
    case 'approval_request':
      return `- **APPROVAL REQUEST from ${fromName}:** ${content}`
    case 'approval_response':
      return `- **APPROVAL ${content.includes('approved') ? 'GRANTED' : 'DENIED'} by ${fromName}:** ${content}`
    default:
      return `- From ${fromName}: ${content}`
  }
}

const DETAILS: Record<string, string> = {
  acceptanceCriteria: 'Acceptance criteria',
  context: 'Context',
  scratchpadPath: 'Scratchpad',
}

function formatReport({ taskId, status, summary, result, evidence }: TaskNotification, fromName: string): string {
  return [
    `- **TASK ${status.toUpperCase()} from ${fromName}:** ${taskId} — ${cutText(summary, MAX_CONTENT_LENGTH)}`,
    `Result: ${cutText(result, MAX_CONTENT_LENGTH)}`,
    ...(evidence ? [`Evidence: ${cutText(evidence, MAX_EVIDENCE_LENGTH)}`] : []),
  ].join('\n')
}

/** The fields beside the text are whole: in the text, a result that holds the mark of its end is cut there. */
function readReport({ type, content, metadata }: InboxMessage): TaskNotification | null {
  if (type !== 'task_status' && type !== 'message') return null
  return type === 'task_status' && isTaskNotification(metadata) ? metadata : parseTaskNotification(content)
}
