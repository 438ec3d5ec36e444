/** Lets the memory of the mounted account dream once a day, when the user has switched that on. */
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import type { MemoryService } from '../memory-service.ts'
import type { OrganisationMemories } from '../organisation-memories.ts'
import { WorkLock } from '../work-lock.ts'
import { type DreamModels, runDreamCycle } from './dream-cycle.ts'
import { readSweepSetting } from './sweep-settings.ts'

const HOUR_MS = 3_600_000
/** The computer may have no network at first. */
const AFTER_SLEEP_MS = 30_000
/** Node fires a timer of more at once. */
const MAX_TIMER_MS = 2_147_483_647

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountTarvioPath'>
  organisationMemories: Pick<OrganisationMemories, 'memoryService'>
  models: DreamModels
  environment: NodeJS.ProcessEnv
  now: () => number
  log: (message: string) => void
}

/** Of the account that was mounted when the scheduler started. */
type Dreamer = {
  memories: MemoryService
  userFolder: string
  minGapMs: number
  timer: NodeJS.Timeout
  /** Fires when the gap after the last cycle is over, or the computer has slept. */
  gapTimer?: NodeJS.Timeout
  isDreaming: boolean
}

export class DreamScheduler {
  readonly #dependencies: Dependencies
  #dreamer: Dreamer | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** False when dreams are switched off. */
  startDreamScheduler(): boolean {
    const { accounts, organisationMemories, environment } = this.#dependencies
    this.stopDreamScheduler()
    if (environment.TARVIO_DREAM_ENABLED !== '1') return false
    const intervalMs = Math.min(readSweepSetting(environment, 'TARVIO_DREAM_INTERVAL_HOURS') * HOUR_MS, MAX_TIMER_MS)
    const minGapMs = readSweepSetting(environment, 'TARVIO_DREAM_MIN_GAP_HOURS') * HOUR_MS
    this.#dreamer = {
      memories: organisationMemories.memoryService,
      userFolder: accounts.getAccountTarvioPath('user'),
      minGapMs,
      timer: setInterval(() => this.tick(), intervalMs).unref(),
      isDreaming: false,
    }
    this.#log(`started — interval ${seconds(intervalMs)}s, minGap ${seconds(minGapMs)}s`)
    return true
  }

  /** A cycle that is under way ends when the memories are closed. */
  stopDreamScheduler(): void {
    if (!this.#dreamer) return
    clearInterval(this.#dreamer.timer)
    clearTimeout(this.#dreamer.gapTimer)
    this.#dreamer = null
    this.#log('stopped')
  }

  /** The timers stood still while the computer slept, so a day may be over. */
  catchUpAfterSleep(): void {
    if (this.#dreamer) this.#tickIn(this.#dreamer, AFTER_SLEEP_MS)
  }

  /** Never fails. */
  async tick(): Promise<void> {
    const dreamer = this.#dreamer
    if (!dreamer) return
    if (dreamer.isDreaming) return this.#log('tick skipped — previous tick still in flight')
    dreamer.isDreaming = true
    try {
      await this.#dream(dreamer)
    } catch (error) {
      this.#log(`tick crashed: ${errorMessage(error)}`)
    }
    dreamer.isDreaming = false
  }

  async #dream(dreamer: Dreamer) {
    const { memories, userFolder, minGapMs } = dreamer
    const { now } = this.#dependencies
    const lockPath = join(userFolder, '.dream-cycle-lock')
    const lock = new WorkLock(lockPath)
    const sinceLast = Math.abs(now() - lock.readLastDoneAt()) // the clock may have been wrong
    const hasEnded = existsSync(lockPath) && readFileSync(lockPath, 'utf8').trim() === ''
    if (hasEnded && sinceLast < minGapMs) {
      // A day after a cycle began, less than a day has passed since its end: every second night would go without one.
      this.#tickIn(dreamer, minGapMs - sinceLast)
      return this.#log(`tick skipped — last tick ${seconds(sinceLast)}s ago (minGap ${seconds(minGapMs)}s)`)
    }
    mkdirSync(userFolder, { recursive: true })
    if (!lock.tryAcquire()) return this.#log('tick skipped — another process holds the lock')

    this.#log('tick starting')
    const startedAt = now()
    try {
      const { failures } = await runDreamCycle(memories, { ...this.#dependencies, userFolder })
      this.#log(`tick finished in ${now() - startedAt}ms — status=ran failures=${failures}`)
    } finally {
      if (memories.closed) lock.rollBack()
      else lock.release()
    }
  }

  #tickIn(dreamer: Dreamer, ms: number) {
    clearTimeout(dreamer.gapTimer)
    dreamer.gapTimer = setTimeout(() => this.tick(), Math.min(ms, MAX_TIMER_MS)).unref()
  }

  #log(message: string) {
    this.#dependencies.log(`dream-scheduler: ${message}`)
  }
}

function seconds(ms: number): number {
  return Math.round(ms / 1_000)
}
