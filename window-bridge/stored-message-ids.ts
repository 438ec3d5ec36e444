/**
 * A further wording of a message is stored beside the earlier ones under `<conversation>:<id>:<role>:<time>`, where `id` is
 * that of the message in its page. It was such a longer one itself where the page had opened the conversation again.
 */
import type { ChatMessageRecord } from './chat.ts'

export function furtherId(conversationId: string, message: Pick<ChatMessageRecord, 'id' | 'role' | 'timestamp'>) {
  return `${conversationId}:${message.id}:${message.role}:${message.timestamp}`
}

export function idInPage(conversationId: string, storedId: string): string {
  if (!storedId.startsWith(conversationId) || storedId[conversationId.length] !== ':') return storedId
  return storedId.slice(conversationId.length + 1).replace(/:[a-z]+:\d+$/, '')
}

/** The same for all wordings of a message. */
export function commonId(conversationId: string, storedId: string): string {
  const id = idInPage(conversationId, storedId)
  return id === storedId ? id : commonId(conversationId, id)
}
