/*
 * Turns recorded times into short texts and tells whether a freshly polled list of runs differs
 * from the one before.
 */
import type { BrowserRecordingRun } from '../../../window-bridge/browser.ts'

/** How long ago something began. */
export function formatRelative(time: number, now: number): string {
  // A start that lies ahead of the clock counts as zero seconds. Units are rounded down, so 119
  // seconds give '1m ago'.
  const seconds = Math.floor(Math.max(0, now - time) / 1_000)
  if (seconds < 60) return 'just now'
  if (seconds < 3_600) return `${Math.floor(seconds / 60)}m ago`
  return seconds < 86_400 ? `${Math.floor(seconds / 3_600)}h ago` : new Date(time).toLocaleDateString()
}

/** Minutes and seconds. */
export function formatElapsed(ms: number): string {
  const seconds = Math.floor(Math.max(0, ms) / 1_000)
  // Minutes run on past the hour: 3,725,000 ms are 3,725 seconds, shown as '62:05'.
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

/** Whether a new list says anything new. */
export function runsChanged(before: BrowserRecordingRun[], now: BrowserRecordingRun[]): boolean {
  // Only these fields count, and so does the order of the runs.
  const keyOf = ({ runId, actionCount, endedAt }: BrowserRecordingRun) => `${runId} ${actionCount} ${endedAt}`
  return before.length !== now.length || before.some((run, place) => keyOf(run) !== keyOf(now[place]!))
}
