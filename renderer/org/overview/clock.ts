import { useSyncExternalStore } from 'react'

const TICK_MS = 1_000

export type Clock = (tell: () => void) => () => void

/** For all times of a page. They change together, or a thousand rows would be laid out anew for each of them. */
export function createClock(): Clock {
  const listeners = new Set<() => void>()
  let timer: ReturnType<typeof setInterval> | undefined
  return (tell) => {
    listeners.add(tell)
    timer ??= setInterval(() => {
      for (const listener of listeners) listener()
    }, TICK_MS)
    return () => {
      listeners.delete(tell)
      if (listeners.size > 0) return
      clearInterval(timer)
      timer = undefined
    }
  }
}

/** Only what reads differently is drawn again. */
export function useTimeText(clock: Clock, read: (now: number) => string): string {
  return useSyncExternalStore(clock, () => read(Date.now()))
}
