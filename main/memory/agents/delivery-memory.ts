const MIN_MESSAGE_LENGTH = 20
const MAX_NAMES = 8
const KNOWN_NAMES = ['Tarvio', 'Claude Code', 'Calyxo', 'Gmail', 'Google Calendar', 'GoHighLevel']

type DeliveryMessage = {
  deliveryId: string
  threadId?: string | null
  parentDeliveryId?: string | null
  agentId: string
  agentName: string
  content: string
  timestamp: number
}

/** The memory of what the user wrote to an agent in a delivery thread; null for a few words. It belongs to the user's scope. */
export function rememberDeliveryMessage(
  message: DeliveryMessage,
): { key: string; value: string; tags: string[] } | null {
  const { deliveryId, threadId, parentDeliveryId, agentId, agentName, timestamp } = message
  const content = message.content.trim()
  if (content.length < MIN_MESSAGE_LENGTH) return null
  const names = findNames(content)
  const lines = [
    `${parentDeliveryId ? 'User reply in delivery thread' : 'User delivery message'} for ${agentName}.`,
    `Time: ${new Date(timestamp).toISOString()}`,
    threadId ? `Thread: ${threadId}` : '',
    parentDeliveryId ? `Parent delivery: ${parentDeliveryId}` : '',
    names.length > 0 ? `Related: ${names.map((name) => `[[${name}]]`).join(', ')}` : '',
    '',
    content,
  ]
  return {
    key: deliveryMemoryKey(agentId, deliveryId),
    value: lines.filter((line, index) => line || lines[index - 1]).join('\n'),
    tags: ['delivery', parentDeliveryId ? 'user-reply' : 'user-message', `agent:${agentId}`],
  }
}

export function deliveryMemoryKey(agentId: string, deliveryId: string): string {
  return `delivery:${agentId}:${deliveryId}`
}

/** Apart from those that are known, names are recognised by a capital letter within them. */
function findNames(text: string): string[] {
  const known = KNOWN_NAMES.filter((name) => new RegExp(`\\b${name}\\b`, 'i').test(text))
  const others = text.match(/\b[a-z]+[A-Z][A-Za-z0-9]+\b/g) ?? []
  return [...new Set([...known, ...others.filter((name) => name.length >= 4)])].slice(0, MAX_NAMES)
}
