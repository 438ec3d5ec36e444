/**
 * Gives conversations back what the pages could not store: when the app ends in the middle of a turn, the engine has kept
 * more of it than the pages.
 */
import type { ChatConversation, ChatMessageRecord } from '../../../window-bridge/chat.ts'
import { stripStoredContextPrefixes } from '../../../window-bridge/context-prefixes.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { Histories } from './backfill-chat-history.ts'
import type { SessionOpening, SessionTimes } from './chat-session-file-store.ts'
import { mapSessionToMessages } from './session-messages.ts'

const MAX_APART_MS = 30 * 60 * 1_000
const SAME_MOMENT_MS = 10_000

/** While the app runs, `until` leaves out what the pages are just about to store themselves. */
export function repairChatHistory(histories: Histories, until = Infinity): void {
  const { db, sessionFiles, log } = histories
  try {
    const incomplete = db.listIncompleteConversations()
    if (incomplete.length === 0) return // the session files are not even looked at
    const sessions = sessionFiles.listOpenings((session) =>
      incomplete.some((conversation) => conversation.id === session.sessionId || isNear(conversation, session)),
    )
    const all = db.listAllConversations()
    const repaired = incomplete
      .map((conversation) => repairConversation(histories, conversation, sessions, all, until))
      .filter((messages) => messages > 0)
    if (repaired.length === 0) return
    const messages = repaired.reduce((sum, count) => sum + count)
    log(`Repaired chat history from JSON sessions: conversations=${repaired.length} messages=${messages}`)
  } catch (error) {
    log(`Repair chat history failed: ${errorMessage(error)}`)
  }
}

/** Answers how many messages came back: all that were missing or, when they cannot be stored, none. */
function repairConversation(
  { db, sessionFiles, log }: Histories,
  conversation: ChatConversation,
  sessions: SessionOpening[],
  all: ChatConversation[],
  until: number,
): number {
  try {
    const stored = db.getMessages(conversation.id)
    const opening = findSession(conversation, stored, sessions, all)
    const session = opening && sessionFiles.loadSessionRecord(opening.sessionId)
    if (!session) return 0
    const messages = mapSessionToMessages(session).filter(({ timestamp }) => timestamp < until)
    const missing = findMissing(stored, messages)
    const recovered = missing.map(([index, message]) => ({
      ...message,
      id: `${conversation.id}:recovered:${message.role}:${index}`,
    }))
    if (recovered.length > 0) db.saveMessages(conversation, recovered)
    return recovered.length
  } catch (error) {
    log(`[chat-store] conversation ${conversation.id} not repaired: ${errorMessage(error)}`)
    return 0
  }
}

/**
 * The session of the same id, else the one that begins with the same words at about the same time. Chats often begin alike,
 * so a session is never taken for a conversation when another one began closer to it.
 */
function findSession(
  conversation: ChatConversation,
  stored: ChatMessageRecord[],
  sessions: SessionOpening[],
  all: ChatConversation[],
): SessionOpening | undefined {
  const own = sessions.find(({ sessionId }) => sessionId === conversation.id)
  if (own) return own
  const prompt = stored.find(({ role }) => role === 'user')
  const beginsAlike = ({ firstPrompt }: SessionOpening) =>
    firstPrompt !== null &&
    (titlesMatch(firstPrompt.text, conversation.title) || (prompt && holdsPrompt(firstPrompt.text, prompt.content)))
  /** Of a damaged database the names may be all that is left, and many say less than the prompt. */
  const beginsAtOnce = (session: SessionOpening) =>
    stored.length === 0 && timeBetween(conversation, session) < SAME_MOMENT_MS
  return sessions
    .filter((session) => (beginsAlike(session) || beginsAtOnce(session)) && isNear(conversation, session))
    .filter((session) => all.every((other) => timeBetween(conversation, session) <= timeBetween(other, session)))
    .sort((one, other) => timeBetween(conversation, one) - timeBetween(conversation, other))
    .at(0)
}

function isNear(conversation: ChatConversation, { createdAt, updatedAt }: SessionTimes): boolean {
  return (
    Math.abs(createdAt - conversation.createdAt) < MAX_APART_MS ||
    Math.abs(updatedAt - conversation.updatedAt) < MAX_APART_MS
  )
}

function timeBetween(conversation: ChatConversation, { firstPrompt, createdAt }: SessionOpening): number {
  return Math.abs((firstPrompt?.timestamp ?? createdAt) - conversation.createdAt)
}

export function titlesMatch(one: string | null, other: string | null): boolean {
  const [first, second] = [one, other].map((title) =>
    stripStoredContextPrefixes(title ?? '')
      .replace(/\s+/g, ' ')
      .replace(/\.\.\.$/, '') // stands where a long title was cut
      .trim()
      .toLowerCase(),
  )
  return Boolean(first && second) && (first!.startsWith(second!) || second!.startsWith(first!))
}

/** What the pages and the engine add to a prompt stands in paragraphs of its own. */
function holdsPrompt(text: string, typed: string): boolean {
  return `\n\n${text}\n\n`.includes(`\n\n${typed.trim()}\n\n`)
}

/**
 * Pages and engine note the same message a moment apart, and not always in the same words. So each message of the
 * conversation accounts for one of the session, and where an answer is stored, no other is added.
 */
function findMissing(stored: ChatMessageRecord[], session: ChatMessageRecord[]): [index: number, ChatMessageRecord][] {
  const unaccounted = [...stored]
  const hasAnswer = stored.some(({ role }) => role === 'assistant')
  return [...session.entries()].filter(([, message]) => {
    if (message.role === 'assistant') return !hasAnswer
    const index = unaccounted.findIndex((other) => isSameMessage(message, other))
    if (index >= 0) unaccounted.splice(index, 1)
    return index < 0
  })
}

function isSameMessage(message: ChatMessageRecord, stored: ChatMessageRecord): boolean {
  if (message.role !== stored.role) return false
  return message.role === 'tool' ? message.toolName === stored.toolName : holdsPrompt(message.content, stored.content)
}
