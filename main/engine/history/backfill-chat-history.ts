import { errorMessage } from '../../../window-bridge/result.ts'
import { cutText } from '../../cut-text.ts'
import { inTransaction } from '../../in-transaction.ts'
import type { ChatHistoryDb } from './chat-history-db.ts'
import type { ChatSessionFileStore, SessionOpening } from './chat-session-file-store.ts'
import { mapSessionToMessages } from './session-messages.ts'

const MAX_TITLE_LENGTH = 80

export type Histories = { db: ChatHistoryDb; sessionFiles: ChatSessionFileStore; log: (message: string) => void }

/**
 * Fills an empty database with the conversations that the engine has kept, but one that the user has emptied stays so. All of
 * them arrive together: after a crash in between, the database is still empty and the next start begins anew.
 */
export function backfillChatHistory({ db, sessionFiles, log }: Histories): void {
  try {
    if (db.isBackfillDone) return
    const counts = { conversations: 0, messages: 0 }
    inTransaction(db.openChatsDb(), () => {
      const openings = db.countChatMessages() > 0 ? [] : sessionFiles.listOpenings()
      for (const opening of openings) {
        const messages = backfillSession({ db, sessionFiles, log }, opening)
        counts.messages += messages
        if (messages > 0) counts.conversations++
      }
      db.noteBackfillDone()
    })
    if (counts.conversations === 0) return
    log(`Backfilled chat history from JSON sessions: conversations=${counts.conversations} messages=${counts.messages}`)
  } catch (error) {
    log(`Backfill chat history failed: ${errorMessage(error)}`)
  }
}

/** Answers how many messages were stored: all of the conversation or, when it cannot be stored, none. */
function backfillSession({ db, sessionFiles, log }: Histories, opening: SessionOpening): number {
  const file = db.openChatsDb()
  try {
    const session = sessionFiles.loadSessionRecord(opening.sessionId)
    const messages = session ? mapSessionToMessages(session) : []
    if (!session || messages.length === 0) return 0
    const { sessionId: id, model, createdAt, updatedAt } = session
    db.saveMessages({ id, title: titleOf(opening), model, createdAt, updatedAt }, messages)
    return messages.length
  } catch (error) {
    if (!file.isTransaction) throw error // the whole pass was undone, for example because the disk is full
    log(`[chat-store] session ${opening.sessionId} not backfilled: ${errorMessage(error)}`)
    return 0
  }
}

function titleOf({ firstPrompt }: SessionOpening): string {
  const text = firstPrompt?.text || 'Restored Session'
  return text.length > MAX_TITLE_LENGTH ? `${cutText(text, MAX_TITLE_LENGTH - 3).trimEnd()}...` : text
}
