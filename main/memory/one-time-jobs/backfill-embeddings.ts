/** Memories that were written while there was no model get their embeddings later. */
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import { EmbeddingModelMissing } from '../embedding/embedding-function.ts'
import type { MemoryService } from '../memory-service.ts'
import { listScopeDatabases } from '../scopes.ts'
import { isDone, markDone } from './marker-file.ts'

/** The model needs a whole processor core, and the user is at work. */
const PAUSE_MS = 100

export function embeddingsMarker(tarvioRoot: string): string {
  return join(tarvioRoot, 'memory', '.embeddings-backfilled')
}

export async function backfillMemoryEmbeddings(service: MemoryService, tarvioRoot: string): Promise<void> {
  const marker = embeddingsMarker(tarvioRoot)
  if (isDone(marker)) return
  const files = listScopeDatabases(service.baseDir)
  if (files.length === 0) return markDone(marker)

  service.log(`[BACKFILL] Starting embedding backfill for ${files.length} databases...`)
  let tried = 0
  let stored = 0
  for (const { scope, scopeId } of files) {
    for (const key of service.listWithoutEmbedding(scope, scopeId)) {
      tried++
      try {
        if (await service.generateEmbedding(scope, scopeId, key)) stored++
      } catch (error) {
        if (error instanceof EmbeddingModelMissing) return // the next start tries again
        service.log(`[BACKFILL] ${key} skipped: ${errorMessage(error)}`)
      }
      await delay(PAUSE_MS, undefined, { ref: false })
      if (service.closed) return
    }
  }
  if (tried > 0 && stored === 0) return service.log('[BACKFILL] No embedding could be stored.')
  markDone(marker)
  service.log(`[BACKFILL] Complete. ${tried} entries processed.`)
}
