/** What the user's cloud keeps, as it sends and takes it. Times are milliseconds; of two versions the later `updated_at` holds. */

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
