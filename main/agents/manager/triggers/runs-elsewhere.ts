/**
 * The user's computers all know the same agents with the same schedules. Of those that are on, the first to begin a run does it;
 * which one that is, the page learns from the user's cloud. Where the agent was made, it begins on time and waits for no answer.
 */
import timers from 'node:timers/promises'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'

/** For the computer on which an agent was made, since that has its files and memories. */
const HEAD_START_MS = 60_000
/** A computer that has slept until now gets its network back first. */
const WAKING_MS = 10_000
/** Rather twice than never. */
const ANSWER_TIMEOUT_MS = 30_000

type Dependencies = { broadcastToWindows: PushToPages; now: () => number }

export class RunsElsewhere {
  readonly #dependencies: Dependencies
  readonly #asked = new Map<string, (isFirst: boolean) => void>()
  /** By agent, when the others know of its latest run. */
  readonly #told = new Map<string, Promise<unknown>>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Whether the run for this time of its schedule is to take place here. */
  async isFirst({ id, isFromElsewhere }: AgentConfig, slot: number): Promise<boolean> {
    const headStartMs = slot + HEAD_START_MS - this.#dependencies.now()
    if (headStartMs > 0 && !isFromElsewhere) {
      this.#told.set(id, this.#ask(id, slot))
      return true
    }
    await timers.setTimeout(headStartMs > 0 ? headStartMs : WAKING_MS, undefined, { ref: false })
    return this.#ask(id, slot)
  }

  async #ask(agentId: string, slot: number): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const run = `${agentId} ${slot}`
    this.#asked.set(run, resolve)
    const timeout = setTimeout(() => resolve(true), ANSWER_TIMEOUT_MS)
    this.#dependencies.broadcastToWindows('sync:run-due', { agentId, slot })
    const isFirst = await promise
    clearTimeout(timeout)
    this.#asked.delete(run)
    return isFirst
  }

  /** Where it fails here, such as without a key, it is left to a computer that looks later. A limit of the user holds there, too. */
  async follow(agentId: string, run: Promise<AgentRunResult>): Promise<void> {
    let isDone = false
    try {
      const { unanswered, isReason } = await run
      isDone = unanswered === undefined || isReason === true
    } finally {
      if (!isDone) void this.#leaveToOthers(agentId)
    }
  }

  async #leaveToOthers(agentId: string) {
    await this.#told.get(agentId)
    this.#dependencies.broadcastToWindows('sync:run-failed', { agentId })
  }

  answer(agentId: string, slot: number, isFirst: boolean): void {
    this.#asked.get(`${agentId} ${slot}`)?.(isFirst)
  }
}
