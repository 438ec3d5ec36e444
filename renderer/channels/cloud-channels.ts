/** Brings what other devices have changed into the page's lists. Each returns null when nothing is new. */
import { type Channel, type ChannelMessage, USER_MEMBER_ID } from '../../window-bridge/channels.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import type { SyncChatRow, SyncMessageRow } from '../state/sync/rows.ts'

/**
 * Chats that are channels carry this before the channel's own id, so other chats can come in the
 * same rows and are passed over.
 */
const CHANNEL_PREFIX = 'channel:'

/**
 * Rows apply in order on a map by id, so a later row for the same channel meets the result of the
 * earlier one. A replaced channel keeps its place; a new one goes to the end.
 */
export function mergeCloudChannels(known: Channel[], rows: SyncChatRow[]): Channel[] | null {
  const channels = new Map(known.map((channel) => [channel.id, channel]))
  let isChanged = false
  for (const row of rows) {
    // 'channel:ops' gives 'ops'. A bare 'channel:' gives an empty id and is skipped like a row
    // without the prefix.
    const id = isText(row.chat_id) && row.chat_id.startsWith(CHANNEL_PREFIX) && row.chat_id.slice(CHANNEL_PREFIX.length)
    if (!id) continue
    const channel = channels.get(id)
    if (row.deleted_at != null) {
      // The delete stands left of || so that it runs even when something has changed already.
      // Deleting an unknown channel reports no change.
      isChanged = channels.delete(id) || isChanged
    } else if (!channel || row.updated_at > channel.createdAt) {
      channels.set(id, toChannel(id, row, channel))
      isChanged = true
    }
  }
  return isChanged ? [...channels.values()] : null
}

/**
 * The row wins where it has a usable value, and the known channel fills the gaps. Creator and seed
 * kind are not read from the row, so without `known` they fall back to the user and null.
 */
function toChannel(id: string, row: SyncChatRow, known: Channel | undefined): Channel {
  const metadata = readMetadata(row.metadata)
  const textOf = (key: 'topic' | 'icon' | 'orgId' | 'divisionId') => {
    const { [key]: text } = metadata
    return isText(text) ? text : (known?.[key] ?? null)
  }
  return {
    id,
    name: row.title || known?.name || id,
    topic: textOf('topic'),
    icon: textOf('icon'),
    orgId: textOf('orgId'),
    divisionId: textOf('divisionId'),
    createdAt: row.created_at,
    createdBy: known?.createdBy ?? USER_MEMBER_ID,
    seedKind: known?.seedKind ?? null,
  }
}

/**
 * Broken JSON, or JSON that is no record, counts as no metadata, so one bad row does not stop the
 * whole merge.
 */
function readMetadata(text: string | null): Record<string, unknown> {
  try {
    const metadata: unknown = JSON.parse(text || '{}')
    return isRecord(metadata) ? metadata : {}
  } catch {
    return {}
  }
}

/**
 * Every row is stamped with `channelId` unchecked, so pass only rows of that channel.
 */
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
  // Oldest first; a message without a time counts as 0 and leads the list.
  const byTime = (one: ChannelMessage, other: ChannelMessage) => (one.createdAt ?? 0) - (other.createdAt ?? 0)
  return isChanged ? [...messages.values()].sort(byTime) : null
}

function toMessage(channelId: string, row: SyncMessageRow): ChannelMessage {
  // Any kind but 'agent' becomes 'user', and the kind also stands in for a missing sender id.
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
