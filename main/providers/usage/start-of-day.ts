/** The last midnight on the user's clock. */
export function startOfDay(time: number): number {
  return new Date(time).setHours(0, 0, 0, 0)
}
