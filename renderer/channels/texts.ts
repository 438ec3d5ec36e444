/** How times and the names of tools read among messages. */
import { cutText } from '../cut-text.ts'

/** "1:07 PM", by the clock of the computer. */
export function formatTime(time: number): string {
  const date = new Date(time)
  const hour = date.getHours()
  return `${hour % 12 || 12}:${twoDigits(date.getMinutes())} ${hour < 12 ? 'AM' : 'PM'}`
}

/** "62:05": minutes and seconds. */
export function formatElapsed(startMs: number, nowMs: number): string {
  const seconds = Math.max(0, Math.floor((nowMs - startMs) / 1_000))
  return `${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}`
}

const twoDigits = (number: number) => `${number}`.padStart(2, '0')

export function truncate(value: unknown, max: number): string {
  const text = `${value}`
  return text.length > max ? `${cutText(text, max)}…` : text
}

/** "mcp__gmail-send" becomes "Mcp Gmail Send". */
export function prettifyToolName(name: string): string {
  return name.replace(/[_-]+/g, ' ').replace(/[\p{L}\p{N}]+/gu, (word) => word.charAt(0).toUpperCase() + word.slice(1))
}
