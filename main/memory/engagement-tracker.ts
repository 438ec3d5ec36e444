/** A user who goes on talking to an agent shows that the memories it was given were the right ones. */
import type { MemoryScope } from '../../window-bridge/memory.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { reinforceCoActivation } from './co-activation.ts'
import type { MemoryService } from './memory-service.ts'

const ENGAGEMENT_WINDOW_MS = 5 * 60_000
/** Counts twice as much as being found together. */
const MODULATION = 2

type Batch = { scope: MemoryScope; scopeId: string; keys: string[]; ts: number }

export class EngagementTracker {
  readonly #memories: MemoryService
  readonly #batches = new Map<string, Batch>()

  constructor(memories: MemoryService) {
    this.#memories = memories
  }

  /** The memories that an agent was given for the run that begins. */
  recordBatch(agentId: string, scope: MemoryScope, scopeId: string, keys: string[]): void {
    if (keys.length < 2) this.#batches.delete(agentId)
    else this.#batches.set(agentId, { scope, scopeId, keys: [...keys], ts: this.#memories.now() })
  }

  markEngagement(agentId: string): void {
    const batch = this.#batches.get(agentId)
    this.#batches.delete(agentId)
    if (!batch || this.#memories.now() - batch.ts > ENGAGEMENT_WINDOW_MS) return
    try {
      reinforceCoActivation({ service: this.#memories, ...batch, modulation: MODULATION })
    } catch (error) {
      this.#memories.log(`[memory] engagement not counted: ${errorMessage(error)}`)
    }
  }
}
