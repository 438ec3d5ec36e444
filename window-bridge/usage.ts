/** What the model calls used and cost, as the pages show it. */

/** What a call was for. */
export type UsageFeature =
  | 'chat'
  | 'agent'
  | 'verification'
  | 'channel-classifier'
  | 'cua'
  | 'cua-planner'
  | 'image-gen'
  | 'image-edit'
  | 'tts'
  | 'stt'
  | 'embedding'
  | 'moderation'
  | 'video-gen'

/** One call in the ledger. */
export type UsageEntry = {
  /** Epoch milliseconds. */
  timestamp: number
  feature: UsageFeature
  model: string
  providerId: string
  /** With the cached ones. */
  inputTokens: number
  outputTokens: number
  cachedTokens: number
  /** Input and output. */
  totalTokens: number
  costUsd: number
  agentId?: string
  /** Names the job within the feature, such as "memory-extraction". */
  taskKey?: string
}

export type UsageBucket = { calls: number; tokens: number; costUsd: number }

export type UsageSummary = {
  totalCostUsd: number
  totalInputTokens: number
  totalOutputTokens: number
  totalCachedTokens: number
  totalCalls: number
  byFeature: Record<string, UsageBucket>
  byModel: Record<string, UsageBucket>
  byProvider: Record<string, UsageBucket>
  /** Counts only the calls of agents. */
  byAgent: Record<string, UsageBucket>
}

export type UsageTotals = {
  inputTokens: number
  outputTokens: number
  cachedTokens: number
  totalTokens: number
  calls: number
}

/** What one agent used, apart from the models on the user's own machine. */
export type AgentTokenSummary = {
  agentId: string
  today: UsageTotals
  total: UsageTotals
  byModel: Record<string, UsageTotals>
  /** True for an agent that has only used models on the user's own machine. */
  localOnly: boolean
  /** Epoch milliseconds. */
  lastUpdated: number
}

export type UsageRequests = {
  /** All that is in the ledger when the period is neither 'session' nor 'today'. */
  'dori:get-usage-summary': (period?: string) => UsageSummary
  'dori:get-usage-entries': (count?: number) => UsageEntry[]
  'tarvio:telemetry-get-agent-tokens': (agentId: string) => AgentTokenSummary
  'tarvio:telemetry-export-agent-tokens-csv': (agentId: string) => string
}
