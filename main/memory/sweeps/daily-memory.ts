/** Once a day the links between memories fade a little, and what the user's memories say is kept as lasting facts. */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { OrganisationMemories } from '../organisation-memories.ts'
import { shortHash } from '../slug.ts'
import { WorkLock } from '../work-lock.ts'
import { runDecaySweep } from './edge-decay.ts'
import { DREAM_KEY, type MemoryDreamer } from './memory-dreamer.ts'
import type { DistillModelClient } from './model-client.ts'

const DAILY_MEMORY_FIRST_DELAY_MS = 30_000
const DAILY_MEMORY_INTERVAL_MS = 86_400_000
/** Somewhat less than a day, or who starts the app a little earlier each morning would miss every second one. */
const MIN_TIME_BETWEEN_MS = 20 * 3_600_000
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
      this.#timer = setInterval(() => this.#runIfDue(), DAILY_MEMORY_INTERVAL_MS).unref()
      this.#runIfDue()
    }, DAILY_MEMORY_FIRST_DELAY_MS).unref()
  }

  stopDailyMemoryTimers(): void {
    clearTimeout(this.#timer)
  }

  /** Some start the app ten times a day. Each time the links would fade, and a model be paid for the same memories. */
  async #runIfDue() {
    await this.#attempt('[daily-memory] tick error', async () => {
      const { baseDir, now } = this.#dependencies.organisationMemories.memoryService
      const lock = new WorkLock(join(baseDir, '.daily-memory-lock'))
      const sinceLast = Math.abs(now() - lock.readLastDoneAt()) // the clock may have been wrong
      if (sinceLast < MIN_TIME_BETWEEN_MS || !lock.tryAcquire()) return
      await this.runDailyMemoryTick()
      lock.release()
    })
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
    const write = ({ key, value }: (typeof memories)[number]) => `${key}: ${value}`
    // Its own facts are no news: while the app stands unused, a model would be paid to put them in other words each day.
    const others = memoryService.list('user', 'user', { limit: MEMORIES_READ, withoutKeys: [DREAM_KEY] })
    const news = shortHash(others.map(write).join('\n'), 40)
    // What they said when a model last answered. Most computers are switched off each night.
    const knownPath = join(memoryService.baseDir, '.daily-dream-known')
    const isKnown = existsSync(knownPath) && readFileSync(knownPath, 'utf8') === news
    await memoryDreamer.dream(
      DREAM_OF_USER,
      isKnown ? [] : memories.map(write),
      async (prompt) => {
        const reply = await model.complete(prompt, memoryService.closing)
        writeFileAtomically(knownPath, news)
        return reply
      },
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
