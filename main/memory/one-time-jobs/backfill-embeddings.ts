/** Memories that were written while there was no model get their embeddings later. */
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { MemoryScope } from '../../../window-bridge/memory.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { EmbeddingModelMissing } from '../embedding/embedding-function.ts'
import type { MemoryService } from '../memory-service.ts'
import { listScopeDatabases } from '../scopes.ts'
import { isDone, markDone } from './marker-file.ts'

/** The model needs a whole processor core, and the user is at work. */
const PAUSE_MS = 100

export async function backfillMemoryEmbeddings(service: MemoryService, tarvioRoot: string): Promise<void> {
  const marker = join(tarvioRoot, 'memory', '.embeddings-backfilled')
  if (isDone(marker)) return catchUpOnEmbeddings(service)
  if (await embedMissing(service)) markDone(marker)
}

/** For memories that were written since, while there was no model or right before the app ended. */
export async function catchUpOnEmbeddings(service: MemoryService): Promise<void> {
  if (service.missingEmbeddings.any) await embedMissing(service)
}

/** False when that has to be tried again, at a later start. */
async function embedMissing(service: MemoryService): Promise<boolean> {
  const files = listScopeDatabases(service.baseDir)
  if (files.length === 0) return true
  service.log(`[BACKFILL] Starting embedding backfill for ${files.length} databases...`)
  let tried = 0
  let stored = 0
  for (const { scope, scopeId } of files) {
    for (const key of listMissing(service, scope, scopeId)) {
      tried++
      try {
        if (await service.generateEmbedding(scope, scopeId, key)) stored++
      } catch (error) {
        if (error instanceof EmbeddingModelMissing) return false
        service.log(`[BACKFILL] ${key} skipped: ${errorMessage(error)}`)
      }
      await delay(PAUSE_MS, undefined, { ref: false })
      if (service.closed) return false
    }
  }
  if (tried > 0 && stored === 0) {
    service.log('[BACKFILL] No embedding could be stored.')
    return false
  }
  service.missingEmbeddings.caughtUp()
  service.log(`[BACKFILL] Complete. ${tried} entries processed.`)
  return true
}

/** One damaged file must not keep the others back. */
function listMissing(service: MemoryService, scope: MemoryScope, scopeId: string): string[] {
  try {
    return service.listWithoutEmbedding(scope, scopeId)
  } catch (error) {
    service.log(`[BACKFILL] ${scope}:${scopeId} skipped: ${errorMessage(error)}`)
    return []
  }
}
