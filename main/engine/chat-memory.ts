/**
 * What the main chat remembers of the user and of earlier conversations, for the mounted account. The files are opened at
 * their first use; after a switch of accounts that is the first use of the other account's.
 */
import { oneLine } from '../../window-bridge/one-line.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AccountProfiles } from '../app/accounts/account-profiles.ts'
import { markCut } from '../cut-text.ts'
import { catchUpOnEmbeddings, type EmbedText, FileMemory, MemoryService, type MemorySync } from '../memory/index.ts'

const NOTES_RECALLED = 4
const FACTS_TOLD = 200
/** They stand in each request, and models save whole documents so. */
const MAX_FACT_LENGTH = 4_000
const MAX_FACTS_LENGTH = 16_000

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountTarvioPath'>
  memorySync: MemorySync
  embedText?: EmbedText
  now: () => number
  log: (message: string) => void
}

export class ChatMemory {
  readonly #dependencies: Dependencies
  #notes: FileMemory | undefined
  #facts: MemoryService | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Notes of conversations and imports. */
  get mainChatMemory(): FileMemory {
    const { accounts, memorySync, now } = this.#dependencies
    this.#notes ??= new FileMemory({ dir: accounts.getAccountTarvioPath('main-chat', 'memory'), memorySync, now })
    return this.#notes
  }

  /** Facts about the user, in scope `user`. */
  get userMemory(): MemoryService {
    const { accounts, embedText: embedFn, now, log } = this.#dependencies
    if (!this.#facts) {
      this.#facts = new MemoryService({ baseDir: accounts.getAccountTarvioPath('memory'), embedFn, now, log })
      catchUpOnEmbeddings(this.#facts).catch((error) => log(`[memory] embeddings missing: ${errorMessage(error)}`))
    }
    return this.#facts
  }

  // ---- for a turn, which goes on when the memories fail

  /** Notes that speak of the same, for a model to read; empty without any. It has the user's earlier messages already. */
  recall(text: string, earlierMessages: string[]): string {
    return this.#attempt(() => this.mainChatMemory.buildRecallContext(text, NOTES_RECALLED, earlierMessages), '')
  }

  /** One line each: they stand among a model's instructions, where a heading or paragraph in them would pass for one. */
  listNewestFacts(room = MAX_FACTS_LENGTH): string[] {
    const list = () => this.userMemory.list('user', 'user', { limit: FACTS_TOLD })
    return this.#attempt(list, []).flatMap(({ value }) => {
      const fact = oneLine(markCut(value, MAX_FACT_LENGTH)).trim()
      if (!fact || fact.length > room) return []
      room -= fact.length
      return fact
    })
  }

  /** Once the answer is out, since writing takes its time. */
  saveExchange(userText: string, reply: string): void {
    const options = { title: userText, description: 'Main chat exchange', type: 'user' as const }
    const notes = this.#attempt(() => this.mainChatMemory, null) // of this account, whatever comes next
    setImmediate(() => this.#attempt(() => notes?.saveConversationExchange(userText, reply, options), ''))
  }

  #attempt<Value>(use: () => Value, otherwise: Value): Value {
    try {
      return use()
    } catch (error) {
      this.#dependencies.log(`[memory] not used in this turn: ${errorMessage(error)}`)
      return otherwise
    }
  }

  /** Before the account's folders change, and when the app ends. */
  close(): void {
    this.#facts?.closeAll()
    this.#facts = undefined
    this.#notes = undefined
  }
}
