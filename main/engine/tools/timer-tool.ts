import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import type { Result } from '../../../window-bridge/result.ts'
import type { ToolTurn } from '../builtin-tool.ts'
import type { ExternalContext } from '../external-context.ts'
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'

const MINUTE_MS = 60_000
const MIN_MINUTES = 0.1
/** After this time at the latest, it is noticed that the computer has slept: its timers stood still. */
const MAX_WAIT_MS = 30_000

type Dependencies = {
  notify: SystemHost['notify']
  /** On the phone or in the team chat where the timer was set. */
  tellOutside: (context: ExternalContext, text: string) => Promise<Result>
  getAccountId: () => string
  log: (message: string) => void
}

/** Timers are kept nowhere: they end with the app. One rings only for the account that has set it. */
export function createTimerTool({ notify, tellOutside, getAccountId, log }: Dependencies) {
  return {
    async set_timer(args, turn?: Pick<ToolTurn, 'externalContext'>) {
      const minutes = Math.max(Number.parseFloat(`${args['minutes']}`) || 1, MIN_MINUTES)
      const label = textOf(args['label']) || 'Timer'
      const ringsAt = new Date(Date.now() + minutes * MINUTE_MS)
      if (Number.isNaN(ringsAt.getTime())) return { success: false, error: 'No timer can run that long.' }
      const accountId = getAccountId()
      runAfter(minutes * MINUTE_MS, () => {
        if (getAccountId() !== accountId) return log('[timer] a timer of another account is up and stays silent')
        const body = `${minutes} minute timer is up!`
        const isShown = notify({ title: label, body })
        if (!isShown) log(`[timer] "${label}" is up, but no notification could be shown`)
        if (!turn?.externalContext) return
        void tellOutside(turn.externalContext, `${label}: ${body}`).then((told) => {
          if (!told.ok) log(`[timer] "${label}" is up, but was not told outside: ${told.error}`)
        })
      })
      return { success: true, label, minutes, fires_at: ringsAt.toLocaleTimeString() }
    },
  } satisfies ToolExecutors
}

/** Waits for the time itself: the clock may be set back by hours meanwhile. */
function runAfter(ms: number, run: () => void) {
  const wait = Math.min(ms, MAX_WAIT_MS)
  const startedAt = Date.now()
  setTimeout(() => {
    const left = ms - Math.max(wait, Date.now() - startedAt)
    if (left > 0) runAfter(left, run)
    else run()
  }, wait).unref()
}
