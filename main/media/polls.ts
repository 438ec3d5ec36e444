import { SHORT_TIMEOUT_MS } from './media-request.ts'
import type { MediaClock } from './media-work.ts'

type Pace = { firstDelayMs: number; maxDelayMs: number; growth: number; timeoutMs: number }

/**
 * Each time it goes on, the service is to be asked whether it is done. The time in which the computer slept does not count: what
 * is being made is paid for, and right after the sleep there may be no network yet.
 */
export async function* polls({ now, wait }: MediaClock, { firstDelayMs, maxDelayMs, growth, timeoutMs }: Pace) {
  let spentMs = 0
  for (let delay = firstDelayMs; spentMs < timeoutMs; delay = Math.min(maxDelayMs, Math.round(delay * growth))) {
    const startedAt = now()
    await wait(delay)
    yield
    spentMs += Math.min(Math.max(now() - startedAt, delay), delay + SHORT_TIMEOUT_MS)
  }
}
