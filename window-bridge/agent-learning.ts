/** What an agent has learned from one run, or from several of which only this is left. */
export type PlaybookEntry = {
  id: string
  timestamp: number
  taskSummary: string
  toolsUsed: string[]
  success: boolean
  /** The lesson, in one line. */
  pattern: string
  tokenCost: number
}

export type AgentLearningPushes = {
  'tarvio:agent-learning-update': [update: { agentId: string; entry: PlaybookEntry }]
}
