import type { Off } from '../desktop-shell.ts'
import type { AppPage } from './app-pages.ts'

const CHECK_INTERVAL_MS = 60_000

/** The browser may keep the time zone in which it was started. After a journey, its pages would show the times of home. */
export function keepTimeZoneOfPages(listPages: () => AppPage[]): Off {
  const getTimeZone = () => new Intl.DateTimeFormat().resolvedOptions().timeZone
  const first = getTimeZone()
  let hasChanged = false
  const timer = setInterval(() => {
    const timezoneId = getTimeZone()
    hasChanged ||= timezoneId !== first
    if (!hasChanged) return
    // Each time anew: pages in one process have it from one of them, which may have been closed.
    for (const { devtools } of listPages()) devtools.send('Emulation.setTimezoneOverride', { timezoneId })
  }, CHECK_INTERVAL_MS).unref()
  return () => clearInterval(timer)
}
