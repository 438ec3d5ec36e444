/**
 * Fetches what the timeline shows: one thing after the other for the whole of it, first what the user looks at, and nothing
 * that has gone out of sight meanwhile. The pictures that were shown last are kept.
 */
import type { BrowserRecordingEntry } from '../../../window-bridge/browser.ts'
import type { BrowserBridge } from '../../../window-bridge/browser-bridge.ts'
import { settle } from '../../../window-bridge/result.ts'

const MAX_PICTURES = 200

type Bridge = Pick<BrowserBridge, 'browserRecordingGetRun' | 'browserRecordingGetScreenshot'>
type Wish = { signal: AbortSignal; fetch: () => Promise<void> }

export class ReplaySource {
  readonly #agentId: string
  readonly #bridge: Bridge
  readonly #pictures = new Map<string, string>()
  readonly #wishes: Wish[] = []
  #isFetching = false

  constructor(agentId: string, bridge: Bridge) {
    this.#agentId = agentId
    this.#bridge = bridge
  }

  /** The steps of a run, for a card. `take` is called once they are there. */
  wishRun(runId: string, signal: AbortSignal, take: (entries: BrowserRecordingEntry[]) => void): void {
    const fetch = async () => {
      const entries = await this.readRun(runId)
      if (entries && !signal.aborted) take(entries)
    }
    this.#add({ signal, fetch })
  }

  /** At once. Null when it can't be had. */
  async readRun(runId: string): Promise<BrowserRecordingEntry[] | null> {
    const run = await settle(this.#bridge.browserRecordingGetRun(this.#agentId, runId))
    if (!run.ok) console.error('[BrowserReplayTimeline] getRun failed', run.error)
    return run.ok ? run.value : null
  }

  /** `isNext`: the user looks at it now. */
  wishPicture(file: string, isNext: boolean, signal: AbortSignal, take: (picture: string) => void): void {
    const fetch = async () => {
      const picture = this.findPicture(file) ?? (await this.#readPicture(file))
      if (!picture) return
      this.#keep(file, picture)
      if (!signal.aborted) take(picture)
    }
    const kept = this.findPicture(file)
    if (kept) take(kept)
    else this.#add({ signal, fetch }, isNext)
  }

  /** Among those that are kept. */
  findPicture(file: string): string | null {
    const picture = this.#pictures.get(file)
    if (picture) this.#keep(file, picture)
    return picture ?? null
  }

  async #readPicture(file: string): Promise<string | null> {
    const picture = await settle(this.#bridge.browserRecordingGetScreenshot(this.#agentId, file))
    if (!picture.ok) console.error('[BrowserReplayTimeline] getScreenshot failed', picture.error)
    return picture.ok ? picture.value : null
  }

  #keep(file: string, picture: string) {
    this.#pictures.delete(file)
    this.#pictures.set(file, picture)
    const [oldest] = this.#pictures.keys()
    if (this.#pictures.size > MAX_PICTURES) this.#pictures.delete(oldest!)
  }

  #add(wish: Wish, isNext = false) {
    if (isNext) this.#wishes.unshift(wish)
    else this.#wishes.push(wish)
    void this.#fetchAll()
  }

  async #fetchAll() {
    if (this.#isFetching) return
    this.#isFetching = true
    for (let wish = this.#wishes.shift(); wish; wish = this.#wishes.shift()) {
      if (!wish.signal.aborted) await wish.fetch()
    }
    this.#isFetching = false
  }
}
