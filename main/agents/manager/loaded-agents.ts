/** The agents of the mounted account: each with its record, its runtime and what is known of its runs. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { UnreadableAgent } from '../../../window-bridge/agents.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AgentConfig } from '../agent-config.ts'
import type { AgentRuntime } from '../runtime/run/agent-runtime.ts'
import { OpenWork } from '../runtime/tasks/open-work.ts'
import { writeAgentConfig } from '../write-agent-config.ts'
import type { RunClock } from './pipeline/run-clock.ts'
import { RunLedger } from './pipeline/run-ledger.ts'
import { IdempotencyStore } from './queue/idempotency-store.ts'
import type { RunJob } from './queue/run-job.ts'
import { RunQueue } from './queue/run-queue.ts'
import { RunStateStore } from './queue/run-state.ts'

type Dependencies = {
  /** A second instance of the app leaves the files of the runs to the first, and keeps its own in memory. */
  ownsRuns: () => boolean
  now: () => number
  log: (message: string) => void
}

export class LoadedAgent {
  /** The live record, which the runtime changes too. It is never replaced by a copy. */
  readonly config: AgentConfig
  readonly agentDir: string
  readonly #dependencies: Dependencies
  #runs: { queue: RunQueue; state: RunStateStore; seen: IdempotencyStore } | undefined
  /** Whether there were any when it was loaded. */
  #hadRuns: boolean | undefined
  readonly ledger: RunLedger
  readonly openWork: OpenWork
  runtime: AgentRuntime | null = null
  /** Of the run in progress that has a time limit. */
  clock: RunClock | null = null
  consecutiveFailures = 0
  /** The runs that waited to read the inbox when one of them began to, and has done it. */
  spareRuns: ReadonlySet<string> = new Set()
  /** The runs that a crash of the app has cut off, and that are not made again. */
  lostRuns: readonly RunJob[] = []
  /** Since it was stopped, nothing starts its runs by itself. Others may wake it meanwhile, which changes nothing of this. */
  isQuiet: boolean
  #isClosed = false

  constructor(config: AgentConfig, agentDir: string, dependencies: Dependencies) {
    this.config = config
    this.agentDir = agentDir
    this.isQuiet = config.status === 'stopped'
    this.#dependencies = dependencies
    this.ledger = new RunLedger(agentDir, dependencies.log)
    this.openWork = new OpenWork(config.id, agentDir)
  }

  /** Its files are read at the first use: most agents never run. */
  get queue(): RunQueue {
    return this.#openRuns().queue
  }

  get runState(): RunStateStore {
    return this.#openRuns().state
  }

  /** The keys of the requests that it has dealt with. */
  get idempotency(): IdempotencyStore {
    return this.#openRuns().seen
  }

  get hasRuns(): boolean {
    this.#hadRuns ??= existsSync(join(this.agentDir, 'run-queue.json'))
    return this.#hadRuns || this.#runs !== undefined
  }

  /** The record keeps what was used on an earlier day until the next run. */
  get tokensToday(): number {
    const { tokensUsedToday, lastResetDate } = this.config.budget
    return tokensUsedToday > 0 && lastResetDate === this.#today ? tokensUsedToday : 0
  }

  get #today(): string {
    return new Date(this.#dependencies.now()).toISOString().slice(0, 10)
  }

  /** The budget of an earlier day no longer holds the agent back. One that was paused after failures stays so. */
  refreshStatus(): AgentConfig['status'] {
    const { config } = this
    const { budget } = config
    if (config.status === 'paused' && this.#isFull && budget.lastResetDate !== this.#today) {
      Object.assign(budget, { tokensUsedToday: 0, lastResetDate: this.#today })
      config.status = 'idle'
      this.save()
    }
    return config.status
  }

  /** It rests until tomorrow, or until the user gives it more. */
  get waitsForBudget(): boolean {
    return this.refreshStatus() === 'paused' && this.#isFull
  }

  /** What others ask of it is not done until somebody starts it again. */
  get isAtRest(): boolean {
    const status = this.refreshStatus()
    return status === 'stopped' || status === 'failed' || (status === 'paused' && !this.#isFull)
  }

  /** The coding CLIs have no such limit. */
  get hasTokenLimit(): boolean {
    return (this.config.adapterType ?? 'openai_inprocess') === 'openai_inprocess'
  }

  get #isFull(): boolean {
    const { tokensUsedToday, perDayTokens } = this.config.budget
    return this.hasTokenLimit && tokensUsedToday >= perDayTokens
  }

  /** Deleted, or its account is left: nothing of it is written, recorded or delivered any more. */
  get isClosed(): boolean {
    return this.#isClosed
  }

  close(): void {
    this.#isClosed = true
    this.clock?.stop()
  }

  /** The record stays changed when it can't be written. */
  save(): void {
    try {
      this.saveOrThrow()
    } catch (error) {
      this.#dependencies.log(`the config of ${this.config.id} was not written: ${errorMessage(error)}`)
    }
  }

  /** For whoever is told whether it has worked. */
  saveOrThrow(): void {
    if (!this.#isClosed) writeAgentConfig(this.agentDir, this.config)
  }

  #openRuns() {
    const { ownsRuns, now, log } = this.#dependencies
    const files = { agentDir: ownsRuns() ? this.agentDir : null, now, log }
    this.#runs ??= {
      queue: new RunQueue(files),
      state: new RunStateStore(files),
      seen: new IdempotencyStore(files),
    }
    return this.#runs
  }
}

/** In the order in which they were loaded. */
export class LoadedAgents {
  readonly #agents = new Map<string, LoadedAgent>()
  /** By their folders. */
  readonly unreadable = new Map<string, UnreadableAgent>()

  get(agentId: string): LoadedAgent | undefined {
    return this.#agents.get(agentId)
  }

  /** For a caller who can't go on without it. */
  require(agentId: string): LoadedAgent {
    const agent = this.#agents.get(agentId)
    if (!agent) throw new Error(`Agent "${agentId}" not found`)
    return agent
  }

  add(agent: LoadedAgent): void {
    this.#agents.set(agent.config.id, agent)
  }

  remove(agentId: string): void {
    this.#agents.delete(agentId)
  }

  clear(): void {
    this.#agents.clear()
    this.unreadable.clear()
  }

  get size(): number {
    return this.#agents.size
  }

  [Symbol.iterator](): IterableIterator<LoadedAgent> {
    return this.#agents.values()
  }
}
