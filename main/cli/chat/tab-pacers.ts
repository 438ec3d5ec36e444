import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { TextChunkPacer } from '../output/text-chunk-pacer.ts'

/** Sends the tabs of one coding CLI what happens in them. An answer that came at once is shown as it would be typed. */
export class TabPacers {
  readonly #pushToOverlay: PushToPages
  readonly #pacers = new Map<string, TextChunkPacer>()

  constructor(pushToOverlay: PushToPages) {
    this.#pushToOverlay = pushToOverlay
  }

  push(tabId: string, event: NormalizedEvent): void {
    let pacer = this.#pacers.get(tabId)
    if (!pacer) {
      pacer = new TextChunkPacer({ sink: (paced) => this.#pushToOverlay('tarvio:event', tabId, paced) })
      this.#pacers.set(tabId, pacer)
    }
    pacer.push(event)
  }

  /** Shows at once what waits. */
  flush(tabId: string): void {
    this.#pacers.get(tabId)?.flush()
  }

  /** What has not been shown by then never is. */
  dispose(tabId: string): void {
    this.#pacers.get(tabId)?.dispose()
    this.#pacers.delete(tabId)
  }
}
