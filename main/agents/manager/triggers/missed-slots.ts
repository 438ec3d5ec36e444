import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'

const MAX_AGE_MS = 7 * 24 * 60 * 60_000

/** Finds the time at which an agent should have run while the computer was off. */
export class MissedSlots {
  /** Many agents share an expression. */
  readonly #latest = new Map<string, number | null>()
  readonly #now: number

  constructor(now: number) {
    this.#now = now
  }

  /** null when there is none, or one so old that nobody expects the run any more. */
  find(expression: string, lastRunAt: number | null): number | null {
    const slot = lastRunAt === null ? null : this.#findLatest(expression)
    if (slot === null || lastRunAt === null) return null
    return lastRunAt < slot && this.#now - slot < MAX_AGE_MS ? slot : null
  }

  #findLatest(expression: string): number | null {
    const known = this.#latest.get(expression)
    if (known !== undefined) return known
    // The parser leaves out a slot that is exactly at the given time.
    const justAfter = new Date(this.#now + 1_000)
    const slots = parseCronExpression(expression)?.previousRuns(1, justAfter) ?? []
    const latest = slots.map((slot) => slot.getTime()).find((slot) => slot <= this.#now) ?? null
    this.#latest.set(expression, latest)
    return latest
  }
}
