/**
 * Looks once a minute for agents that have said something new and have been quiet since, and keeps what mattered of it as a
 * note. When the app ends, it does so once more for all of them.
 */
import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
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

export class DistillSweep {
  readonly #dependencies: Dependencies
  #agents: Agents | null = null
  #timer: NodeJS.Timeout | undefined
  /** The flush waits for what a tick has begun. */
  readonly #atWork = new Set<Promise<void>>()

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
    this.#agents = null
  }

  /** Never fails. */
  async tick(): Promise<void> {
    if (!this.#agents) return
    const idleSince = this.#dependencies.now() - IDLE_MS
    const idle = this.#findTranscripts(this.#agents, 'readdir').filter(({ changedAt }) => changedAt <= idleSince)
    await this.#distill(
      this.#agents,
      idle,
      { bypassCooldown: false, failure: 'unhandled error' },
      (agentId, result) => {
        if (result.status === 'distilled') this.#log(`distilled ${agentId} (key=${result.key})`)
        if (result.status === 'failed') this.#log(`${agentId} failed: ${result.error}`)
      },
    )
  }

  /** Never fails. What takes longer is given up. */
  async flush(longestMs: number): Promise<void> {
    if (!this.#agents) return
    const all = this.#findTranscripts(this.#agents, 'flush readdir')
    this.#distill(this.#agents, all, { bypassCooldown: true, failure: 'flush error' }, (agentId, result) => {
      if (result.status === 'distilled') this.#log(`flush distilled ${agentId} (key=${result.key})`)
    })
    const { promise: tooLate, resolve } = Promise.withResolvers<void>()
    const timer = setTimeout(resolve, longestMs).unref()
    await Promise.race([Promise.all(this.#atWork), tooLate])
    clearTimeout(timer)
  }

  #findTranscripts({ folder }: Agents, step: string): { agentId: string; changedAt: number }[] {
    try {
      const names = existsSync(folder) ? readdirSync(folder).filter((name) => !name.startsWith('.')) : []
      return names.flatMap((agentId) => {
        const changedAt = readFileTime(join(folder, agentId, 'transcript.jsonl'))
        return changedAt === null ? [] : [{ agentId, changedAt }]
      })
    } catch (error) {
      this.#log(`${step} failed: ${errorMessage(error)}`)
      return []
    }
  }

  async #distill(
    agents: Agents,
    transcripts: { agentId: string }[],
    { bypassCooldown, failure }: { bypassCooldown: boolean; failure: string },
    report: (agentId: string, result: DistillResult) => void,
  ) {
    const work = transcripts.map(async ({ agentId }) => {
      const agentDir = join(agents.folder, agentId)
      const findMemories = () => this.#findMemories(agents, agentDir)
      const conversation = { ...this.#dependencies, agentId, agentDir, findMemories, bypassCooldown }
      try {
        report(agentId, await distillConversation(conversation))
      } catch (error) {
        this.#log(`${failure} for ${agentId}: ${errorMessage(error)}`)
      }
    })
    for (const one of work) this.#atWork.add(one)
    await Promise.all(work)
    for (const one of work) this.#atWork.delete(one)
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
    const file = statSync(path)
    return file.isFile() ? file.mtimeMs : null
  } catch {
    return null
  }
}
