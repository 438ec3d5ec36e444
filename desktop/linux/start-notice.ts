import { spawnSync } from 'node:child_process'

const MAX_WAIT_MS = 3_000

/** Opened from the desktop's menu, the app has no terminal where it could say why no window of it comes. */
export function notifyOfFailedStart(reason: string): void {
  if (process.platform !== 'linux') return
  // The text may hold marks, in which a path would lose its signs.
  const text = reason.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  spawnSync('notify-send', ['--icon=dialog-error', '--', "Tarvio can't start", text], { timeout: MAX_WAIT_MS })
}
