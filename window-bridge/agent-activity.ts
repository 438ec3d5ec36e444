/** What the pages are told of an agent while it works. */

/** What a run has touched. */
export type ActivityIcon = {
  /** Each stands once in a run. */
  key: string
  label: string
  kind: 'connector' | 'web' | 'code'
  connectorId?: string
}

type OfAgent = { agentId: string; agentName: string; color: string; timestamp: number }

/** `tool_start`, `tool_end` and `run_done` are only sent while the agent answers the user in its chat. */
export type AgentActivityEvent = OfAgent &
  (
    | {
        type: 'tool_start'
        toolName: string
        toolLabel: string
        toolCallId: string
        params: unknown
        activityIcons: ActivityIcon[]
      }
    | { type: 'tool_end'; toolName: string; toolCallId: string; success: boolean; durationMs: number; error?: string }
    /** Whole in a chat with the user, else its beginning. */
    | { type: 'thought'; content: string; fullText?: boolean }
    | { type: 'tool_call'; content: string; toolName: string; activityIcons?: ActivityIcon[] }
    | { type: 'error'; content: string }
    | { type: 'delivery' | 'tool'; content: string }
    /** Its answer to a message of the user. */
    | { type: 'inbox'; content: string }
    | { type: 'run_done' }
  )

/** An agent answers a message of the user with nothing but an emoji. */
export type AgentReaction = {
  agentId: string
  agentName: string
  emoji: string
  /** How the user's message begins. */
  targetPromptSnippet: string
  timestamp: number
}

export type AgentActivityPushes = {
  'tarvio:agent-activity': [event: AgentActivityEvent]
  'tarvio:agent-reaction': [reaction: AgentReaction]
}
