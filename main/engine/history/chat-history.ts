/**
 * The conversations of the mounted account: the engine's files and the pages' database. Mounting an account hands its files
 * to the engine and brings the database in line with them.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import type { ChatMemory } from '../chat-memory.ts'
import type { TarvioEngine } from '../tarvio-engine.ts'
import { backfillChatHistory } from './backfill-chat-history.ts'
import { ChatHistoryDb } from './chat-history-db.ts'
import { ChatSessionFileStore } from './chat-session-file-store.ts'
import { LegacyMemoryFile } from './legacy-memory-file.ts'
import { migrateLegacyMainChatMemory } from './migrate-legacy-memory.ts'
import { repairChatHistory } from './repair-chat-history.ts'

/** So soon pages have stored what is said. */
const MAX_SAVING_MS = 2_000
/** The window comes first. */
const READ_AHEAD_DELAY_MS = 5_000

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountUserDataPath'>
  engine: Pick<TarvioEngine, 'setPersistence'>
  chatMemory: Pick<ChatMemory, 'mainChatMemory'>
  now: () => number
  log: (message: string) => void
}

export class ChatHistory {
  readonly db: ChatHistoryDb
  readonly #dependencies: Dependencies
  #sessionFiles: ChatSessionFileStore | undefined

  constructor(dependencies: Dependencies) {
    const { accounts, now, log } = dependencies
    this.#dependencies = dependencies
    this.db = new ChatHistoryDb({
      locateFile: () => accounts.getAccountUserDataPath('tarvio-chats.db'),
      refill: () => this.#refill(),
      now,
      log,
    })
  }

  mount(): void {
    const { accounts, engine, chatMemory, now, log } = this.#dependencies
    const root = accounts.getAccountUserDataPath('tarvio')
    const sessionFiles = new ChatSessionFileStore({ root, log })
    this.#sessionFiles = sessionFiles
    engine.setPersistence(sessionFiles)
    migrateLegacyMainChatMemory(new LegacyMemoryFile({ root, now }), chatMemory).catch((error) =>
      log(`Legacy main chat memory migration failed: ${errorMessage(error)}`),
    )
    backfillChatHistory({ db: this.db, sessionFiles, log })
    repairChatHistory({ db: this.db, sessionFiles, log })
    this.#readNotesAhead().catch((error) => log(`[memory] notes not read ahead: ${errorMessage(error)}`))
  }

  async #readNotesAhead() {
    const { chatMemory } = this.#dependencies
    const notes = chatMemory.mainChatMemory
    await delay(READ_AHEAD_DELAY_MS, undefined, { ref: false })
    if (chatMemory.mainChatMemory === notes) await notes.readAhead()
  }

  /** Before the account's folders change, and when the app ends. */
  closeChatsDb(): void {
    this.#sessionFiles = undefined
    this.db.closeChatsDb()
  }

  /** Conversations that are still known get their messages back first: the backfill would store each a second time. */
  #refill(): void {
    if (!this.#sessionFiles) return
    const histories = { db: this.db, sessionFiles: this.#sessionFiles, log: this.#dependencies.log }
    repairChatHistory(histories, this.#dependencies.now() - MAX_SAVING_MS)
    backfillChatHistory(histories)
  }
}
