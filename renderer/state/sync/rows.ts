/** What the user's cloud keeps, as it sends and takes it. Times are milliseconds; of two versions the later `updated_at` holds. */
import { type Check, isNumber, isText, oneOf, orAbsent, orNull, recordOf } from '../../../window-bridge/shapes.ts'
import type { AgentSyncRow } from '../../../window-bridge/sync.ts'

type Row = { created_at: number; updated_at: number /** Set in what tells of a deletion. */; deleted_at: number | null }

export type SyncChatRow = Row & {
  /** "dm:" and an agent's id, "channel:" and a channel's, or the bare id of a conversation of the main chat. */
  chat_id: string
  kind: 'dm' | 'channel'
  title: string | null
  agent_id: string | null
  /** JSON. */
  metadata: string | null
}

export type SyncMessageRow = Row & {
  message_id: string
  chat_id: string
  sender_kind: 'user' | 'agent' | 'system'
  sender_id: string | null
  content: string
  /** JSON. */
  attachments: string | null
}

export type SyncSkillRow = Row & {
  /** The name under which it is installed, or its id in the catalogue. */
  skill_id: string
  name: string
  description: string | null
  source: 'github' | 'marketplace'
  source_url: string | null
  enabled: 0 | 1
  /** JSON. What the catalogue says of it, never its text or code. */
  config: string
}

export type SyncMemoryRow = Row & {
  memory_id: string
  kind: string
  content: string
  source_chat_id: string | null
  /** JSON. */
  metadata: string | null
}

export type SyncRows = {
  chats: SyncChatRow
  messages: SyncMessageRow
  agents: AgentSyncRow
  skills: SyncSkillRow
  memories: SyncMemoryRow
}
export type SyncResource = keyof SyncRows

/** One for each account. */
export type SyncSettingsRecord = {
  /** JSON. */
  settings: string
  updated_at: number
}

export const KEY_FIELDS = {
  chats: 'chat_id',
  messages: 'message_id',
  agents: 'agent_id',
  skills: 'skill_id',
  memories: 'memory_id',
} as const satisfies { [Resource in SyncResource]: keyof SyncRows[Resource] }

export function keyOf(resource: SyncResource, row: object): string {
  return (row as Record<string, string>)[KEY_FIELDS[resource]]!
}

const optionalText = orAbsent(orNull(isText)) as Check<string | null>
const times = {
  created_at: isNumber,
  updated_at: (_value): _value is number => true, // a row without one is used, but does not count as seen
  deleted_at: orAbsent(orNull(isNumber)) as Check<number | null>,
} satisfies { [Field in keyof Row]: Check<Row[Field]> }

export const isChatRow = recordOf<Omit<SyncChatRow, 'kind'>>({
  chat_id: isText,
  title: optionalText,
  agent_id: optionalText,
  metadata: optionalText,
  ...times,
}) as Check<SyncChatRow>

export const isAgentRow = recordOf<AgentSyncRow>({
  agent_id: isText,
  name: isText,
  role: optionalText,
  system_prompt: optionalText,
  model: optionalText,
  permissions: optionalText,
  config: optionalText,
  ...times,
})

export const isSkillRow = recordOf<Pick<SyncSkillRow, 'skill_id' | 'enabled' | 'deleted_at'>>({
  skill_id: isText,
  enabled: oneOf(0, 1),
  deleted_at: times.deleted_at,
}) as Check<SyncSkillRow>

export const isMemoryRow = recordOf<Pick<SyncMemoryRow, 'memory_id'>>({ memory_id: isText }) as Check<SyncMemoryRow>

export const isSettingsRecord = recordOf<SyncSettingsRecord>({ settings: isText, updated_at: isNumber })
