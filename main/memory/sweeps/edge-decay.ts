/*
 * Weakens the stored links of every scope that has a database, one database after the other, by
 * handing factor and floor to decayEdges. An error is logged and collected with its scope while
 * the loop goes on, so callers must look at errors and can't rely on a rejection.
 */
import { existsSync } from 'node:fs'
import { errorMessage } from '../../../window-bridge/result.ts'
import { decayEdges } from '../co-activation.ts'
import type { MemoryService } from '../memory-service.ts'
import { listScopeDatabases } from '../scopes.ts'

export type DecaySweepResult = {
  scopesProcessed: number
  errors: { scope: string; scopeId: string; message: string }[]
}

type DecaySweep = {
  memoryService: MemoryService
  factor?: number
  floor?: number
  log?: (message: string) => void
}

/** One step of forgetting in all files of an organisation. One that fails does not keep the others. */
export async function runDecaySweep({
  memoryService,
  factor = 0.99,
  floor = 0.02,
  log = () => {},
}: DecaySweep): Promise<DecaySweepResult> {
  const result: DecaySweepResult = { scopesProcessed: 0, errors: [] }
  for (const { scope, scopeId } of listScopeDatabases(memoryService.baseDir)) {
    // The memories may be closed during the await of the round before; the result so far is
    // returned then.
    if (memoryService.closed) break
    if (!existsSync(memoryService.resolvePath(scope, scopeId))) continue // its agent was deleted meanwhile
    try {
      await decayEdges({ service: memoryService, scope, scopeId, factor, floor })
      // Counted after the await, so a scope that fails appears under errors alone.
      result.scopesProcessed++
      log(`[decay-sweep] decayed ${scope}:${scopeId} (factor=${factor}, floor=${floor})`)
    } catch (error) {
      const message = errorMessage(error)
      result.errors.push({ scope, scopeId, message })
      log(`[decay-sweep] error on ${scope}:${scopeId}: ${message}`)
    }
  }
  return result
}
