/**
 * The memories of the mounted account's organisations, each with what stands beside them. They are opened at their first
 * use, so after a switch of accounts the same calls reach the other account's.
 */
import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DEFAULT_ORG_ID } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isFileName } from '../files/is-file-name.ts'
import type { EmbedText } from './embedding/embedding-function.ts'
import { EngagementTracker } from './engagement-tracker.ts'
import { MemoryService } from './memory-service.ts'
import { backfillMemoryEdges } from './one-time-jobs/backfill-edges.ts'
import { backfillMemoryEmbeddings } from './one-time-jobs/backfill-embeddings.ts'
import { migrateAgentMemoryFiles } from './one-time-jobs/migrate-agent-notes.ts'
import { StagedMemoryService } from './staged-memory-service.ts'

/**
 * `staged` and `engagement` are built on the same `memory`, so the three belong together and are
 * replaced together.
 */
type OrganisationMemory = { memory: MemoryService; staged: StagedMemoryService; engagement: EngagementTracker }

type Dependencies = {
  /**
   * Asked at each opening of an organisation, since the mounted account may have changed after a
   * `close()`.
   */
  accounts: { getAccountTarvioRoot(): string }
  embedFn?: EmbedText
  now: () => number
  log: (message: string) => void
}

/**
 * Whatever is asked for goes through `#open`, which creates an organisation's services once and
 * then hands out the same ones until `close()`. Callers should fetch a service when they need it:
 * one held across `close()` still belongs to the old account.
 */
export class OrganisationMemories {
  readonly #dependencies: Dependencies
  readonly #organisations = new Map<string, OrganisationMemory>()
  /**
   * Null stands for the default organisation.
   */
  #activeOrgIdHint: string | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- of the organisation that the pages show

  get memoryService(): MemoryService {
    return this.getMemoryServiceForOrg(this.#activeOrgIdHint)
  }

  get stagedMemoryService(): StagedMemoryService {
    return this.getStagedMemoryServiceForOrg(this.#activeOrgIdHint)
  }

  get engagementTracker(): EngagementTracker {
    return this.getEngagementTrackerForOrg(this.#activeOrgIdHint)
  }

  setActiveOrgIdHint(orgId: string | null): void {
    // Opened before the hint changes, so an id that is refused throws here and leaves the former
    // hint in force.
    if (orgId) this.#open(orgId)
    this.#activeOrgIdHint = orgId || null
  }

  // ---- of any organisation; without an id, of the default one

  getMemoryServiceForOrg(orgId?: string | null): MemoryService {
    return this.#open(orgId).memory
  }

  getStagedMemoryServiceForOrg(orgId?: string | null): StagedMemoryService {
    return this.#open(orgId).staged
  }

  getEngagementTrackerForOrg(orgId?: string | null): EngagementTracker {
    return this.#open(orgId).engagement
  }

  /** The agent goes over to another organisation, and keeps what it has learned. */
  moveAgentMemories(agentId: string, fromOrgId: string, toOrgId: string): void {
    // Both organisations are opened before the move begins, so an id that cannot be opened stops
    // it with nothing moved.
    this.getMemoryServiceForOrg(fromOrgId).moveScope('agent', agentId, this.getMemoryServiceForOrg(toOrgId))
  }

  /** Before the account's folders change, and when the app ends. */
  close(): void {
    for (const { memory } of this.#organisations.values()) memory.closeAll()
    // Emptying the map is what makes the next access ask for the account's folder again. The hint
    // goes too, because it named an organisation of the account being left.
    this.#organisations.clear()
    this.#activeOrgIdHint = null
  }

  #open(orgId?: string | null): OrganisationMemory {
    // Null, undefined and an empty string all lead to the default organisation.
    const key = orgId || DEFAULT_ORG_ID
    const known = this.#organisations.get(key)
    if (known) return known
    // The key becomes a folder name, so `../../bob` has to be refused before a path is built from
    // it.
    if (!isFileName(key)) throw new Error(`"${key}" cannot name an organisation`)

    const { accounts, embedFn, now, log } = this.#dependencies
    const tarvioRoot = accounts.getAccountTarvioRoot()
    // Has to come before anything creates the new folder, because the relocation does nothing once
    // its target exists.
    if (key === DEFAULT_ORG_ID) this.#relocateLegacyMemoryToDefaultOrg(tarvioRoot)
    const memory = new MemoryService({ baseDir: memoryDirForOrg(tarvioRoot, key), embedFn, now, log })
    const organisation = {
      memory,
      staged: new StagedMemoryService(memory),
      engagement: new EngagementTracker(memory),
    }
    // Reached when all three constructors have succeeded; if one throws, nothing is kept and the
    // next call starts afresh.
    this.#organisations.set(key, organisation)
    this.#startOneTimeJobs(memory, tarvioRoot, key)
    return organisation
  }

  /**
   * The migration runs to its end before `#open` returns, so the first reader already sees the old
   * notes. The backfills are started and not awaited. A failure in any of the three is logged and
   * the organisation stays usable.
   */
  #startOneTimeJobs(memory: MemoryService, tarvioRoot: string, orgId: string) {
    const { log } = this.#dependencies
    try {
      migrateAgentMemoryFiles(memory, tarvioRoot, orgId)
    } catch (error) {
      log(`[MIGRATION] failed for org=${orgId}: ${errorMessage(error)}`)
    }
    backfillMemoryEmbeddings(memory, tarvioRoot).catch((error) =>
      log(`[BACKFILL] failed for org=${orgId}: ${errorMessage(error)}`),
    )
    backfillMemoryEdges(memory).catch((error) =>
      log(`[EDGES-BACKFILL] failed for org=${orgId}: ${errorMessage(error)}`),
    )
  }

  /** There were no organisations once. */
  #relocateLegacyMemoryToDefaultOrg(tarvioRoot: string) {
    const legacy = join(tarvioRoot, 'memory')
    const target = memoryDirForOrg(tarvioRoot, DEFAULT_ORG_ID)
    // An existing target is left alone: the two folders are never merged.
    if (!existsSync(legacy) || existsSync(target)) return
    const { log } = this.#dependencies
    try {
      // The rename needs the parent `orgs/default-org`, but `memory` itself must not be created,
      // as the old folder takes its place.
      mkdirSync(dirname(target), { recursive: true })
      renameSync(legacy, target)
      log('[memory] relocated legacy ~/.tarvio/memory → ~/.tarvio/orgs/default-org/memory')
    } catch (error) {
      // The opening goes on after a failure, with the old folder left where it was.
      log(`[memory] legacy relocation failed: ${errorMessage(error)}`)
    }
  }
}

function memoryDirForOrg(tarvioRoot: string, orgId: string): string {
  return join(tarvioRoot, 'orgs', orgId, 'memory')
}
