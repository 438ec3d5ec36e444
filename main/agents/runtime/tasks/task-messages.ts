/** The words in which agents hand work to each other. */
import type { EscalationType } from '../../../../window-bridge/agent-tasks.ts'
import type { ReviewDecision } from './task-ledger.ts'
import { buildTaskNotification } from './task-notification.ts'

type CoordinatorTask = {
  coordinatorName: string
  taskId: string
  task: string
  context?: string
  acceptanceCriteria?: string
  scratchpadPath?: string
}

/**
 * The envelope at the end is made by buildTaskNotification, so that the example keeps the form
 * which parseTaskNotification reads. It carries the real task id, for the worker to copy; the
 * other fields describe what belongs in them.
 */
export function buildCoordinatorTaskMessage(message: CoordinatorTask): string {
  const { coordinatorName, taskId, task, context, acceptanceCriteria, scratchpadPath } = message
  // Optional lines are spread in as lists, so an absent one leaves no gap, while the empty texts
  // are blank lines on purpose. With only a context given, the lines are Task ID, Goal and
  // Context.
  return [
    `Task from coordinator ${coordinatorName}:`,
    '',
    `Task ID: ${taskId}`,
    `Goal: ${task}`,
    ...lineOf('Acceptance criteria', acceptanceCriteria),
    ...lineOf('Context', context),
    ...lineOf('Scratchpad', scratchpadPath),
    '',
    'When you have progress or a final result, use report_task_status.',
    'If you cannot use that tool, send the same information back using message_agent with this exact envelope:',
    buildTaskNotification({
      taskId,
      status: 'completed',
      summary: 'one-line summary',
      result: 'detailed result text',
      evidence: 'files changed, commands run, links, or other proof',
    }),
  ].join('\n')
}

/** Its position tells each worker to have all its work reviewed, after which the user gets it. */
export const REPORTING_RULE =
  'Whoever has given you a task or turned to you gets your report on it or, without one, your last answer, and brings the user the whole result. So neither submit nor publish your part of it yourself.'

type TaskReview = {
  reviewerName: string
  taskId: string
  decision: ReviewDecision
  task: string
  feedback?: string
  acceptanceCriteria?: string
}

/**
 * Reject and reopen close with the same words, so only the first line, with the decision in
 * capitals, tells the worker which of the two it was.
 */
export function buildTaskReviewMessage(review: TaskReview): string {
  const { reviewerName, taskId, decision, task, feedback, acceptanceCriteria } = review
  return [
    `Task review from ${reviewerName}: ${decision.toUpperCase()}`,
    '',
    `Task ID: ${taskId}`,
    `Task: ${task}`,
    ...lineOf('Acceptance criteria', acceptanceCriteria),
    ...lineOf('Feedback', feedback),
    '',
    WHAT_FOLLOWS[decision],
  ].join('\n')
}

/**
 * Stands above WHAT_FOLLOWS, which reads it while the module loads.
 */
const GO_ON = 'Please continue the task and report back with report_task_status when ready.'
const WHAT_FOLLOWS: Record<ReviewDecision, string> = {
  // Only who has turned to its manager is told so. Its report would be accepted as well, and so on without end.
  accept: 'Go on with your work. There is no need to report back on this.',
  reject: GO_ON,
  reopen: GO_ON,
  cancel: 'This task has been cancelled. Stop work unless you are reassigned.',
}

type ManagerEscalation = {
  workerName: string
  managerName: string
  taskId: string
  escalationType: EscalationType
  issue: string
}

/**
 * A full record, so that a new escalation type needs its own closing words before this compiles.
 */
const WHAT_A_MANAGER_DOES: Record<EscalationType, string> = {
  approval: 'Review the request and respond with a concrete decision or follow-up delegation.',
  help: 'Review the blocker, give guidance, or delegate the next step.',
  info: 'Review the update and decide whether follow-up action is needed.',
}

/**
 * Goes the other way, from worker to manager. It asks for no report and so holds no envelope; the
 * type picks the closing line.
 */
export function buildManagerEscalationMessage(escalation: ManagerEscalation): string {
  const { workerName, managerName, taskId, escalationType, issue } = escalation
  return [
    `Manager escalation for ${managerName}:`,
    '',
    `Task ID: ${taskId}`,
    `From: ${workerName}`,
    `Escalation type: ${escalationType.toUpperCase()}`,
    `Issue: ${issue}`,
    '',
    WHAT_A_MANAGER_DOES[escalationType],
  ].join('\n')
}

/**
 * A list and not a text, so that spreading it adds one line or none. An empty text counts as
 * absent: 'For Friday' under 'Context' gives one line, '' gives none.
 */
function lineOf(name: string, value: string | undefined): string[] {
  return value ? [`${name}: ${value}`] : []
}
