/** An agent, as the pages list it. */
export type AgentStatusRow = {
  id: string
  name: string
  status: 'created' | 'idle' | 'running' | 'paused' | 'stopped' | 'failed' | 'pending_approval'
  /** How its last output begins. */
  lastOutput?: string
}

/** What an agent delivers to the desktop. */
type MainChatSystemMessage = {
  agentId: string
  agentName: string | null
  agentColor: string | null
  content: string
  timestamp: number
}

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
}

export type ApprovalResponse = Pick<
  ApprovalRequest,
  'approvalId' | 'agentId' | 'agentName' | 'toolName' | 'timestamp'
> & { approved: boolean }

export type AgentRequests = {
  /** Also answers an agent that no longer waits: that changes nothing. */
  'dori:respond-approval': (response: ApprovalResponse) => { success: true }
}

export type AgentPushes = {
  /** All agents, whenever something of one has changed. */
  'tarvio:agent-status-update': [agents: AgentStatusRow[]]
  'tarvio:main-chat-system-message': [message: MainChatSystemMessage]
  'tarvio:agent-approval-request': [request: ApprovalRequest]
}
