import type { ChannelMessage } from '../../window-bridge/channels.ts'
import type { SyncMessageRow } from '../state/sync/rows.ts'

/** With what other devices have changed; null when nothing is new. */
export function mergeCloudMessages(
  channelId: string,
  known: ChannelMessage[],
  rows: SyncMessageRow[],
): ChannelMessage[] | null {
  const messages = new Map(known.map((message) => [message.id, message]))
  let isChanged = false
  for (const row of rows) {
    const { message_id: id } = row
    const message = messages.get(id)
    if (!id) continue
    if (row.deleted_at != null) {
      isChanged = messages.delete(id) || isChanged
    } else if (!message || (row.updated_at ?? 0) > message.createdAt) {
      messages.set(id, toMessage(channelId, row))
      isChanged = true
    }
  }
  const byTime = (one: ChannelMessage, other: ChannelMessage) => (one.createdAt ?? 0) - (other.createdAt ?? 0)
  return isChanged ? [...messages.values()].sort(byTime) : null
}

function toMessage(channelId: string, row: SyncMessageRow): ChannelMessage {
  const authorKind = row.sender_kind === 'agent' ? 'agent' : 'user'
  return {
    id: row.message_id,
    channelId,
    authorKind,
    authorId: row.sender_id || authorKind,
    body: row.content,
    createdAt: row.created_at,
    parentMessageId: null,
    editedAt: null,
  }
}
