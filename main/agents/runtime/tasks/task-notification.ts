/** How a worker tells of its work. In a message the report stands between tags, so that it can be read out of other words. */
import { isText, oneOf, orAbsent, recordOf } from '../../../../window-bridge/shapes.ts'

export type TaskNotification = {
  taskId: string
  status: 'in_progress' | 'completed' | 'failed'
  summary: string
  result: string
  evidence?: string
}

const isReportStatus = oneOf('in_progress', 'completed', 'failed')
export const isTaskNotification = recordOf<TaskNotification>({
  taskId: isText,
  status: isReportStatus,
  summary: isText,
  result: isText,
  evidence: orAbsent(isText),
})

export function buildTaskNotification({ taskId, status, summary, result, evidence }: TaskNotification): string {
  return [
    '<task-notification>',
    `<task-id>${taskId}</task-id>`,
    `<status>${status}</status>`,
    `<summary>${summary}</summary>`,
    `<result>${result}</result>`,
    ...(evidence ? [`<evidence>${evidence}</evidence>`] : []),
    '</task-notification>',
  ].join('\n')
}

/** null when the text holds no complete report. */
export function parseTaskNotification(text: string): TaskNotification | null {
  const report = extractXmlTag(text, 'task-notification')
  const taskId = extractXmlTag(report, 'task-id')
  const status = extractXmlTag(report, 'status')
  const summary = extractXmlTag(report, 'summary')
  const result = extractXmlTag(report, 'result')
  if (!taskId || !isReportStatus(status) || !summary || !result) return null
  return { taskId, status, summary, result, evidence: extractXmlTag(report, 'evidence') || undefined }
}

/** Empty when there is none. */
function extractXmlTag(text: string, tag: string): string {
  const [opening, closing] = [`<${tag}>`, `</${tag}>`]
  const start = text.indexOf(opening)
  const end = start < 0 ? -1 : text.indexOf(closing, start + opening.length)
  return end < 0 ? '' : text.slice(start + opening.length, end).trim()
}
