/**
 * A model server that refuses a conversation as the real services do: what one of them refuses is refused here. A history
 * with a fault in it ends a conversation for good, since it is sent whole each time.
 */
import { type Answer, json } from './outside.ts'

/**
 * Puts a check of the whole conversation before a scripted answer. `strict` asks
 * `findHistoryFault` for the first fault and answers 400 with it, or else hands the call on. The
 * check walks the messages once, in order, carrying the open tool calls from one message to the
 * next, and looks at the tool list last. Nothing is kept between requests.
 */
type Message = {
  role: string
  content?: string | { type: string; text?: string; image_url?: { url: string } }[] | null
  tool_calls?: { id: string; function: { name: string; arguments: string } }[]
  tool_call_id?: string
}
type Request = { messages: Message[]; tools?: { function: { name: string } }[] }

/** Answers only when nothing is wrong with the request. */
export function strict(answer: Answer): Answer {
  return (call, response) => {
    const fault = findHistoryFault(call.body as Request)
    return fault ? json({ error: { message: fault } }, 400)(call, response) : answer(call, response)
  }
}

export function findHistoryFault({ messages, tools = [] }: Request): string | null {
  // Ids stay here after their result, so that none is used twice, while `unanswered` shrinks with
  // each result.
  const callIds = new Set<string>()
  let unanswered: string[] = []
  for (const [index, message] of messages.entries()) {
    const fault = (text: string) => `messages[${index}]: ${text}`
    if (message.role === 'tool') {
      // Results may come in any order, but one for each call: after calls a and b, the results b,
      // a pass and b, b do not.
      if (!unanswered.includes(message.tool_call_id!)) return fault('a tool result without a call before it')
      unanswered = unanswered.filter((id) => id !== message.tool_call_id)
    } else if (unanswered.length > 0) {
      return fault(`tool calls without a result: ${unanswered.join(', ')}`)
    }
    if (message.role === 'system' && index > 0) return fault('instructions stand at the beginning only')
    if (message.role === 'user' && messages[index - 1]?.role === 'user')
      return fault('two messages of the user in a row')
    const content = contentFault(message)
    if (content) return fault(content)
    for (const { id, function: called } of message.tool_calls ?? []) {
      if (!/^[\w-]{1,40}$/.test(id) || callIds.has(id)) return fault(`bad or repeated call id "${id}"`)
      if (!isToolName(called.name)) return fault(`bad tool name "${called.name}"`)
      // A call without arguments still needs "{}"; an empty string does not parse and is refused.
      if (!isJsonObject(called.arguments)) return fault('arguments are no JSON object')
      callIds.add(id)
      unanswered.push(id)
    }
  }
  // No later message is there to reveal calls left open at the very end.
  if (unanswered.length > 0) return `tool calls without a result: ${unanswered.join(', ')}`
  const names = tools.map((tool) => tool.function.name)
  if (names.length > 128 || new Set(names).size < names.length || !names.every(isToolName)) return 'bad list of tools'
  return null
}

function contentFault({ role, content, tool_calls }: Message): string | null {
  // Covers null, a missing content, an empty string and an empty list. Spaces get past this and
  // are refused below, even beside tool calls.
  if (!content?.length) return role === 'tool' || tool_calls?.length ? null : 'empty content'
  for (const part of typeof content === 'string' ? [{ type: 'text', text: content }] : content) {
    if (part.type === 'image_url') {
      if (role !== 'user') return 'only users send pictures'
      if (!isPicture(part.image_url!.url)) return 'not a picture of the type that it names'
    } else if (!part.text?.trim()) {
      // Cutting a text by its length can split an emoji, which leaves such a half.
      return 'empty text'
    } else if (!part.text.isWellFormed()) {
      return 'half a surrogate pair'
    }
  }
  return null
}

const isToolName = (name: string) => /^[\w-]{1,64}$/.test(name)

function isJsonObject(text: string): boolean {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null && !Array.isArray(value)
  } catch {
    return false
  }
}

const FIRST_BYTES: Record<string, string> = { png: 'iVBORw0KGgo', jpeg: '/9j/', gif: 'R0lGOD', webp: 'UklGR' }

function isPicture(url: string): boolean {
  const [, type, data = ''] = /^data:image\/(\w+);base64,([\w+/]+={0,2})$/.exec(url) ?? []
  // No base64 text begins with "!", so a type that is not in the table never matches.
  return type !== undefined && data.length % 4 === 0 && data.startsWith(FIRST_BYTES[type] ?? '!')
}
