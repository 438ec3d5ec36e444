/** What the pages may look up of an agent, and how they make and change one. */
import type { PlaybookEntry } from './agent-learning.ts'
import type { DelegatedTask } from './agent-tasks.ts'

/** The texts and numbers of a new agent may be missing or of another kind: the answer tells what is wrong. */
export type SpawnAgentRequest = {
  name?: string
  /** What it is there for. */
  role?: string
  goal?: string
  agentRole?: string
  adapterType?: string
  workspace?: object
  /** A cron expression, or words such as "every 30 minutes". */
  schedule?: string
  tools?: string[]
  budgetPerDay?: number
  isManager?: boolean
  /** A department's name. The first of the two counts. */
  department?: string
  departmentId?: string
  sectionId?: string
  promptToFollow?: string
  spawnedByName?: string
  /** An agent's id or name. */
  parentAgentId?: string
}

export type SpawnAgentAnswer =
  | { success: true; agentId: string; name: string; schedule: string; permissions: object; message: string }
  | { error: string; missingConnectors?: string[] }

type Outcome<Value extends object = object> = ({ success: true } & Value) | { success: false; error: string }

/** A line of what an agent's runs have said and done. */
export type AgentTranscriptLine = {
  role?: string
  content?: string
  /** What it said on the way to its answer. */
  narrationContent?: string
  timestamp?: string | number
  toolName?: string
  blocks?: unknown[]
  /** "chat" for what was said between the user and the agent. */
  displayMode?: string
  /** What has started the run. */
  source?: string
} & Record<string, unknown>

/** Only the lines that have these very values, from the `from`th of them on. */
export type TranscriptFilter = { displayMode?: string; source?: string; requestedBy?: string; from?: number }

export type AgentRunRecord = {
  runId: string
  agentId: string
  source: string
  status: 'completed' | 'failed' | 'blocked'
  enqueuedAt: number
  startedAt?: number
  finishedAt: number
  attemptCount: number
  taskPreview: string
  outputPreview?: string
  /** Why it failed or was blocked. */
  error?: string
}

export type AgentNote = { filename: string; name: string; description: string; type: string; modifiedAt: number }
export type AgentPlan = { id: string; task: string; plan: string; model: string; approved: boolean; createdAt: number }

export type AgentPatch = Partial<
  Record<
    | 'role'
    | 'goal'
    | 'promptToFollow'
    | 'model'
    | 'adapterType'
    | 'schedule'
    | 'name'
    | 'parentAgentId'
    | 'sectionId'
    | 'agentRole'
    | 'workingDirectory'
    | 'frequencyMode',
    string
  >
> & { isManager?: boolean; triggers?: Record<string, unknown>[] }

export type AgentDataRequests = {
  'dori:spawn-agent': (request: SpawnAgentRequest) => SpawnAgentAnswer
  /** Answers when the run has ended. */
  'dori:execute-agent': (agentId: string, task: string) => Outcome<{ output: string; tokensUsed: number }>
  /** Answers when the agent has answered. */
  'dori:message-agent': (agentId: string, text: string) => { output: string }
  /** Where other programs post what the agent is to work on. */
  'dori:get-webhook-url': (agentId: string) => string
  'dori:stop-agent': (agentId: string) => { success: true }
  'dori:delete-agent': (agentId: string) => { success: true }
  'dori:get-agent-transcript': (agentId: string, filter?: TranscriptFilter) => AgentTranscriptLine[]
  'dori:get-agent-run-ledger': (agentId: string, limit?: number) => AgentRunRecord[]
  'dori:get-agent-task-ledger': (agentId: string, limit?: number) => DelegatedTask[]
  'dori:review-agent-task': (
    agentId: string,
    taskId: string,
    decision: 'accept' | 'continue' | 'cancel',
    feedback?: string,
  ) => Outcome
  'dori:get-agent-memory-topics': (agentId: string) => AgentNote[]
  'dori:get-agent-memory-file': (agentId: string, filename: string) => string | null
  'dori:get-agent-plans': (agentId: string, limit?: number) => AgentPlan[]
  'dori:get-agent-playbook': (agentId: string) => string
  'dori:get-agent-learning': (agentId: string) => PlaybookEntry[]
  'dori:clear-agent-learning': (agentId: string) => { success: boolean }
  'tarvio:set-agent-goal': (agentId: string, goal: string) => boolean
  'tarvio:set-agent-manager': (agentId: string, isManager: boolean) => boolean
  'tarvio:update-agent': (agentId: string, patch: AgentPatch) => Outcome<{ changed: string[] }>
  'dori:update-agent-config': (
    agentId: string,
    changes: { name?: string; category?: string; color?: string; goal?: string },
  ) => void
  'dori:rename-agent': (agentId: string, name: string) => Outcome
  'dori:add-agent-trigger': (agentId: string, trigger: unknown) => Outcome
  'dori:remove-agent-trigger': (agentId: string, triggerId: string) => Outcome
  /** How the agent looks in the office scene. */
  'dori:set-agent-sprite': (agentId: string, spriteName: string) => { success: true }
  'dori:get-agent-sprite': (agentId: string) => string | null
  'dori:get-sprite-map': () => Record<string, string>
  /** A picture as a data URL. */
  'dori:get-sprite-profile': (spriteName: string) => string | null
  /** Whether another user of this computer stands where the program is that draws the office. */
  'office:is-foreign': () => boolean
  /** Lets the main chat answer in its first tab. */
  'tarvio:dashboard-prompt-main': (text: string) => Outcome
}
