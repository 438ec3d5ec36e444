import { setTimeout as wait } from 'node:timers/promises'

const FIRST_RETRY_MS = 1_000
const MAX_RETRY_MS = 300_000

/** Ends early, and without an error, when the signal does. */
export async function pause(milliseconds: number, signal?: AbortSignal): Promise<void> {
  await wait(milliseconds, undefined, { ...(signal && { signal }) }).catch(() => {})
}

/** How long to wait before each further try: longer each time. */
export function createRetryTimes() {
  let next = FIRST_RETRY_MS
  return {
    next() {
      const time = next
      next = Math.min(next * 2, MAX_RETRY_MS)
      return time
    },
    reset() {
      next = FIRST_RETRY_MS
    },
  }
}
