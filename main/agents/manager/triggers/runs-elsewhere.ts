/**
 * The user's computers all know the same agents with the same schedules. Of those that are on, the first to begin a run does it;
 * which one that is, the page learns from the user's cloud.
 */
import timers from 'node:timers/promises'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import type { AgentConfig } from '../../agent-config.ts'

/** The computer on which an agent was made has its files and memories. It goes first, also where the clocks differ a little. */
const HEAD_START_MS = 2 * 60_000
/** Rather twice than never. */
const ANSWER_TIMEOUT_MS = 30_000

type Dependencies = { broadcastToWindows: PushToPages; now: () => number }

export class RunsElsewhere {
  readonly #dependencies: Dependencies
  readonly #asked = new Map<string, (isFirst: boolean) => void>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Whether the run for this time of its schedule is to take place here. */
  async isFirst({ id: agentId, isFromElsewhere }: AgentConfig, slot: number): Promise<boolean> {
    const { broadcastToWindows, now } = this.#dependencies
    const waitMs = isFromElsewhere ? slot + HEAD_START_MS - now() : 0
    if (waitMs > 0) await timers.setTimeout(waitMs, undefined, { ref: false })
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const run = `${agentId} ${slot}`
    this.#asked.set(run, resolve)
    const timeout = setTimeout(() => resolve(true), ANSWER_TIMEOUT_MS)
    broadcastToWindows('sync:run-due', { agentId, slot })
    const isFirst = await promise
    clearTimeout(timeout)
    this.#asked.delete(run)
    return isFirst
  }

  /** It has failed here. A computer that wakes up later may have what was missing, such as a key. */
  leaveToOthers(agentId: string): void {
    this.#dependencies.broadcastToWindows('sync:run-failed', { agentId })
  }

  answer(agentId: string, slot: number, isFirst: boolean): void {
    this.#asked.get(`${agentId} ${slot}`)?.(isFirst)
  }
}
