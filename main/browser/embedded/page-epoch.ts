import { isRecord } from '../../../window-bridge/shapes.ts'
import type { BrowserTab } from './browser-tab.ts'

const MAX_UNNOTICED_GROWTH = 0.1
const SAMPLE = `({
  url: location.href,
  length: document.body ? document.body.innerHTML.length : 0,
  readyState: document.readyState,
})`

type Sample = { url: string; length: number; readyState: string }

/** Counts how often a page has changed a lot, so that an agent sees whether what it did had an effect. */
export class PageEpoch {
  value = 0
  #last: Sample | null = null

  async sample(tab: BrowserTab): Promise<void> {
    const sample = await tab.evaluate(SAMPLE).catch(() => null)
    if (!isRecord(sample)) return
    const last = this.#last
    this.#last = sample as Sample
    if (last && hasChanged(last, this.#last)) this.value++
  }

  forgetPage(): void {
    this.#last = null
  }
}

function hasChanged(last: Sample, { url, length, readyState }: Sample): boolean {
  const growth = Math.abs(length - last.length) / Math.max(1, last.length)
  return (
    url !== last.url || growth > MAX_UNNOTICED_GROWTH || (readyState === 'complete' && last.readyState === 'loading')
  )
}
