/** Wakes agents in persistent mode again and again, so that they look for work by themselves. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { lacksService } from '../../../providers/failure-texts.ts'

/**
 * The shortest pause between beats; shorter wishes are raised to it.
 */
const MIN_INTERVAL_MS = 15 * 60_000
/** What a timer can hold. More would make it run all the time. */
export const MAX_TIMER_MS = 2 ** 31 - 1
const MAX_FAILURES = 3

/**
 * `isRunning` keeps beats from overlapping. `isBlocked` ends them while the timer goes on, until
 * `start` makes a new entry.
 */
type Heartbeat = { timer: NodeJS.Timeout; isRunning: boolean; isBlocked: boolean; failures: number }

type Dependencies = {
  /** Rejects when the run fails. */
  executeAgent: (agentId: string, text: string) => Promise<unknown>
  isWithinBudget: (agentId: string) => boolean
  now: () => number
  log: (message: string) => void
}

export class AgentHeartbeat {
  readonly #dependencies: Dependencies
  readonly #heartbeats = new Map<string, Heartbeat>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Stopping first leaves one timer per agent. It also clears the failures, so a blocked agent
   * beats again.
   */
  start(agentId: string, intervalMs: unknown): void {
    this.stop(agentId)
    const timer = setInterval(() => void this.#tick(agentId), clampInterval(intervalMs))
    this.#heartbeats.set(agentId, { timer, isRunning: false, isBlocked: false, failures: 0 })
  }

  stop(agentId: string): void {
    clearInterval(this.#heartbeats.get(agentId)?.timer)
    this.#heartbeats.delete(agentId)
  }

  stopAll(): void {
    for (const agentId of [...this.#heartbeats.keys()]) this.stop(agentId)
  }

  async #tick(agentId: string) {
    const { executeAgent, isWithinBudget, now, log } = this.#dependencies
    const heartbeat = this.#heartbeats.get(agentId)
    // A beat that is left out is not made up for; the next one comes a full interval later.
    if (!heartbeat || heartbeat.isRunning || heartbeat.isBlocked || !isWithinBudget(agentId)) return
    heartbeat.isRunning = true
    const time = new Date(now()).toLocaleTimeString()
    try {
      // The entry is held across this wait. If the agent is started anew meanwhile, the end of the
      // old run marks the old entry and not the new one.
      await executeAgent(agentId, `<tick>${time}</tick>\n\n${LOOK_FOR_WORK}`)
      heartbeat.failures = 0
    } catch (error) {
      const message = errorMessage(error)
      // A missing service neither adds to the count nor resets it; only a run that succeeds does
      // that.
      if (!lacksService(message)) heartbeat.failures++
      log(`[heartbeat] Tick failed for ${agentId} (${heartbeat.failures} consecutive): ${message}`)
      heartbeat.isBlocked = heartbeat.failures >= MAX_FAILURES
      if (heartbeat.isBlocked) {
        log(
          `[heartbeat] Context blocked for ${agentId} after ${heartbeat.failures} consecutive errors. It goes on after a restart.`,
        )
      }
    }
    heartbeat.isRunning = false
  }
}

const LOOK_FOR_WORK =
  'You are running in persistent mode. Check for pending work. If nothing to do, respond with a brief status.'

/**
 * One minute becomes 15, and so does a value that is no number. Thirty days are 2,592,000,000 ms,
 * more than a timer holds, and become about 24.8 days.
 */
function clampInterval(intervalMs: unknown): number {
  const wanted = typeof intervalMs === 'number' && Number.isFinite(intervalMs) ? Math.floor(intervalMs) : 0
  return Math.min(Math.max(wanted, MIN_INTERVAL_MS), MAX_TIMER_MS)
}
