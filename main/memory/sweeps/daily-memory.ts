/** Once a day the links between memories fade a little, and what the user's memories say is kept as lasting facts. */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { OrganisationMemories } from '../organisation-memories.ts'
import { runDecaySweep } from './edge-decay.ts'
import type { MemoryDreamer } from './memory-dreamer.ts'
import type { DistillModelClient } from './model-client.ts'

const DAILY_MEMORY_FIRST_DELAY_MS = 30_000
const DAILY_MEMORY_INTERVAL_MS = 86_400_000
const MEMORIES_READ = 50
/** Names the dream where an agent's stands otherwise. */
const DREAM_OF_USER = 'user-main'

type Dependencies = {
  organisationMemories: Pick<OrganisationMemories, 'memoryService' | 'stagedMemoryService'>
  memoryDreamer: Pick<MemoryDreamer, 'dream'>
  model: DistillModelClient
  log: (message: string) => void
}

export class DailyMemory {
  readonly #dependencies: Dependencies
  #timer: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  startDailyMemoryTimers(): void {
    this.stopDailyMemoryTimers()
    this.#timer = setTimeout(() => {
      this.#timer = setInterval(() => this.runDailyMemoryTick(), DAILY_MEMORY_INTERVAL_MS).unref()
      this.runDailyMemoryTick()
    }, DAILY_MEMORY_FIRST_DELAY_MS).unref()
  }

  stopDailyMemoryTimers(): void {
    clearTimeout(this.#timer)
  }

  /** Never fails; the dream comes whatever became of the links. */
  async runDailyMemoryTick(): Promise<void> {
    await this.#attempt('[daily-edge-decay] sweep error', () => this.#decayEdges())
    await this.#attempt('[daily-dream] user-scope tick error', () => this.#dream())
  }

  async #decayEdges() {
    const { organisationMemories, log } = this.#dependencies
    const { scopesProcessed, errors } = await runDecaySweep({
      memoryService: organisationMemories.memoryService,
      factor: 0.99,
      floor: 0.02,
      log: (message) => log(`[daily-edge-decay] ${message}`),
    })
    log(`[daily-edge-decay] processed ${scopesProcessed} scopes, ${errors.length} errors`)
  }

  async #dream() {
    const { organisationMemories, memoryDreamer, model, log } = this.#dependencies
    const { memoryService, stagedMemoryService } = organisationMemories
    const memories = memoryService.list('user', 'user', { limit: MEMORIES_READ })
    await memoryDreamer.dream(
      DREAM_OF_USER,
      memories.map(({ key, value }) => `${key}: ${value}`),
      (prompt) => model.complete(prompt, memoryService.closing),
      memoryService,
      stagedMemoryService,
      { scope: 'user', scopeId: 'user' },
    )
    log('[daily-dream] user-scope dream tick completed')
  }

  async #attempt(failure: string, run: () => Promise<void>) {
    try {
      await run()
    } catch (error) {
      this.#dependencies.log(`${failure}: ${errorMessage(error)}`)
    }
  }
}
