/** All that a user may have the app do at once: chats with tools, agents, saved messages, memories and settings, and searches. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { VaultRpcClient } from '../../main/vault/vault-rpc-client.ts'
import { getVaultRpcSocketPath } from '../../main/vault/vault-settings.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { Answer } from '../fakes/outside.ts'
import { isAskedByAgent } from './agent-model.ts'
import { BookedCosts } from './booked-costs.ts'
import { Conversations } from './conversations.ts'
import { END_OF_FILE, KeptByTools } from './kept-by-tools.ts'
import { KeptThings, KINDS } from './kept-things.ts'
import type { Random } from './random.ts'
import { scriptedModel } from './scripted-model.ts'
import { Team } from './team.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const CHATS_AT_ONCE = 3
const JOBS_AT_ONCE = 2
const SEARCH_EVERY_MS = 50
const LOOK_AT_COSTS_EVERY_MS = 200
const AGAIN_AFTER_MS = 50
const MAX_FILE_LENGTH = 5_000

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
  readonly team: Team
  readonly #options: Options
  readonly #keptByTools: KeptByTools
  readonly #conversations = new Conversations((result) => this.#keptByTools.hear(result))
  readonly #keptThings = KINDS.map((kind) => new KeptThings(kind))
  readonly #costs = new BookedCosts()
  readonly #faults: string[] = []
  #hasKey = false
  #isInterrupted = false
  #words = 0

  constructor(options: Options) {
    this.#options = options
    this.#keptByTools = new KeptByTools(options.home)
    const { random, home, word, inputTokens } = options
    const nextWord = () => this.#nextWord()
    this.team = new Team({ random, home, inputTokens, nextWord })
    const tools = [
      () => ({ name: 'execute_command', args: { command: `echo ${nextWord()}` } }),
      () => ({ name: 'execute_command', args: { command: `sleep 20; echo ${nextWord()}` } }),
      () => ({ name: 'write_file', args: { path: `~/notes/${nextWord()}.txt`, content: this.#nextFileText() } }),
      () => ({ name: 'memory_write', args: { key: nextWord(), content: `The user grows ${nextWord()}` } }),
      () => ({ name: 'memory_read', args: { query: word } }),
    ]
    const chatModel = scriptedModel({
      random,
      inputTokens,
      nextTool: () => random.pick(tools)(),
      nextAnswer: () => `Here is ${nextWord()} for you, and a little more.`,
      nextFact: () => ({ key: `preference:${nextWord()}`, value: `User's favourite is ${nextWord()}` }),
    })
    this.model = (call, response) => (isAskedByAgent(call.body) ? this.team.model : chatModel)(call, response)
  }

  /** How many turns have come to their end. */
  takeAnswers(): number {
    return this.#conversations.takeAnswers()
  }

  /** What was lost, or went wrong. */
  takeFaults(): string[] {
    return this.#faults.splice(0)
  }

  /**
   * To be called after each start, before the work goes on. The key is saved at the first one, and has to last.
   * `endedInOrder`: the app was not killed.
   */
  async check(page: Page, { latest, endedInOrder }: { latest: number; endedInOrder: boolean }): Promise<void> {
    if (!this.#hasKey) await page.evaluate((key) => tarvio.addProviderKey('user-openai', key), this.#options.apiKey)
    this.#hasKey = true
    for (const things of this.#keptThings) this.#faults.push(...(await things.findFaults(page)))
    this.#faults.push(...this.#keptByTools.findFaults(latest))
    this.#faults.push(...(await this.#conversations.findFaults(page, latest)))
    this.#faults.push(...(await this.#costs.findFaults(page, endedInOrder)))
    this.#faults.push(...(await this.team.findFaults(page)))
  }

  /** Goes on until the page is gone, and resolves then. */
  async run(page: Page): Promise<void> {
    const { random } = this.#options
    this.#isInterrupted = false
    await this.#conversations.listen(page).catch(() => {}) // it is gone already, and the steps end at once
    const steps = [
      ...Array.from(
        { length: CHATS_AT_ONCE },
        () => () => this.#conversations.ask(page, `I like ${this.#nextWord()}`, this.#options),
      ),
      ...Array.from({ length: JOBS_AT_ONCE }, () => () => this.team.act(page)),
      ...this.#keptThings.map((things) => () => things.change(page, random, this.#nextText())),
      () => this.#lookAtCosts(page),
      () => this.#search(),
    ]
    await Promise.all(steps.map((step) => this.#repeat(page, step)))
    if (!this.#isInterrupted) this.#faults.push('the window has gone by itself')
  }

  /** To be called right before the app, its browser or the account goes. What fails from then on is no fault. */
  interrupt(): void {
    this.#isInterrupted = true
  }

  async #repeat(page: Page, step: () => Promise<void>) {
    while (!page.isClosed()) {
      try {
        await step()
      } catch (error) {
        if (!this.#isInterrupted) this.#faults.push(errorMessage(error))
        await wait(AGAIN_AFTER_MS)
      }
    }
  }

  async #lookAtCosts(page: Page) {
    await this.#costs.hear(page)
    await wait(LOOK_AT_COSTS_EVERY_MS)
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

  #nextFileText() {
    return 'Tulips. '.repeat(this.#options.random.below(MAX_FILE_LENGTH / 8)) + END_OF_FILE
  }

  #nextText() {
    return `${this.#nextWord()} ${'tulips '.repeat(this.#options.random.below(400))}`
  }
}
