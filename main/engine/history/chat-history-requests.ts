/** The pages' requests about earlier chats: those that the engine has kept, and those that the pages have stored. */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AnswerRequest } from '../../app/page-calls.ts'
import type { TarvioEngine } from '../tarvio-engine.ts'
import type { ChatHistoryDb } from './chat-history-db.ts'

/**
 * Only the three methods used are asked for, so a small stub can take the place of the engine.
 */
type Dependencies = {
  tarvioEngine: Pick<TarvioEngine, 'restoreSession' | 'listSessions' | 'loadSession'>
  chatHistory: { db: ChatHistoryDb }
  logMain: (message: string) => void
}

/**
 * Registers one answer per channel. Requests about kept sessions go straight to the engine, while
 * those about stored chats pass through `write` or `read`, which decide what a page gets when the
 * database throws.
 */
export function answerChatHistoryRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { tarvioEngine, logMain } = dependencies
  const { db } = dependencies.chatHistory
  answer('tarvio:restore-session', ({ tabId, sessionId, shown }) => {
    logMain(`IPC RESTORE_SESSION: tab=${tabId} session=${sessionId}`)
    return tarvioEngine.restoreSession(tabId, sessionId, shown)
  })
  // Neither this nor the next request is wrapped: what the engine throws is not logged here and
  // goes on to the registry.
  answer('tarvio:list-sessions', (projectPath) => tarvioEngine.listSessions(projectPath))
  answer('tarvio:load-session', ({ sessionId }) => tarvioEngine.loadSession(sessionId))

  /** A page that saves has to learn of a failure, or it would count the message as stored and never send it again. */
  function write(operation: string, run: () => void): void {
    try {
      run()
    } catch (error) {
      logMain(`[chat-store] ${operation} failed: ${errorMessage(error)}`)
      throw error
    }
  }
  // The page goes on with `otherwise`, so only the log tells a failure from a chat that has no
  // messages or does not exist.
  function read<Value>(operation: string, otherwise: Value, run: () => Value): Value {
    try {
      return run()
    } catch (error) {
      logMain(`[chat-store] ${operation} failed: ${errorMessage(error)}`)
      return otherwise
    }
  }
  answer('tarvio:chat-save-message', (conversationId, message) =>
    write('saveMessage', () => db.saveMessage(conversationId, message)),
  )
  answer('tarvio:chat-save-conversation', (conversation) =>
    write('saveConversation', () => db.saveConversation(conversation)),
  )
  answer('tarvio:chat-update-conversation-title', (id, title) =>
    write('updateConversationTitle', () => db.updateConversationTitle(id, title)),
  )
  answer('tarvio:chat-delete-conversation', (id) => write('deleteConversation', () => db.deleteConversation(id)))
  // Without a number, or with 0, the whole chat is read. With 1, for example, the newest message
  // comes together with the prompt before it.
  answer('tarvio:chat-get-messages', (id, latest) =>
    read('getMessages', [], () => (latest ? db.getLatestMessages(id, latest) : db.getMessages(id))),
  )
  answer('tarvio:chat-get-conversation', (id) => read('getConversation', null, () => db.getConversation(id)))
  // A limit that is left undefined becomes the 20 of `listConversations`.
  answer('tarvio:chat-list-conversations', (limit) => read('listConversations', [], () => db.listConversations(limit)))
}
