/**
 * The conversations as the engine holds them, each in a file of its own, so that they can go on after a restart. A message
 * is written once: saving adds what is new at the end of the file, however long the conversation is.
 */
import { closeSync, existsSync, mkdirSync, openSync, readdirSync, readFileSync, readSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { SessionSummary, SessionTimelineEntry } from '../../../window-bridge/chat.ts'
import { stripStoredContextPrefixes } from '../../../window-bridge/context-prefixes.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isTime } from '../../../window-bridge/shapes.ts'
import { isFileName } from '../../files/is-file-name.ts'
import type { ChatPersistence, SavedChatSession } from '../chat-persistence.ts'
import type { MainChatMessage } from '../main-chat-session.ts'
import { appendToSessionFile, writeSessionFile } from './session-file.ts'
import { AFTER_MESSAGES, BEFORE_MESSAGES, readHead, readSession, writeHead } from './session-text.ts'

/**
 * Files with another ending are not listed, such as a leftover `half.json.tmp`.
 */
const ENDING = '.json'
/** Enough to tell when a conversation was. */
const HEAD_BYTES = 4 * 1024
/** Nearly always enough to hold the first prompt. */
const OPENING_BYTES = 64 * 1024

/** What tells one conversation from another. */
export type SessionOpening = Omit<SavedChatSession, 'messages' | 'model'> & {
  /**
   * Null when no message of the user has text; otherwise without the context that was stored in
   * front of it.
   */
  firstPrompt: { text: string; timestamp: number } | null
  /** Bytes. */
  size: number
}

/** When a conversation began and was last changed. */
export type SessionTimes = Pick<SessionOpening, 'sessionId' | 'createdAt' | 'updatedAt'>

/** Kept with the last message of a file. */
type FileEnd = { path: string; messages: number; headBytes: number; end: number }

type Dependencies = { root: string; log: (message: string) => void }

export class ChatSessionFileStore implements ChatPersistence {
  readonly #folder: string
  readonly #log: (message: string) => void
  /**
   * The key is the message object itself, so equal copies are not recognized and lead to a full
   * write. Entries vanish together with their messages, without any clearing.
   */
  readonly #ends = new WeakMap<MainChatMessage, FileEnd>()

  constructor({ root, log }: Dependencies) {
    this.#folder = join(root, 'sessions')
    this.#log = log
    mkdirSync(this.#folder, { recursive: true })
  }

  /**
   * Extends the file when it is still as this store left or loaded it, and otherwise writes it
   * whole. Needs at least one message, since the end of the file is remembered with the last.
   */
  saveSession(session: SavedChatSession): void {
    const { sessionId, messages } = session
    if (!isFileName(sessionId)) throw new Error(`"${sessionId}" cannot name a conversation`)
    const path = this.#pathOf(sessionId)
    const head = Buffer.from(writeHead(session))
    const stored = this.#findStored(path, messages)
    // A head of the same length can be replaced without moving the messages behind it: `updatedAt`
    // may go from 1_000 to 2_000, but a model set from null to a name forces a full write. The
    // size shows whether the file was changed or removed in between, or still holds messages that
    // the conversation has since dropped. AFTER_MESSAGES.length is used as a number of bytes, so
    // that text must stay ASCII.
    const isAsWeLeftIt =
      stored?.headBytes === head.length &&
      statSync(path, { throwIfNoEntry: false })?.size === stored.end + AFTER_MESSAGES.length
    // With two messages stored and three given, slice(2) hands over just the third.
    const end = isAsWeLeftIt
      ? appendToSessionFile(path, head, messages.slice(stored.messages), stored.end)
      : writeSessionFile(path, head, messages)
    this.#ends.set(messages.at(-1)!, { path, messages: messages.length, headBytes: head.length, end })
  }

  /** How far the file was written the last time; undefined when it did not hold exactly the first of these messages. */
  #findStored(path: string, messages: readonly MainChatMessage[]): FileEnd | undefined {
    // Earlier messages may still have entries from earlier saves; the last one found is the most
    // recent state that can apply.
    const index = messages.findLastIndex((message) => this.#ends.get(message)?.path === path)
    const stored = index < 0 ? undefined : this.#ends.get(messages[index]!)
    // The count shows whether messages before it were removed or inserted: if three were written
    // and the third now has index 1, 3 is not 2 and the file is written anew.
    return stored?.messages === index + 1 ? stored : undefined
  }

  /**
   * Tells that there is a file, not that it can be read.
   */
  holdsSession(sessionId: string): boolean {
    return isFileName(sessionId) && existsSync(this.#pathOf(sessionId))
  }

  /**
   * Null when the id cannot name a file, or the file is missing or holds no readable session.
   * Loading also remembers the end of an intact file, so that the first save after a restart can
   * extend it.
   */
  loadSessionRecord(sessionId: string): SavedChatSession | null {
    if (!isFileName(sessionId)) return null
    const path = this.#pathOf(sessionId)
    const bytes = this.#attempt(path, () => readFileSync(path))
    const session = bytes && readSession(bytes.toString())
    if (!session) return null
    const { messages } = session
    const end = bytes.length - AFTER_MESSAGES.length
    // No end is remembered for such a file, so the next save replaces it whole instead of adding
    // to a broken end.
    if (bytes.subarray(end).toString() !== AFTER_MESSAGES) {
      this.#log(`[chat-store] ${path} is not as it was written; ${messages.length} messages could be read`)
    } else if (messages.length > 0) {
      // Searched in the bytes and not in the text, as the two differ in length once a character
      // takes more than one byte.
      const headBytes = bytes.indexOf(BEFORE_MESSAGES) + BEFORE_MESSAGES.length
      this.#ends.set(messages.at(-1)!, { path, messages: messages.length, headBytes, end })
    }
    return { sessionId, ...session }
  }

  /**
   * Collects the names from the calls as it goes, which works because a call stands before its
   * result. Messages without text are dropped unless they are a tool's result, which then shows as
   * ''.
   */
  loadSessionTimeline(sessionId: string): SessionTimelineEntry[] {
    const messages = this.loadSessionRecord(sessionId)?.messages ?? []
    const toolNames = new Map<string, string>()
    return messages.flatMap(({ role, content, timestamp, tool_calls = [], tool_call_id = '' }) => {
      for (const call of tool_calls) toolNames.set(call.id, call.function.name)
      const toolName = toolNames.get(tool_call_id)
      if (role === 'tool') return { role, content: content ?? '', ...(toolName && { toolName }), timestamp }
      return content ? { role, content, timestamp } : []
    })
  }

  /** Those without a project belong to every project. */
  listSessions(projectPath?: string): SessionSummary[] {
    return this.listOpenings()
      .filter((session) => !projectPath || !session.projectPath || session.projectPath === projectPath)
      .map((session) => ({
        sessionId: session.sessionId,
        slug: session.projectPath && basename(session.projectPath),
        firstMessage: session.firstPrompt?.text ?? null,
        lastTimestamp: new Date(session.updatedAt).toISOString(),
        size: session.size,
      }))
  }

  /** Newest first. The messages take the time, so those of a conversation that is not `wanted` are not looked at. */
  listOpenings(wanted: (session: SessionTimes) => boolean = () => true): SessionOpening[] {
    // A file that cannot be read yields undefined and drops out here, so it does not keep the
    // others from being listed.
    return readdirSync(this.#folder)
      .filter((name) => name.endsWith(ENDING))
      .flatMap((name) => this.#readOpening(basename(name, ENDING), wanted) ?? [])
      .sort((one, other) => other.updatedAt - one.updatedAt)
  }

  /**
   * Reads no more than it needs: 4 KB for the times, 64 KB for the first prompt, and the whole
   * file if the prompt lies further on.
   */
  #readOpening(sessionId: string, wanted: (session: SessionTimes) => boolean): SessionOpening | undefined {
    const path = this.#pathOf(sessionId)
    return this.#attempt(path, () => {
      const { size } = statSync(path)
      const { createdAt, updatedAt } = readHead(readStart(path, HEAD_BYTES)) ?? {}
      // Without valid times in the head `wanted` cannot be asked, and it is left to readSession
      // whether the file counts.
      if (isTime(createdAt) && isTime(updatedAt) && !wanted({ sessionId, createdAt, updatedAt })) return undefined
      const start = toOpening(readSession(readStart(path, OPENING_BYTES)))
      // A file of up to 64 KB has been read in full by now, so a second read could not find a
      // prompt either.
      const opening =
        start?.firstPrompt || size <= OPENING_BYTES ? start : toOpening(readSession(readFileSync(path, 'utf8')))
      return opening && { sessionId, size, ...opening }
    })
  }

  #pathOf(sessionId: string): string {
    return join(this.#folder, sessionId + ENDING)
  }

  #attempt<Value>(path: string, read: () => Value): Value | undefined {
    try {
      return read()
    } catch (error) {
      // A missing file is an ordinary answer, for instance when it is deleted between listing and
      // reading, and is not logged.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        this.#log(`[chat-store] ${path} left out: ${errorMessage(error)}`)
      return undefined
    }
  }
}

function readStart(path: string, length: number): string {
  const file = openSync(path, 'r')
  try {
    const bytes = Buffer.allocUnsafe(length)
    // The buffer is not cleared when it is allocated, so just the bytes that were really read may
    // become text. The cut can split the last character.
    return bytes.toString('utf8', 0, readSync(file, bytes))
  } finally {
    closeSync(file)
  }
}

function toOpening(session: ReturnType<typeof readSession>) {
  if (!session) return undefined
  const { projectPath, createdAt, updatedAt, messages } = session
  // A message of the user without text, such as one with just a picture, is passed over.
  const prompt = messages.find(({ role, content }) => role === 'user' && content)
  const firstPrompt = prompt
    ? { text: stripStoredContextPrefixes(prompt.content ?? ''), timestamp: prompt.timestamp }
    : null
  return { projectPath, createdAt, updatedAt, firstPrompt }
}
