/**
 * Which agent waits for which. Each has one run at a time, so two that wait for each other would both stand still: whoever
 * wants to wait asks here first.
 */
import type { LoadedAgents } from '../loaded-agents.ts'

export class AgentWaits {
  readonly #agents: LoadedAgents
  /** Those for whom an agent waits, each as often as it does. */
  readonly #awaited = new Map<string, string[]>()

  constructor(agents: LoadedAgents) {
    this.#agents = agents
  }

  /**
   * Call the answer when the wait is over; until then the time limit of the waiting run stands still. null when the other one
   * is the agent itself or waits for it, also over others.
   */
  begin(agentId: string, otherId: string): (() => void) | null {
    if (this.#isWaiting(otherId, agentId)) return null
    const resumeClock = this.#agents.get(agentId)?.clock?.hold()
    this.#awaited.set(agentId, [...(this.#awaited.get(agentId) ?? []), otherId])
    let isOver = false
    return () => {
      if (isOver) return
      isOver = true
      const others = this.#awaited.get(agentId) ?? []
      const left = others.includes(otherId) ? others.toSpliced(others.indexOf(otherId), 1) : others
      if (left.length > 0) this.#awaited.set(agentId, left)
      else this.#awaited.delete(agentId)
      resumeClock?.()
    }
  }

  /** Its run has ended: an answer that comes now reaches nobody. */
  endAllOf(agentId: string): void {
    this.#awaited.delete(agentId)
  }

  describeRefusal(otherId: string): string {
    const name = this.#agents.get(otherId)?.config.name ?? otherId
    return `${name} is waiting for your answer. Put your question into it.`
  }

  #isWaiting(waitingId: string, agentId: string, seen = new Set<string>()): boolean {
    if (waitingId === agentId) return true
    if (seen.has(waitingId)) return false
    seen.add(waitingId)
    return (this.#awaited.get(waitingId) ?? []).some((otherId) => this.#isWaiting(otherId, agentId, seen))
  }
}
