import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'

const MINUTE_MS = 60_000
const SHORTEST_MINUTES = 0.1
/** The platform rings at once when it is asked to wait longer. */
const LONGEST_WAIT_MS = 2 ** 31 - 1

type Dependencies = {
  notify: SystemHost['notify']
  log: (message: string) => void
}

/** Timers are kept nowhere: they end with the app. */
export function createTimerTool({ notify, log }: Dependencies) {
  return {
    async set_timer(args) {
      const minutes = Math.max(Number(args['minutes']) || 1, SHORTEST_MINUTES)
      const label = textOf(args['label']) || 'Timer'
      const ringsAt = new Date(Date.now() + minutes * MINUTE_MS)
      if (Number.isNaN(ringsAt.getTime())) return { success: false, error: 'No timer can run that long.' }
      runAt(ringsAt.getTime(), () => {
        const isShown = notify({ title: label, body: `${minutes} minute timer is up!` })
        if (!isShown) log(`[timer] "${label}" is up, but no notification could be shown`)
      })
      return { success: true, label, minutes, fires_at: ringsAt.toLocaleTimeString() }
    },
  } satisfies ToolExecutors
}

function runAt(time: number, run: () => void) {
  const left = time - Date.now()
  if (left <= 0) run()
  else setTimeout(runAt, Math.min(left, LONGEST_WAIT_MS), time, run).unref()
}
