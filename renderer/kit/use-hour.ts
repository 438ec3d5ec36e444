import { useSyncExternalStore } from 'react'

const CHECK_INTERVAL_MS = 30_000

/** Draws a component anew each hour: on a page that stays open, "9:00 AM" would still stand there when it was days ago. */
export function useHour(): void {
  useSyncExternalStore(follow, () => new Date().setMinutes(0, 0, 0))
}

function follow(tell: () => void) {
  const timer = setInterval(tell, CHECK_INTERVAL_MS)
  return () => clearInterval(timer)
}
