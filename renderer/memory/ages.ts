/** How long ago something was, as the legend and the lint panel say it, and when exactly. */
const DAY_MS = 86_400_000

export function formatRecencyLabel(time: number, now = Date.now()): string {
  if (!time || !Number.isFinite(time)) return '—'
  const days = (now - time) / DAY_MS
  if (days < 1) return 'today'
  if (days < 7) return `${Math.round(days)}d ago`
  if (days < 30) return `${Math.round(days / 7)}w ago`
  if (days < 365) return `${Math.round(days / 30)}mo ago`
  return `${Math.round(days / 365)}y ago`
}

/** In whole units that have passed. */
export function formatAge(time: number, now = Date.now()): string {
  if (!time) return ''
  const days = Math.floor((now - time) / DAY_MS)
  if (days < 1) return 'today'
  if (days === 1) return 'yesterday'
  if (days < 30) return `${days}d ago`
  const months = Math.floor(days / 30)
  return months < 12 ? `${months}mo ago` : `${Math.max(1, Math.floor(days / 365))}y ago`
}

/** Empty for a time that is none. */
export function formatTimestamp(time: number): string {
  const date = new Date(time)
  return time && !Number.isNaN(date.getTime()) ? date.toLocaleString() : ''
}
