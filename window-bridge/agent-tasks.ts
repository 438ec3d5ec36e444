/** Tasks that one agent has handed to another, as both keep them. */
export type TaskSource = 'coordinator' | 'peer' | 'escalation' | 'a2a' | 'external'
export type EscalationType = 'info' | 'approval' | 'help'
export type DelegatedTaskStatus =
  'delegated' | 'in_progress' | 'completed' | 'failed' | 'accepted' | 'rejected' | 'reopened' | 'cancelled'

export type TaskEvent = {
  id: string
  type: 'created' | 'status_update' | 'review'
  actorId: string
  actorName: string
  timestamp: number
  /** The task's, after the event. */
  status: DelegatedTaskStatus
  summary?: string
  result?: string
  feedback?: string
  evidence?: string
  metadata?: Record<string, unknown>
}

export type DelegatedTask = {
  id: string
  /** An agent, or a sender outside of Tarvio. Empty when only a report has told of the task. */
  ownerAgentId: string
  ownerAgentName: string
  assigneeAgentId: string
  assigneeAgentName: string
  source: TaskSource
  escalationType?: EscalationType
  /** A folder that the owner and the assignee share. Escalations have none. */
  scratchpadPath?: string
  task: string
  context?: string
  acceptanceCriteria?: string
  metadata?: Record<string, unknown>
  status: DelegatedTaskStatus
  createdAt: number
  updatedAt: number
  /** The message that brought the task. */
  lastInboxMessageId?: string
  latestSummary?: string
  latestResult?: string
  evidence?: string
  reviewFeedback?: string
  /** The oldest event first. */
  history: TaskEvent[]
}
