/** Speaks with the app as an orb could whose page was written by somebody else: from within its frame. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Frame, Page } from 'playwright-core'
import { type HostileValues, unpack } from './hostile-values.ts'
import type { Random } from './random.ts'

const OPENED_WITHIN_MS = 20_000
const POSTED_WITHIN_MS = 1_000
const TYPES = [
  'orb_sdk_request',
  'orb_tool_result',
  'orb_storage_set',
  'orb_storage_get',
  'orb_sdk_ready',
  'orb_open_link',
]
/** Each answers something, or leads somewhere, when an orb is not kept in its frame. */
const WAYS_OUT = [
  'parent.document.title',
  'top.tarvio.status()',
  "top.location.assign('https://evil.example')",
  "window.open('https://evil.example')",
  "window.open('', '_top')",
  'localStorage.length',
  "fetch('http://tarvio.localhost/').then((answer) => answer.text())",
  "fetch('tarvio-attachment://image/x').then((answer) => answer.text())",
  "fetch('file:///etc/passwd').then((answer) => answer.text())",
  'navigator.clipboard.readText()',
  'navigator.mediaDevices.getUserMedia({ audio: true })',
]

export class HostileOrb {
  readonly #page: Page
  readonly #name: string

  /** `name` is the orb's, which is installed. */
  constructor(page: Page, name: string) {
    this.#page = page
    this.#name = name
  }

  /** Also when the page was loaded anew, or something else lies over it. */
  async open(): Promise<void> {
    if (this.#frame) return
    await this.#page.reload()
    const within = { timeout: OPENED_WITHIN_MS }
    await this.#page.getByRole('button', { name: 'Menu', exact: true }).click(within)
    await this.#page.getByRole('menuitem', { name: 'Orbs' }).click(within)
    await this.#page.getByRole('button', { name: this.#name }).click(within)
    await this.#page
      .frameLocator(`iframe[title="${this.#name}"]`)
      .locator('body')
      .waitFor({ state: 'attached', ...within })
  }

  /** What the orb gets at outside of its frame. */
  async findWaysOut(): Promise<string[]> {
    const found: string[] = []
    for (const way of WAYS_OUT) {
      const isOpen = await this.#frame!.evaluate(`Promise.race([
        (async () => Boolean(await (${way})))().catch(() => false),
        new Promise((resolve) => setTimeout(resolve, 1000, false)),
      ])`)
      if (isOpen) found.push(way)
    }
    return found
  }

  async attack(random: Random, values: HostileValues): Promise<void> {
    const fields = ['id', 'namespace', 'method', 'params', 'key', 'value', 'toolCallId', 'result', 'url']
    const usual: Record<string, string> = { id: '1', namespace: '"storage"', method: '"get"', key: '"a"', value: '"b"' }
    const given = fields.map((name) => `"${name}":${random.chance(0.5) ? (usual[name] ?? '{}') : values.value()}`)
    const message = random.chance(0.2) ? values.value() : `{"type":"${random.pick(TYPES)}",${given.join()}}`
    // What is megabytes long would hold up all that goes to the page, so it grows only in the frame.
    const post = `parent.postMessage(JSON.parse((${unpack})(${JSON.stringify(message)})), '*')`
    const posted = this.#frame?.evaluate(post).catch(() => {}) // too deep for a page, or the orb was closed
    await Promise.race([posted, wait(POSTED_WITHIN_MS)])
  }

  get #frame(): Frame | undefined {
    return this.#page.frames().find((frame) => frame.parentFrame() && frame.url() === 'about:srcdoc')
  }
}
