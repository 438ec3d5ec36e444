/** Does what agents were scheduled for while the computer was off: one agent after the other, until the account is left. */
import timers from 'node:timers/promises'
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { AgentManager } from '../agent-manager.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import { getLastRunTime, noteLastRun } from './last-run-time.ts'
import { MissedSlots } from './missed-slots.ts'
import type { RunsElsewhere } from './runs-elsewhere.ts'
import { withScheduledTask } from './scheduled-task.ts'

const MINUTE_MS = 60_000
const DELAY_MS = 3_000
const PAUSE_MS = 5_000

type Dependencies = {
  agentManager: Pick<AgentManager, 'agents' | 'executeAgent'>
  runsElsewhere: Pick<RunsElsewhere, 'isFirst' | 'follow'>
  now: () => number
  log: (message: string) => void
}

/**
 * `slot` is a time in milliseconds, on the same clock as `now()`.
 */
type MissedRun = { agent: LoadedAgent; slot: number }

export class CatchUp {
  readonly #dependencies: Dependencies
  #stopping = new AbortController()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Returns at once, and the runs go on in the background. Calling it again ends the earlier round
   * first, so two rounds never go through the agents side by side.
   */
  run(): void {
    const { agentManager, now, log } = this.#dependencies
    this.stop()
    // Read after `stop()`, which puts a new controller in place; the signal from before it would
    // already be aborted.
    const { signal } = this.#stopping
    const slots = new MissedSlots(now())
    const missed = Array.from(agentManager.agents, (agent) => ({
      agent,
      slot: this.#findMissedSlot(agent, slots),
    })).filter((run): run is MissedRun => run.slot !== null)
    if (missed.length === 0) return
    log(`[catch-up] ${missed.length} agent(s) missed their scheduled run`)
    this.#catchUp(missed, signal).catch((error) => {
      if (!signal.aborted) log(`[catch-up] ended early: ${errorMessage(error)}`)
    })
  }

  /**
   * Ends the waits between runs, not a run that has begun. That one finishes, then the pause after
   * it rejects at once and no further agent is called. The new controller lets `run()` begin again
   * later.
   */
  stop(): void {
    this.#stopping.abort()
    this.#stopping = new AbortController()
  }

  async #catchUp(missed: MissedRun[], signal: AbortSignal) {
    const { agentManager, runsElsewhere, now, log } = this.#dependencies
    await timers.setTimeout(DELAY_MS, undefined, { signal })
    // Asked for all together; the answers keep the order of `missed`, so the loop finds them by
    // index.
    const areFirst = await Promise.all(missed.map(({ agent, slot }) => runsElsewhere.isFirst(agent.config, slot)))
    // `isFirst` is not given the signal, so a stop during the wait shows only here.
    signal.throwIfAborted()
    for (const [index, { agent }] of missed.entries()) {
      const { id, name } = agent.config
      // Its schedule may have called it meanwhile, or the user may have stopped or deleted it.
      const slot = agentManager.agents.get(id) === agent ? this.#findMissedSlot(agent, new MissedSlots(now())) : null
      if (slot === null) continue
      // With a slot 5,430,000 ms ago this is 90.5, rounded to 91.
      const minutes = Math.round((now() - slot) / MINUTE_MS)
      // Noted before the run and also when another computer has taken it, so a failed run is noted
      // too.
      noteLastRun(agent, this.#dependencies)
      if (!areFirst[index]) {
        log(`[catch-up] "${name}" has worked on another computer of the user`)
        continue
      }
      log(`[catch-up] Running "${name}" (missed ${minutes}m ago)`)
      const run = agentManager.executeAgent(id, withScheduledTask(describe(minutes), agent.config), {
        source: 'catch_up',
      })
      // Caught here, so that one agent's failure does not keep the next from its turn.
      await runsElsewhere.follow(id, run).catch((error) => log(`[catch-up] Failed for ${id}: ${errorMessage(error)}`))
      await timers.setTimeout(PAUSE_MS, undefined, { signal })
    }
  }

  #findMissedSlot(agent: LoadedAgent, slots: MissedSlots): number | null {
    const { id, schedule, status, cronPaused } = agent.config
    if (!schedule || status === 'stopped' || status === 'failed' || cronPaused) return null
    try {
      // An expression that makes this throw costs only its own agent the catch-up.
      return slots.find(schedule, getLastRunTime(agent))
    } catch (error) {
      this.#dependencies.log(`[catch-up] Could not check agent ${id}: ${errorMessage(error)}`)
      return null
    }
  }
}

function describe(minutes: number): string {
  return `Catch-up run — you were scheduled ${minutes} minutes ago but the computer was off/asleep. Execute your task now.`
}
