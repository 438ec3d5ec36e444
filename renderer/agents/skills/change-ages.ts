/** How long ago a skill was changed. */
const UNITS = [
  { name: 's', seconds: 1 },
  { name: 'm', seconds: 60 },
  { name: 'h', seconds: 3_600 },
  { name: 'd', seconds: 86_400 },
  { name: 'mo', seconds: 30 * 86_400 },
  { name: 'y', seconds: 360 * 86_400 },
]
const JUST_NOW_SECONDS = 5

export function changedAgo(time: number, now = Date.now()): string {
  // A time in the future gives a negative age and also reads "just now".
  return (now - time) / 1_000 < JUST_NOW_SECONDS ? 'just now' : unitsAgo(now - time)
}

export function evolvedAgo(time: number | null, now = Date.now()): string {
  if (time === null || !Number.isFinite(time)) return 'recently'
  return time > now ? 'just now' : unitsAgo(now - time)
}

function unitsAgo(milliseconds: number): string {
  const seconds = Math.floor(milliseconds / 1_000)
  // Takes the largest unit that fits: 45 days pass 30 but not 360, so floor(45 / 30) gives "1mo
  // ago". Under one second nothing fits, and seconds serve as the fallback.
  const unit = UNITS.findLast((unit) => seconds >= unit.seconds) ?? UNITS[0]!
  return `${Math.floor(seconds / unit.seconds)}${unit.name} ago`
}
