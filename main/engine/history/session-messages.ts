/*
 * Rebuilds a tab's chat records from a stored session in one pass, in which messages with tool
 * calls leave the names of those calls in a map for the tool results that follow them.
 */
import type { ChatMessageRecord } from '../../../window-bridge/chat.ts'
import { stripStoredContextPrefixes } from '../../../window-bridge/context-prefixes.ts'
import type { SavedChatSession } from '../chat-persistence.ts'
import { shownMessages } from '../turn/shown-messages.ts'

/** The messages of a conversation that the engine has stored, as a tab shows them. */
export function mapSessionToMessages({ sessionId, messages }: SavedChatSession): ChatMessageRecord[] {
  const toolNames = new Map<string | undefined, string>()
  return shownMessages(messages).map(({ role, content, timestamp, tool_calls = [], tool_call_id }, index) => {
    for (const call of tool_calls) toolNames.set(call.id, call.function.name)
    const text = content ?? ''
    const message = { id: `${sessionId}:${index}`, role, content: text, timestamp }
    if (role === 'user') return { ...message, content: stripStoredContextPrefixes(text) }
    if (role !== 'tool') return message
    // Undefined when no message up to here held the call; the record then has no `toolName` key at
    // all, rather than an empty one.
    const toolName = toolNames.get(tool_call_id)
    return { ...message, toolStatus: 'completed', ...(toolName && { toolName }) }
  })
}
