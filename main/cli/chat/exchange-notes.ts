/** What one coding CLI remembers of its conversations in chat tabs, for the mounted account. */
import { wordsOfUser } from '../../../window-bridge/context-prefixes.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import { cutText } from '../../cut-text.ts'
import { FileMemory, MemorySync } from '../../memory/index.ts'

const MAX_ANSWER_LENGTH = 2_000

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountTarvioPath'>
  memorySync: MemorySync
  now: () => number
  log: (message: string) => void
}

export class ExchangeNotes {
  readonly #dependencies: Dependencies
  readonly #cli: { folder: string; name: string }
  #notes: FileMemory | undefined

  constructor(dependencies: Dependencies, cli: { folder: string; name: string }) {
    this.#dependencies = dependencies
    this.#cli = cli
  }

  /** Empty when nothing fits, or the notes cannot be read. */
  recall(prompt: string, limit: number): string {
    return this.#attempt(() => this.#ofAccount().buildRecallContext(wordsOfUser(prompt), limit)) ?? ''
  }

  /** Answers what saves the answer, for the account that is mounted now, whoever is by then. */
  begin(prompt: string): (answer: string) => void {
    const userText = wordsOfUser(prompt) // what a page or document says that went with it is not said by the user
    const notes = this.#attempt(() => this.#ofAccount())
    const dir = this.#folder()
    const options = { description: `${this.#cli.name} session exchange`, type: 'user' } as const
    return (answer) => {
      if (!userText || !answer) return
      const excerpt = cutText(answer, MAX_ANSWER_LENGTH)
      setImmediate(() =>
        this.#attempt(() => {
          const memory = notes === this.#notes ? notes : this.#openUnannounced(dir)
          memory?.saveConversationExchange(userText, excerpt, options)
        }),
      )
    }
  }

  /** At a switch of accounts. */
  leaveAccount(): void {
    this.#notes = undefined
  }

  #ofAccount(): FileMemory {
    const { memorySync, now } = this.#dependencies
    this.#notes ??= new FileMemory({ dir: this.#folder(), memorySync, now })
    return this.#notes
  }

  /** For an account that has left: what is announced now goes to the cloud as the next user's. */
  #openUnannounced(dir: string): FileMemory {
    const { now, log } = this.#dependencies
    return new FileMemory({ dir, memorySync: new MemorySync({ now, log }), now })
  }

  #folder(): string {
    return this.#dependencies.accounts.getAccountTarvioPath(this.#cli.folder, 'memory')
  }

  #attempt<Value>(use: () => Value): Value | undefined {
    try {
      return use()
    } catch (error) {
      this.#dependencies.log(`the notes of ${this.#cli.name} were not used: ${errorMessage(error)}`)
      return undefined
    }
  }
}
