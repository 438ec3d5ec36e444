/**
 * How a conversation stands in its file: JSON in the usual form of two spaces, so that each message is a block of lines of
 * its own. New messages are written behind the others, and the file is closed again. A crash in between cuts off what was
 * being written and nothing else, so a text that ends too early is read as far as it goes.
 */
import type { PromptPlace } from '../../../window-bridge/chat.ts'
import {
  type Check,
  isNumber,
  isRecord,
  isText,
  isTime,
  listOf,
  oneOf,
  orAbsent,
  orNull,
  recordOf,
} from '../../../window-bridge/shapes.ts'
import { parseJson } from '../../parse-json.ts'
import type { SavedChatSession } from '../chat-persistence.ts'
import type { MainChatMessage } from '../main-chat-session.ts'

export const BEFORE_MESSAGES = ',\n  "messages": ['
export const AFTER_MESSAGES = '\n  ]\n}'
const MESSAGE_START = '\n    {'
const MESSAGE_END = '\n    }'
/** In a message, what is said comes before them. */
const PICTURES = ',\n      "imageAttachments"'

/** Up to the first message. */
export function writeHead({ sessionId, projectPath, createdAt, updatedAt, model }: SavedChatSession): string {
  const head = JSON.stringify({ sessionId, projectPath, createdAt, updatedAt, model }, null, 2)
  return head.slice(0, -'\n}'.length) + BEFORE_MESSAGES
}

export function writeMessage(message: MainChatMessage): string {
  return `\n    ${JSON.stringify(message, null, 2).replaceAll('\n', '\n    ')}`
}

/** null when it is no conversation. Messages that cannot be read are left out. */
export function readSession(text: string): Omit<SavedChatSession, 'sessionId'> | null {
  const session = parseJson(text) ?? readAsFarAsItGoes(text)
  if (!isSession(session)) return null
  const { projectPath, createdAt, updatedAt, model, messages } = session
  return {
    projectPath: isText(projectPath) ? projectPath : null,
    createdAt: isTime(createdAt) ? createdAt : updatedAt,
    updatedAt,
    model: isText(model) ? model : null,
    messages: messages.filter(isMessage),
  }
}

/** What stands before the first message; undefined where a file is written in another way. */
export function readHead(text: string): Record<string, unknown> | undefined {
  const head = parseJson(`${text.slice(0, Math.max(0, text.indexOf(BEFORE_MESSAGES)))}\n}`)
  return isRecord(head) ? head : undefined
}

function readAsFarAsItGoes(text: string): object | undefined {
  const head = readHead(text)
  if (!head) return undefined
  const messages: unknown[] = []
  let start = text.indexOf(MESSAGE_START, text.indexOf(BEFORE_MESSAGES))
  while (start >= 0) {
    const end = text.indexOf(MESSAGE_END, start) + MESSAGE_END.length
    if (end < start) {
      const words = parseJson(text.slice(start, text.indexOf(PICTURES, start)) + MESSAGE_END)
      if (words) messages.push(words)
      break
    }
    const message = parseJson(text.slice(start, end))
    if (message) messages.push(message)
    start = text.indexOf(MESSAGE_START, message ? end : start + 1)
  }
  return { ...head, messages }
}

const isAnything: Check<unknown> = (_value): _value is unknown => true

const isSession = recordOf({
  projectPath: isAnything,
  createdAt: isAnything,
  updatedAt: isTime,
  model: isAnything,
  messages: listOf(isAnything),
})

/** Attachments are checked each time they are sent. */
const isMessage = recordOf({
  role: oneOf('user', 'assistant', 'tool', 'system'),
  content: orNull(isText),
  timestamp: isNumber,
  place: orAbsent(recordOf<PromptPlace>({ id: isText, after: orNull(isText) })),
  tool_calls: orAbsent(listOf(recordOf({ id: isText, function: recordOf({ name: isText, arguments: isText }) }))),
  tool_call_id: orAbsent(isText),
  imageAttachments: orAbsent(listOf(isRecord)),
  documentAttachments: orAbsent(listOf(isRecord)),
}) as Check<unknown> as Check<MainChatMessage>
