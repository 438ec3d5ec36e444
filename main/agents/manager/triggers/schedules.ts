/** Calls agents at the times of their schedules, in the local time of this computer. */
import type { Cron } from 'croner'
import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'
import { getTimeZone } from '../../../time-zone.ts'

/** A timer stands still while the computer sleeps: after this time at the latest, a slot that has passed is noticed. */
const MAX_WAIT_MS = 30_000

type Slots = { cron: Cron; nextAt: number; agentIds: Set<string> }

type Dependencies = { onSlot: (agentId: string, expression: string) => void; now: () => number }

export class Schedules {
  readonly #dependencies: Dependencies
  /** Many agents share an expression, and finding its next time costs more than all the rest. */
  readonly #slots = new Map<string, Slots>()
  readonly #expressions = new Map<string, string>()
  #timer: NodeJS.Timeout | undefined
  #timerAt = Number.POSITIVE_INFINITY
  #lookedAt = 0
  #timeZone = getTimeZone()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Takes the place of the agent's schedule before. False for a text that is no such expression. */
  set(agentId: string, expression: string): boolean {
    this.remove(agentId)
    const slots = this.#slots.get(expression) ?? this.#open(expression)
    if (!slots) return false
    slots.agentIds.add(agentId)
    this.#expressions.set(agentId, expression)
    this.#arm(slots.nextAt)
    return true
  }

  has(agentId: string, expression = this.#expressions.get(agentId)): boolean {
    return expression !== undefined && this.#expressions.get(agentId) === expression
  }

  remove(agentId: string): void {
    const expression = this.#expressions.get(agentId)
    if (expression === undefined) return
    this.#expressions.delete(agentId)
    const agentIds = this.#slots.get(expression)?.agentIds
    agentIds?.delete(agentId)
    if (agentIds?.size === 0) this.#slots.delete(expression)
  }

  clear(): void {
    this.#expressions.clear()
    this.#slots.clear()
    this.#stopTimer()
  }

  #open(expression: string): Slots | null {
    const cron = parseCronExpression(expression)
    if (!cron) return null
    const slots = { cron, nextAt: this.#findNext(cron), agentIds: new Set<string>() }
    this.#slots.set(expression, slots)
    return slots
  }

  /** Some expressions are valid and name a day that never comes. */
  #findNext(cron: Cron): number {
    return cron.nextRun(new Date(this.#dependencies.now()))?.getTime() ?? Number.POSITIVE_INFINITY
  }

  #arm(at: number) {
    const now = this.#dependencies.now()
    const wakeAt = Math.min(at, now + MAX_WAIT_MS)
    if (wakeAt >= this.#timerAt) return
    this.#stopTimer()
    this.#timerAt = wakeAt
    this.#timer = setTimeout(() => this.#look(), Math.max(0, wakeAt - now))
  }

  #stopTimer() {
    clearTimeout(this.#timer)
    this.#timerAt = Number.POSITIVE_INFINITY
  }

  #look() {
    this.#stopTimer()
    const now = this.#dependencies.now()
    const timeZone = getTimeZone()
    const due = [...this.#slots].filter(([, { nextAt }]) => nextAt <= now)
    // Somebody has put the clock back, or is on a journey: the next times may be days away, or hours earlier.
    const isNewTime = now < this.#lookedAt || timeZone !== this.#timeZone
    for (const [, slots] of isNewTime ? this.#slots : due) slots.nextAt = this.#findNext(slots.cron)
    this.#lookedAt = now
    this.#timeZone = timeZone
    // The agents' answers may change the schedules.
    for (const [expression, { agentIds }] of due) {
      for (const agentId of [...agentIds]) this.#dependencies.onSlot(agentId, expression)
    }
    if (this.#slots.size > 0) this.#arm(Math.min(...Array.from(this.#slots.values(), ({ nextAt }) => nextAt)))
  }
}
