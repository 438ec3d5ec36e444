/** Makes the cloud's rows of what the pages and the main process know. */
import type { MarketplaceItem } from '../../../window-bridge/marketplace.ts'
import type { MemorySyncRecord } from '../../../window-bridge/memory.ts'
import type { AgentSyncRow } from '../../../window-bridge/sync.ts'
import type { ChatToPush, MessageToPush } from './cloud-push.ts'
import type { SyncChatRow, SyncMemoryRow, SyncMessageRow, SyncSkillRow } from './rows.ts'

/**
 * Missing times become one shared "now", so a chat without updatedAt counts as changed at this
 * moment. CloudClient drops a row that is older than the one waiting under the same key.
 */
export function adaptChat(chat: ChatToPush): SyncChatRow {
  const now = Date.now()
  return {
    chat_id: chat.id,
    kind: chat.kind,
    title: chat.title ?? null,
    agent_id: chat.agentId ?? null,
    metadata: chat.metadata ? JSON.stringify(chat.metadata) : null,
    created_at: chat.createdAt ?? now,
    updated_at: chat.updatedAt ?? now,
    deleted_at: chat.deletedAt ?? null,
  }
}

/**
 * updated_at repeats createdAt, so the same message pushed twice has equal times and the later
 * push replaces the one still waiting.
 */
export function adaptMessage(message: MessageToPush): SyncMessageRow {
  const { id, chatId, senderKind, senderId, content, createdAt } = message
  return {
    message_id: id,
    chat_id: chatId,
    sender_kind: senderKind,
    sender_id: senderId,
    content,
    attachments: null,
    created_at: createdAt,
    updated_at: createdAt,
    deleted_at: null,
  }
}

type KnownAgent = { id: string; name?: string; createdAt: number; updatedAt: number; deletedAt?: number }

/** For an agent of which no more is known. */
export function adaptAgent({ id, name = '', createdAt, updatedAt, deletedAt }: KnownAgent): AgentSyncRow {
  // What is unknown goes out as null. The null config is read as an empty record when
  // agent-parts.ts splits the row.
  return {
    agent_id: id,
    name,
    role: null,
    system_prompt: null,
    model: null,
    permissions: null,
    config: null,
    created_at: createdAt,
    updated_at: updatedAt,
    deleted_at: deletedAt ?? null,
  }
}

/**
 * The times are the record's own and not the moment of sending, so an old memory does not pass for
 * a new one.
 */
export function adaptMainMemoryEvent(record: MemorySyncRecord): SyncMemoryRow {
  return {
    memory_id: record.memory_id,
    kind: record.kind,
    content: record.content,
    source_chat_id: null,
    metadata: JSON.stringify(record.metadata),
    created_at: record.created_at,
    updated_at: record.updated_at,
    deleted_at: record.deleted_at ?? null,
  }
}

/**
 * The id falls back to item.id for an empty installName as well, because of the ||.
 * adaptRemovedSkill has to build it the same way, or a removal would name another skill than the
 * install did. Every source but 'github' is sent as 'marketplace'.
 */
export function adaptSkill(item: MarketplaceItem): SyncSkillRow {
  const { installType, marketplace, version, author, tags, category, isSkillMd } = item
  const now = Date.now()
  return {
    skill_id: item.installName || item.id,
    name: item.name,
    description: item.description,
    source: item.source === 'github' ? 'github' : 'marketplace',
    source_url: item.repoUrl,
    enabled: 1,
    config: JSON.stringify({ installType, marketplace, version, author, tags, category, isSkillMd }),
    created_at: now,
    updated_at: now,
    deleted_at: null,
  }
}

/**
 * A removal is sent as a row too, switched off and with deleted_at set. All three times are the
 * same moment.
 */
export function adaptRemovedSkill({ installName, id, name }: MarketplaceItem): SyncSkillRow {
  const now = Date.now()
  return {
    skill_id: installName || id,
    name,
    description: null,
    source: 'marketplace',
    source_url: null,
    enabled: 0,
    config: '{}',
    created_at: now,
    updated_at: now,
    deleted_at: now,
  }
}
