/** Which model a run asks: its own, for a while the planner after failures, or the best one once it is stuck. */
import { setTimeout as wait } from 'node:timers/promises'
import type { ProviderManager } from '../../providers/provider-manager.ts'

/** Trusted to drive the desktop and browsers, the best first. */
const AUTOMATION_MODELS = ['claude-sonnet-4-6', 'gpt-5.4', 'claude-haiku-4-5', 'gemini-2.5-pro', 'gemini-2.5-flash']

const FAILURES_UNTIL_PLANNER = 2
const PLANNER_TURNS = 2
/** Of a whole run. */
const MAX_WAITING_MS = 3 * 60_000

type Dependencies = {
  providerManager: Pick<ProviderManager, 'getClient' | 'diagnoseUnavailable'>
  log: (message: string) => void
}

export class LoopModels {
  readonly #dependencies: Dependencies
  readonly #action: string
  readonly #planner: string
  #inUse: string
  #plannerTurnsLeft = 0
  #waitedMs = 0

  constructor(dependencies: Dependencies, action: string, planner: string) {
    this.#dependencies = dependencies
    this.#action = action
    this.#planner = planner
    this.#inUse = action
  }

  /** Once at the beginning of each turn. */
  choose(consecutiveFailures: number): string {
    const { log } = this.#dependencies
    if (this.#plannerTurnsLeft > 0 && --this.#plannerTurnsLeft === 0) {
      this.#inUse = this.#action
      log(`[model] Dropping back to action model: ${this.#action}`)
    }
    const isActing = this.#inUse === this.#action
    if (consecutiveFailures >= FAILURES_UNTIL_PLANNER && isActing && this.#planner !== this.#action) {
      this.#inUse = this.#planner
      this.#plannerTurnsLeft = PLANNER_TURNS
      log(`[model] Switching to planner model for recovery: ${this.#planner}`)
    }
    return this.#inUse
  }

  /** Where the service takes no request for a while, as it would refuse all steps that are left within a moment. */
  async waitForService(signal: AbortSignal): Promise<void> {
    const { providerManager, log } = this.#dependencies
    const { retryAtIso } = providerManager.diagnoseUnavailable(this.#inUse)
    const ms = retryAtIso ? Date.parse(retryAtIso) - Date.now() : 0
    if (ms <= 0 || this.#waitedMs + ms > MAX_WAITING_MS) return
    this.#waitedMs += ms
    log(`[model] ${this.#inUse} can't be asked for ${Math.ceil(ms / 1_000)}s`)
    await wait(ms, undefined, { signal })
  }

  /** To the best one that there is, if it isn't that one already. */
  escalate(reason: 'Escalating model' | 'Stuck-escalation'): void {
    const { providerManager, log } = this.#dependencies
    const best = findAutomationModel(providerManager)
    if (!best || best === this.#inUse) return
    log(`${reason}: ${this.#inUse} → ${best}`)
    this.#inUse = best
  }
}

export function findAutomationModel(providerManager: Pick<ProviderManager, 'getClient'>): string | undefined {
  return AUTOMATION_MODELS.map((model) => providerManager.getClient(model)?.model).find(Boolean)
}
