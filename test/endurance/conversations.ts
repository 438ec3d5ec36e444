/** Chats with the app as its pages do, and knows what each conversation must hold: whatever a page was told of it. */
import { randomUUID } from 'node:crypto'
import type { Page } from 'playwright-core'
import type { NormalizedEvent } from '../../window-bridge/chat.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { Random } from './random.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
declare const heardFromApp: (tabId: string, event: NormalizedEvent) => void

type Conversation = {
  readonly tabId: string
  /** Known once its first prompt was stored. */
  sessionId: string | null
  /** The prompt that is being answered. */
  asked: string | null
  failure: string | null
  /** What it has to hold: questions and answers, in this order, and the results of tools. */
  readonly said: string[]
  readonly toolResults: string[]
  /** The page in which its tab is open. */
  page: Page | null
}

export class Conversations {
  readonly #hearToolResult: (result: string) => void
  /** By tab; the one that was used last comes last. */
  readonly #all = new Map<string, Conversation>()
  #answers = 0

  constructor(hearToolResult: (result: string) => void) {
    this.#hearToolResult = hearToolResult
  }

  /** How many turns have come to their end. */
  takeAnswers(): number {
    const answers = this.#answers
    this.#answers = 0
    return answers
  }

  async listen(page: Page): Promise<void> {
    await page.exposeFunction('heardFromApp', (tabId: string, event: NormalizedEvent) => this.#hear(tabId, event))
    await page.evaluate(() => void tarvio.onEvent((tabId, event) => heardFromApp(tabId, event)))
  }

  /** Begins a conversation, or goes on with one whose tab is not busy. Resolves when it is answered. */
  async ask(page: Page, text: string, { random, models }: { random: Random; models: string[] }): Promise<void> {
    const known = [...this.#all.values()].filter(({ asked, sessionId }) => !asked && sessionId)
    const conversation = known.length > 0 && random.chance(0.6) ? random.pick(known) : this.#begin()
    Object.assign(conversation, { asked: text, failure: null })
    this.#all.delete(conversation.tabId)
    this.#all.set(conversation.tabId, conversation)
    try {
      await this.#open(page, conversation)
      const { tabId } = conversation
      await page.evaluate(([tab, prompt, model]) => tarvio.prompt(tab, crypto.randomUUID(), { prompt, model }), [
        tabId,
        text,
        random.pick(models),
      ] as const)
    } finally {
      conversation.asked = null
    }
    if (conversation.failure) throw new Error(`a conversation cannot go on: ${conversation.failure}`)
  }

  /** After a start: what is wrong in those that were used last. */
  async findFaults(page: Page, count: number): Promise<string[]> {
    const faults: string[] = []
    for (const { sessionId, said, toolResults } of [...this.#all.values()].slice(-count)) {
      if (!sessionId) continue
      const timeline = await page.evaluate((id) => tarvio.loadSession(id), sessionId)
      const texts = timeline.map(({ content }) => content)
      const lost = [...said, ...toolResults].filter((text) => !texts.includes(text))
      if (lost.length > 0) faults.push(`conversation ${sessionId} has lost ${JSON.stringify(lost)}`)
      const kept = texts.filter((text) => said.includes(text))
      const expected = said.filter((text) => !lost.includes(text))
      if (kept.join('\n') !== expected.join('\n')) {
        faults.push(
          `conversation ${sessionId} has mixed up or repeated ${JSON.stringify(expected)}: ${JSON.stringify(kept)}`,
        )
      }
    }
    return faults
  }

  #begin(): Conversation {
    const tabId = randomUUID()
    return { tabId, sessionId: null, asked: null, failure: null, said: [], toolResults: [], page: null }
  }

  async #open(page: Page, conversation: Conversation): Promise<void> {
    if (conversation.page === page) return
    conversation.page = page
    const { tabId, sessionId } = conversation
    if (!sessionId) return
    const isRestored = await page.evaluate(([tab, id]) => tarvio.restoreSession(tab, id), [tabId, sessionId] as const)
    if (!isRestored) throw new Error(`conversation ${sessionId} cannot be opened again`)
  }

  #hear(tabId: string, event: NormalizedEvent) {
    const conversation = this.#all.get(tabId)
    if (!conversation) return
    const { said, toolResults } = conversation
    if (event.type === 'session_init' && !event.isWarmup) {
      conversation.sessionId = event.sessionId
      if (conversation.asked) said.push(conversation.asked)
    } else if (event.type === 'tool_call_complete' && event.result) {
      toolResults.push(event.result)
      this.#hearToolResult(event.result)
    } else if (event.type === 'task_update') {
      for (const block of event.message.content) if (block.type === 'text') said.push(block.text)
    } else if (event.type === 'task_complete') {
      this.#answers++
    } else if (event.type === 'error' && event.isError) {
      conversation.failure = event.message
    }
  }
}
