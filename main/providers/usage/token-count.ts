/** Some services answer counts that are no numbers. One of them would spoil every sum, and with it the budget. */
export function tokenCount(count: unknown): number {
  return typeof count === 'number' && count > 0 && Number.isFinite(count) ? count : 0
}
