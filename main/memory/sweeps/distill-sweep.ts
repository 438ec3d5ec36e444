/**
 * Looks once a minute for agents that have said something new and have been quiet since, and keeps what mattered of it as a
 * note. When the app ends, it does so once more for all of them.
 */
import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import type { MemoryService } from '../memory-service.ts'
import type { OrganisationMemories } from '../organisation-memories.ts'
import { type DistillResult, distillConversation } from './distill-conversation.ts'
import type { DistillModelClient } from './model-client.ts'

const SWEEP_INTERVAL_MS = 60_000
const IDLE_MS = 300_000
/** Whoever has no model, or one that is too small, would otherwise be told so every minute for each agent. */
const PAUSE_AFTER_FAILURE_MS = 600_000
const AGENTS_AT_ONCE = 20
/** Of a thousand agents that were quiet together. More calls at once, and the provider refuses those of the user, too. */
const MAX_CALLS = 8

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountTarvioPath'>
  organisationMemories: Pick<OrganisationMemories, 'memoryService' | 'getMemoryServiceForOrg'>
  model: DistillModelClient
  environment: NodeJS.ProcessEnv
  now: () => number
  log: (message: string) => void
}

/** Of the account that was mounted when the sweep began. */
type Agents = {
  folder: string
  /** For agents of no organisation. Closed when the account is left. */
  memories: MemoryService
}

/** One look at all agents. */
type Round = {
  /** Names the step in the log. */
  listing: string
  isDue: (agentId: string, changedAt: number) => boolean
  bypassCooldown: boolean
  maxCalls: number
  failure: string
  report: (agentId: string, result: DistillResult) => void
}

export class DistillSweep {
  readonly #dependencies: Dependencies
  #agents: Agents | null = null
  #timer: NodeJS.Timeout | undefined
  /** When an agent's last try failed. */
  readonly #failedAt = new Map<string, number>()
  /** The flush waits for what a tick has begun. */
  readonly #atWork = new Set<Promise<void>>()
  /** A tick may begin beside an earlier one. */
  readonly #conversations = new Set<Promise<void>>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  isRunning(): boolean {
    return this.#agents !== null
  }

  bootDistillSweep(): void {
    const { accounts, organisationMemories, environment, log } = this.#dependencies
    this.stopDistillSweep()
    if (environment.TARVIO_DISTILL_ENABLED === 'false') {
      log('[distill] sweep disabled via TARVIO_DISTILL_ENABLED=false')
      return
    }
    this.#agents = {
      folder: accounts.getAccountTarvioPath('agents'),
      memories: organisationMemories.memoryService,
    }
    this.#timer = setInterval(() => this.tick(), SWEEP_INTERVAL_MS).unref()
    log('[distill] sweep started')
  }

  /** What a model is being asked goes on until the memories are closed. */
  stopDistillSweep(): void {
    clearInterval(this.#timer)
    this.#failedAt.clear()
    this.#agents = null
  }

  /** Never fails. */
  async tick(): Promise<void> {
    if (!this.#agents) return
    const now = this.#dependencies.now()
    const isPausing = (failedAt = -Infinity) => Math.abs(now - failedAt) < PAUSE_AFTER_FAILURE_MS
    await this.#distill(this.#agents, {
      listing: 'readdir',
      isDue: (agentId, changedAt) => changedAt <= now - IDLE_MS && !isPausing(this.#failedAt.get(agentId)),
      bypassCooldown: false,
      maxCalls: MAX_CALLS,
      failure: 'unhandled error',
      report: (agentId, result) => {
        if (result.status === 'distilled') this.#log(`distilled ${agentId} (key=${result.key})`)
        if (result.status !== 'failed') return
        this.#failedAt.set(agentId, this.#dependencies.now())
        this.#log(`${agentId} failed: ${result.error}`)
      },
    })
  }

  /** Never fails. What takes longer is given up. */
  async flush(longestMs: number): Promise<void> {
    if (!this.#agents) return
    this.#distill(this.#agents, {
      listing: 'flush readdir',
      isDue: () => true,
      bypassCooldown: true,
      maxCalls: Infinity,
      failure: 'flush error',
      report: (agentId, result) => {
        if (result.status === 'distilled') this.#log(`flush distilled ${agentId} (key=${result.key})`)
      },
    })
    const { promise: tooLate, resolve } = Promise.withResolvers<void>()
    const timer = setTimeout(resolve, longestMs).unref()
    await Promise.race([Promise.all(this.#atWork), tooLate])
    clearTimeout(timer)
  }

  #distill(agents: Agents, round: Round): Promise<void> {
    const work = this.#visitAgents(agents, round)
    this.#atWork.add(work)
    return work.finally(() => this.#atWork.delete(work))
  }

  /** There may be thousands of them, so the rest of the app gets its turn in between. */
  async #visitAgents(agents: Agents, round: Round) {
    const conversations: Promise<void>[] = []
    for (const [index, agentId] of this.#listAgents(agents, round).entries()) {
      if (index % AGENTS_AT_ONCE === 0) await nextTurn()
      while (this.#conversations.size >= round.maxCalls) await Promise.race(this.#conversations)
      if (agents.memories.closed) break
      const changedAt = readFileTime(join(agents.folder, agentId, 'transcript.jsonl'))
      if (changedAt === null || !round.isDue(agentId, changedAt)) continue
      const conversation = this.#distillAgent(agents, agentId, round)
      this.#conversations.add(conversation)
      conversations.push(conversation.finally(() => this.#conversations.delete(conversation)))
    }
    await Promise.all(conversations)
  }

  #listAgents({ folder }: Agents, { listing }: Round): string[] {
    try {
      return existsSync(folder) ? readdirSync(folder).filter((name) => !name.startsWith('.')) : []
    } catch (error) {
      this.#log(`${listing} failed: ${errorMessage(error)}`)
      return []
    }
  }

  async #distillAgent(agents: Agents, agentId: string, { bypassCooldown, failure, report }: Round) {
    const agentDir = join(agents.folder, agentId)
    const findMemories = () => this.#findMemories(agents, agentDir)
    const conversation = { ...this.#dependencies, agentId, agentDir, findMemories, bypassCooldown }
    try {
      report(agentId, await distillConversation(conversation))
    } catch (error) {
      this.#log(`${failure} for ${agentId}: ${errorMessage(error)}`)
    }
  }

  /** Those of the agent's organisation, which its colleagues search too. */
  #findMemories({ memories }: Agents, agentDir: string): MemoryService {
    memories.closing.throwIfAborted() // another account may be mounted by now
    const config = readJsonFile(join(agentDir, 'config.json'))
    const orgId = config.ok && isRecord(config.value) ? config.value.orgId : undefined
    return isText(orgId) && isFileName(orgId)
      ? this.#dependencies.organisationMemories.getMemoryServiceForOrg(orgId)
      : memories
  }

  #log(message: string) {
    this.#dependencies.log(`[distill] distill-sweep: ${message}`)
  }
}

/** Null for what is no file or cannot be looked at. */
function readFileTime(path: string): number | null {
  try {
    const file = statSync(path, { throwIfNoEntry: false }) // most agents have none, and an error costs more than the look
    return file?.isFile() ? file.mtimeMs : null
  } catch {
    return null
  }
}
