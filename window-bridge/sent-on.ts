/**
 * Stands before what the user wrote on an earlier day, where a model reads it again: told today's date alone, it would take
 * the "tomorrow" of last month for ours. Empty for a text of today.
 */
export function sentOn(time: number, now = Date.now()): string {
  const day = new Date(time).toDateString()
  return day === new Date(now).toDateString() ? '' : `[Sent on ${day}] `
}
