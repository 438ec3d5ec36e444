import type { AgentDataRequests } from './agent-data.ts'
import type { AgentAutomationSummary } from './automation-traces.ts'

/** An agent, as the pages list it. What is optional is absent where it does not apply. */
export type AgentStatusRow = {
  id: string
  name: string
  status: 'created' | 'idle' | 'running' | 'paused' | 'stopped' | 'failed' | 'pending_approval'
  unreadInboxCount: number
  taskSummary: AgentTaskSummary
  automationSummary?: AgentAutomationSummary
  /** Of its own browser, while that is open. */
  browserSession?: object
  runState?: 'idle' | 'queued' | 'running' | 'waiting' | 'retrying' | 'completed' | 'failed' | 'blocked'
  queuedJobs?: number
  activeRunId?: string
  lastRunId?: string
  lastRunStatus?: string
  lastRunSource?: string
  lastRunStartedAt?: number
  lastRunFinishedAt?: number
  blockedReason?: string
  model: string
  /** How its last output begins. */
  lastOutput?: string
  /** The cron expression, while the schedule is in force. */
  nextRun?: string
  tokensToday: number
  tokenBudget: number
  failCount: number
  createdAt: number
  deliveryCount: number
  schedule?: string
  role: string
  agentRole: string
  adapterType: string
  category: string
  color: string
  spawnedBy?: string
  spawnedByName?: string
  importedFromUrl?: string
  hasImportSpec: boolean
  parentAgentId?: string
  goal?: string
  promptToFollow?: string
  isManager?: boolean
  sectionId?: string
  orgId?: string
  divisionId?: string
  departmentName?: string
  workingDirectory?: string
  triggers: { id: string; type: string; enabled: boolean; config: Record<string, unknown> }[]
  frequencyMode?: string
}

export type AgentTaskSummary = {
  total: number
  /** Handed to others, who have not finished. */
  delegatedOpen: number
  /** Finished by others. */
  needsReview: number
  assignedOpen: number
}

/** What an agent delivers to the desktop. */
type MainChatSystemMessage = {
  agentId: string
  agentName: string | null
  agentColor: string | null
  content: string
  timestamp: number
}

/** What an agent writes to the user. It also stands in the inbox. */
export type AgentMessage = { agentId: string; agentName: string; color: string; timestamp: number; content: string }

/** An agent waits for the user's word before it uses a tool. After five minutes without one it counts as denied. */
export type ApprovalRequest = {
  approvalId: string
  agentId: string
  agentName: string
  /** Any colour that a stylesheet takes. */
  agentColor?: string
  toolName: string
  /** What the call will do, in one line. */
  toolDescription: string
  parameters: Record<string, unknown>
  timestamp: number
  /** When the page hears of it only later. */
  waitedMs?: number
}

export type ApprovalResponse = Pick<
  ApprovalRequest,
  'approvalId' | 'agentId' | 'agentName' | 'toolName' | 'timestamp'
> & { approved: boolean }

/** It is missing everywhere, and comes back at the next start once its file can be read. */
export type UnreadableAgent = { file: string; error: string }

export type AgentRequests = AgentDataRequests & {
  'dori:list-agents': () => AgentStatusRow[]
  'tarvio:list-unreadable-agents': () => UnreadableAgent[]
  /** Also answers an agent that no longer waits: that changes nothing. */
  'dori:respond-approval': (response: ApprovalResponse) => { success: true }
}

export type AgentPushes = {
  /** All agents, whenever something of one has changed. */
  'tarvio:agent-status-update': [agents: AgentStatusRow[]]
  /** It has failed several times in a row, and runs again when the user asks for it. */
  'tarvio:agent-auto-paused': [agent: { agentId: string; agentName: string; failures: number }]
  'tarvio:main-chat-system-message': [message: MainChatSystemMessage]
  'tarvio:agent-approval-request': [request: ApprovalRequest]
  'tarvio:agent-help-request': [request: AgentMessage & { urgency: 'low' | 'medium' | 'high' }]
  /** Meant for a manager that the agent does not have. */
  'tarvio:agent-message': [message: AgentMessage]
}
