/** Links memories that speak of the same things: at least two of their keywords are the same. */
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { CrossRefReport, MemoryScope, ScopeInstance } from '../../../window-bridge/memory.ts'
import { inTransaction } from '../../in-transaction.ts'
import { startThread } from '../../start-thread.ts'
import type { MemoryService } from '../memory-service.ts'
import { listScopeDatabases } from '../scopes.ts'
import type { CrossReference, CrossReferenceSearch } from './cross-reference-search.ts'

const WEIGHT = 0.4
/**
 * A limit for one run over all files together, not for each file.
 */
const MAX_PAIRS_AT_ONCE = 50_000

type Options = { service: MemoryService; maxPairs: number }

/** Within one file. */
export async function synthesizeCrossRefEdges({
  service,
  scope,
  scopeId,
  maxPairs,
}: Options & { scope: MemoryScope; scopeId: string }) {
  const created = await linkFiles(service, [{ scope, scopeId }], maxPairs)
  return { created: created.map(({ source, target, shared }) => ({ source: source.key, target: target.key, shared })) }
}

/** Across all files of the organisation. */
export async function synthesizeCrossRefEdgesAllScopes({ service, maxPairs }: Options) {
  return { created: await linkFiles(service, listScopeDatabases(service.baseDir), maxPairs) }
}

/** What the memory page asks for. Who asks while that is being done gets the same report. */
export function createCrossRefSynthesis(): (memories: MemoryService) => Promise<CrossRefReport> {
  // Holds a report only while it is being made. It is removed on success and failure alike, so the
  // next request after that starts a new search.
  const running = new Map<MemoryService, Promise<CrossRefReport>>()
  return (memories) => {
    const report = running.get(memories) ?? linkEverything(memories)
    running.set(memories, report)
    return report.finally(() => running.delete(memories))
  }
}

async function linkEverything(service: MemoryService): Promise<CrossRefReport> {
  const { created } = await synthesizeCrossRefEdgesAllScopes({ service, maxPairs: MAX_PAIRS_AT_ONCE })
  // A link counts for the file of its source, under a key such as 'agent:a1'. Files without new
  // links have no group and are reported with 0 below.
  const ofScope = Map.groupBy(created, ({ source }) => `${source.scope}:${source.scopeId}`)
  const perScope = listScopeDatabases(service.baseDir).map(({ scope, scopeId }) => ({
    scope,
    scopeId,
    created: ofScope.get(`${scope}:${scopeId}`)?.length ?? 0,
  }))
  return { totalCreated: created.length, perScope }
}

/**
 * The thread finds the links and this side writes them, one part at a time: it receives a part,
 * stores it, asks for more, and ends on null. What was stored before a failure or a closing stays
 * stored.
 */
async function linkFiles(service: MemoryService, files: ScopeInstance[], maxPairs: number): Promise<CrossReference[]> {
  const created: CrossReference[] = []
  const search: CrossReferenceSearch = {
    files: files.map(({ scope, scopeId }) => ({ scope, scopeId, path: service.resolvePath(scope, scopeId) })),
    now: service.now(),
    maxPairs,
  }
  const thread = startThread(new URL('./cross-reference-search.ts', import.meta.url), { workerData: search })
  try {
    for (;;) {
      // Closing the service aborts the wait, and an error in the thread rejects it. Both leave
      // through `finally`, which ends the thread.
      const [links] = (await once(thread, 'message', { signal: service.closing })) as [CrossReference[] | null]
      if (!links) return created
      // Each file is a database of its own, so each group gets its own transaction.
      for (const ofFile of Map.groupBy(links, ({ source }) => `${source.scope}:${source.scopeId}`).values()) {
        created.push(...insertLinks(service, ofFile))
        // The app gets a turn between two groups. The service may close in it, so that is checked
        // before the next database is used.
        await nextTurn()
        service.closing.throwIfAborted()
      }
      // The thread stands still until this arrives. No `await` lies between it and the next
      // `once`, so the answer cannot come before somebody listens.
      thread.postMessage('more')
    }
  } finally {
    await thread.terminate()
  }
}

/** Answers those that are new. Memories may have been deleted since they were compared. */
function insertLinks(service: MemoryService, links: CrossReference[]): CrossReference[] {
  // All links of a group have the same source file, and a group has at least one link.
  const { scope, scopeId } = links[0]!.source
  if (!existsSync(service.resolvePath(scope, scopeId))) return []
  const db = service.getDb(scope, scopeId)
  // Selecting from `memories` inserts nothing when the source is gone. A target that is gone, or a
  // null for ?3, gives a null id, and a link that exists already is passed over.
  const insert = db.prepare(
    `INSERT INTO edges (source_id, target_title, target_id, created_at, weight, created_by_phase)
     SELECT key, ?2, (SELECT key FROM memories WHERE key = ?3), ?4, ?5, 'cross-ref' FROM memories WHERE key = ?1
     ON CONFLICT DO NOTHING`,
  )
  return inTransaction(db, () =>
    links.filter(({ source, target, crossScope }) => {
      const { changes } = insert.run(source.key, target.key, crossScope ? null : target.key, service.now(), WEIGHT)
      // A link that was not inserted changes no row and so drops out of the report.
      return changes > 0
    }),
  )
}
