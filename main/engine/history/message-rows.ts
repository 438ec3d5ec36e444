/** How a message of a chat tab stands in its row. What the pages keep in it is stored as they give it. */
import type { ChatMessageRecord } from '../../../window-bridge/chat.ts'
import { isNumber, isRecord } from '../../../window-bridge/shapes.ts'

/**
 * `tool_call_id` is missing here because nothing is read back from it.
 */
export type MessageRow = {
  id: string
  role: ChatMessageRecord['role']
  content: string | null
  tool_calls: string | null
  metadata: string | null
  created_at: number
}

/**
 * Sets an optional field when the row has a value for it, so that an absent one does not appear as
 * a key with undefined. Columns with unreadable JSON count as empty, and the message still comes
 * back with its text.
 */
export function rowToMessage(row: MessageRow): ChatMessageRecord {
  const message: ChatMessageRecord = {
    id: row.id,
    role: row.role,
    content: row.content ?? '',
    timestamp: row.created_at,
  }
  const { toolName, toolInput, toolStatus } = parseRecord<ToolFields>(row.tool_calls)
  if (toolName) message.toolName = toolName
  if (toolInput) message.toolInput = toolInput
  if (toolStatus) message.toolStatus = toolStatus

  const kept = parseRecord<Partial<ChatMessageRecord>>(row.metadata)
  if (kept.attachments) message.attachments = kept.attachments
  if (kept.connectedWindows) message.connectedWindows = kept.connectedWindows
  if (kept.branches) message.branches = kept.branches
  // Checked as a number and not for truth, because 0 is a valid value.
  if (isNumber(kept.activeBranch)) message.activeBranch = kept.activeBranch
  if (kept.isUnfinished === true) message.isUnfinished = true
  if (kept.isPlan === true) message.isPlan = true
  if (kept.isWithdrawn === true) message.isWithdrawn = true
  // The name from `tool_calls` has precedence; the one in `metadata` is written for messages of
  // the assistant.
  if (kept.toolName) message.toolName ??= kept.toolName
  return message
}

/** The columns `tool_calls`, `tool_call_id` and `metadata`. */
export function messageColumns(message: ChatMessageRecord): [string | null, string | null, string | null] {
  const { role, toolName, attachments, connectedWindows, branches, activeBranch } = message
  const { isUnfinished, isPlan, isWithdrawn } = message
  // Spreading undefined, false or 0 adds nothing, so empty lists and flags that are not set leave
  // no trace in the stored text.
  const metadata = {
    ...(attachments?.length && { attachments }),
    ...(connectedWindows?.length && { connectedWindows }),
    ...(branches?.length && { branches }),
    ...(isNumber(activeBranch) && { activeBranch }),
    ...(isUnfinished && { isUnfinished }),
    ...(isPlan && { isPlan }),
    ...(isWithdrawn && { isWithdrawn }),
    ...(role === 'assistant' && toolName && { toolName }),
  }
  // A message without extras gets NULL rather than '{}'.
  const metadataText = Object.keys(metadata).length > 0 ? JSON.stringify(metadata) : null
  if (role !== 'tool') return [null, null, metadataText]
  const { toolInput = null, toolStatus = null } = message
  // The second value, for `tool_call_id`, is the tool's name. A null inside the JSON reads back as
  // a missing field.
  return [JSON.stringify({ toolName: toolName ?? null, toolInput, toolStatus }), toolName ?? null, metadataText]
}

type ToolFields = Pick<ChatMessageRecord, 'toolName' | 'toolInput' | 'toolStatus'>

/** Empty when the text holds no JSON record. */
function parseRecord<Fields extends object>(text: string | null): Partial<Fields> {
  if (!text) return {}
  try {
    const value: unknown = JSON.parse(text)
    // Just the outer shape is checked; the types of the fields are taken on trust, so callers test
    // what they depend on.
    return isRecord(value) ? (value as Partial<Fields>) : {}
  } catch {
    return {}
  }
}
