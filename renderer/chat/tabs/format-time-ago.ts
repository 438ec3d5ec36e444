/**
 * Turns an ISO date into a short age, or into a month and day from seven days on.
 */
const MINUTE_MS = 60_000

/** Times in the future count as now. */
export function formatTimeAgo(isoDate: string): string {
  const minutes = Math.floor((Date.now() - Date.parse(isoDate)) / MINUTE_MS)
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes}m ago`
  // Each unit is rounded down, so 119 minutes give "1h ago".
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `${hours}h ago`
  const days = Math.floor(hours / 24)
  if (days < 7) return `${days}d ago`
  return new Date(isoDate).toLocaleDateString(undefined, { month: 'short', day: 'numeric' })
}
