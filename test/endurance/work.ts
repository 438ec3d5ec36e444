/** All that a user may have the app do at once: chats with tools, saved messages, memories and settings, and searches. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { VaultRpcClient } from '../../main/vault/vault-rpc-client.ts'
import { getVaultRpcSocketPath } from '../../main/vault/vault-settings.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { Answer } from '../fakes/outside.ts'
import { Conversations } from './conversations.ts'
import { KeptThings, KINDS } from './kept-things.ts'
import type { Random } from './random.ts'
import { scriptedModel } from './scripted-model.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const CHATS_AT_ONCE = 3
const SEARCH_EVERY_MS = 50
/** An error counts only where the page lives on so long. */
const GONE_WITHIN_MS = 500

type Options = {
  random: Random
  home: string
  /** Stands in all that the user and the model say. */
  word: string
  models: string[]
  apiKey: string
  inputTokens: number
}

export class Work {
  readonly model: Answer
  readonly #options: Options
  readonly #conversations = new Conversations()
  readonly #keptThings = KINDS.map((kind) => new KeptThings(kind))
  readonly #faults: string[] = []
  #hasKey = false
  #words = 0

  constructor(options: Options) {
    this.#options = options
    const { random, word, inputTokens } = options
    const nextWord = () => this.#nextWord()
    const tools = [
      () => ({ name: 'execute_command', args: { command: `echo ${nextWord()}` } }),
      () => ({ name: 'execute_command', args: { command: `sleep 20; echo ${nextWord()}` } }),
      () => ({ name: 'write_file', args: { path: `~/notes/${nextWord()}.txt`, content: 'Tulips' } }),
      () => ({ name: 'memory_write', args: { key: nextWord(), content: `The user grows ${nextWord()}` } }),
      () => ({ name: 'memory_read', args: { query: word } }),
    ]
    this.model = scriptedModel({
      random,
      inputTokens,
      nextTool: () => random.pick(tools)(),
      nextAnswer: () => `Here is ${nextWord()} for you, and a little more.`,
      nextFact: () => ({ key: `preference:${nextWord()}`, value: `User's favourite is ${nextWord()}` }),
    })
  }

  /** How many turns have come to their end. */
  takeAnswers(): number {
    return this.#conversations.takeAnswers()
  }

  /** What was lost, or went wrong. */
  takeFaults(): string[] {
    return this.#faults.splice(0)
  }

  /** To be called after each start, before the work goes on. The key is saved at the first one, and has to last. */
  async check(page: Page, conversations: number): Promise<void> {
    if (!this.#hasKey) await page.evaluate((key) => tarvio.addProviderKey('user-openai', key), this.#options.apiKey)
    this.#hasKey = true
    for (const things of this.#keptThings) this.#faults.push(...(await things.findFaults(page)))
    this.#faults.push(...(await this.#conversations.findFaults(page, conversations)))
  }

  /** Goes on until the page is gone, and resolves then. */
  async run(page: Page): Promise<void> {
    const { random } = this.#options
    await this.#conversations.listen(page).catch(() => {}) // it is gone already, and the steps end at once
    const steps = [
      ...Array.from(
        { length: CHATS_AT_ONCE },
        () => () => this.#conversations.ask(page, `I like ${this.#nextWord()}`, this.#options),
      ),
      ...this.#keptThings.map((things) => () => things.save(page, random, this.#nextText())),
      () => this.#search(),
    ]
    await Promise.all(steps.map((step) => this.#repeat(page, step)))
  }

  async #repeat(page: Page, step: () => Promise<void>) {
    while (!page.isClosed()) {
      try {
        await step()
      } catch (error) {
        await wait(GONE_WITHIN_MS)
        if (!page.isClosed()) this.#faults.push(errorMessage(error))
      }
    }
  }

  /** As a coding CLI does. */
  async #search() {
    const vault = new VaultRpcClient({ socketPath: getVaultRpcSocketPath({}, this.#options.home) })
    try {
      await vault.call('vault.search', { query: this.#options.word })
    } finally {
      await vault.close()
    }
    await wait(SEARCH_EVERY_MS)
  }

  #nextWord() {
    return `${this.#options.word}${++this.#words}`
  }

  #nextText() {
    return `${this.#nextWord()} ${'tulips '.repeat(this.#options.random.below(400))}`
  }
}
