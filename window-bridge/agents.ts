/** An agent, as the pages list it. */
export type AgentStatusRow = {
  id: string
  name: string
  status: 'created' | 'idle' | 'running' | 'paused' | 'stopped' | 'failed' | 'pending_approval'
  /** How its last output begins. */
  lastOutput?: string
}

/** What an agent delivers to the desktop. */
export type MainChatSystemMessage = {
  agentId: string
  agentName: string | null
  agentColor: string | null
  content: string
  timestamp: number
}

export type AgentPushes = {
  /** All agents, whenever something of one has changed. */
  'tarvio:agent-status-update': [agents: AgentStatusRow[]]
  'tarvio:main-chat-system-message': [message: MainChatSystemMessage]
}
