/** The day by the user's clock, written as 2026-01-31. */
export function toLocalDay(date: Date): string {
  const pad = (number: number, length = 2) => `${number}`.padStart(length, '0')
  return `${pad(date.getFullYear(), 4)}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`
}

/** Written as 2026-01-31 09:00. Models often err when they turn a time in UTC into the user's. */
export function toLocalTime(date: Date): string {
  return `${toLocalDay(date)} ${date.toTimeString().slice(0, 5)}`
}
