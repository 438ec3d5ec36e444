/**
 * What the engine asks of the files that keep its conversations. They are given to it with `setPersistence` whenever an
 * account is mounted, and belong to that account for good.
 */
import type { SessionSummary, SessionTimelineEntry } from '../../window-bridge/chat.ts'
import type { MainChatMessage } from './main-chat-session.ts'

export type SavedChatSession = {
  sessionId: string
  projectPath: string | null
  createdAt: number
  updatedAt: number
  model: string | null
  messages: readonly MainChatMessage[]
}

export interface ChatPersistence {
  /**
   * Called after every message, so it should cost what is new and not what is there: a message is the same object at each
   * call and never changes, so its JSON text can be kept by it. Throws when nothing was stored; the conversation goes on.
   */
  saveSession(session: SavedChatSession): void
  holdsSession(sessionId: string): boolean
  /** null when there is none, or none that can be read. The engine relies on the shape of what it gets. */
  loadSessionRecord(sessionId: string): SavedChatSession | null
  /** Newest first. */
  listSessions(projectPath?: string): SessionSummary[]
  loadSessionTimeline(sessionId: string): SessionTimelineEntry[]
}
