/** Speaks with the app as a page could whose own code was taken over: on any channel, with whatever text. */
import type { Page } from 'playwright-core'
import { unpack } from './hostile-values.ts'

const ANSWERED_WITHIN_MS = 1_000
const MAX_ERROR_LENGTH = 1_000

/** The page's part. The key stands in the name of every event between the page and the app. */
const OPEN = `(async () => {
  const unpack = ${unpack}
  const { promise, resolve } = Promise.withResolvers()
  document.dispatchEvent = (event) => {
    delete document.dispatchEvent
    resolve(event.type.slice(0, -1))
    return document.dispatchEvent(event)
  }
  tarvio.status()
  const key = await promise
  const waiting = new Map()
  let watchedWord = null
  const seen = []
  document.addEventListener(key + '<', ({ detail }) => {
    const at = watchedWord ? detail.indexOf(watchedWord) : -1
    if (at >= 0) seen.push(detail.slice(Math.max(0, at - 100), at + 100))
    for (const { request, error } of JSON.parse(detail)) waiting.get(request)?.(error?.slice(0, ${MAX_ERROR_LENGTH}) ?? null)
  })
  let last = 1_000_000_000 // the page's own requests have lower numbers
  return {
    key,
    watchFor: (word) => void (watchedWord = word),
    takeSeen: () => seen.splice(0),
    send: (text) => void document.dispatchEvent(new CustomEvent(key + '>', { detail: unpack(text) })),
    ask(channel, args) {
      const request = ++last
      const answered = new Promise((resolve) => waiting.set(request, resolve))
      const tooLate = new Promise((resolve) => setTimeout(resolve, ${ANSWERED_WITHIN_MS}, null))
      this.send('{"request":' + request + ',"channel":' + JSON.stringify(channel) + ',"args":' + args + '}')
      return Promise.race([answered, tooLate])
    },
  }
})()`
const BRIDGE = `(globalThis.rawBridge ??= ${OPEN})`

/** Of the page, once it is opened there. */
declare const rawBridge: Promise<{
  key: string
  watchFor(word: string): void
  takeSeen(): string[]
  send(text: string): void
  ask(channel: string, args: string): Promise<string | null>
}>

export class RawBridge {
  readonly #page: Page

  constructor(page: Page) {
    this.#page = page
  }

  /** Marks what JSON has no form for: `{ [key]: null }` is undefined, and `{ [key]: base64 }` is a byte buffer. */
  readKey(): Promise<string> {
    return this.#page.evaluate(`${BRIDGE}.then(({ key }) => key)`)
  }

  /** From now on, everything that reaches the page is searched for the word. */
  async watchFor(word: string): Promise<void> {
    await this.#inPage(async (watched) => (await rawBridge).watchFor(watched), word)
  }

  /** Where the word stood, with what is around it. */
  async takeSeen(): Promise<string[]> {
    return (await this.#inPage(async () => (await rawBridge).takeSeen(), null)) ?? []
  }

  /** `args` is the JSON text of a list, or should be. Answers the error, if there is one in time. */
  async ask(channel: string, args: string): Promise<string | null> {
    const ask = async (call: readonly [string, string]) => (await rawBridge).ask(...call)
    return (await this.#inPage(ask, [channel, args] as const)) ?? null
  }

  /** Whatever text; a call without a number, which nobody answers, for example. */
  async send(text: string): Promise<void> {
    await this.#inPage(async (sent) => (await rawBridge).send(sent), text)
  }

  /** What stands at an address; empty when there is nothing. */
  async load(address: string): Promise<string> {
    const read = async (url: string) => {
      const waited = AbortSignal.timeout(1_000)
      return fetch(url, { signal: waited }).then(
        (answer) => answer.text(),
        () => '',
      )
    }
    return (await this.#inPage(read, address)) ?? ''
  }

  /** Answers nothing when the page is just loading itself anew. */
  async #inPage<Argument, Answer>(run: (argument: Argument) => Promise<Answer>, argument: Argument) {
    try {
      await this.readKey()
      return (await this.#page.evaluate(run as never, argument as never)) as Answer
    } catch (error) {
      if (this.#page.isClosed()) throw error
      return undefined
    }
  }
}
