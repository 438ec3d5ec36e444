/** Reports what in the user's own memories deserves a look. Nothing is changed. */
import type { MemoryLintReport } from '../../../window-bridge/memory.ts'
import type { MemoryService } from '../../memory/index.ts'
import type { LintTask, Weaknesses } from './find-weaknesses.ts'

type Dependencies = { environment: NodeJS.ProcessEnv; log: (message: string) => void }

const DAY_MS = 86_400_000
const DEFAULT_STALE_DAYS = 90
const SLOW_MS = 1_000

export type VaultLint = (memories: MemoryService) => Promise<MemoryLintReport>

/** Who asks while a report is being made gets that one: callers do not wait for long, and then ask again. */
export function createVaultLint(dependencies: Dependencies): VaultLint {
  const running = new Map<MemoryService, Promise<MemoryLintReport>>()
  return (memories) => {
    const report = running.get(memories) ?? lintVault(memories, dependencies)
    running.set(memories, report)
    return report.finally(() => running.delete(memories))
  }
}

async function lintVault(memories: MemoryService, { environment, log }: Dependencies): Promise<MemoryLintReport> {
  const startedAt = performance.now()
  memories.getDb('user', 'user') // creates the file where there is none yet
  const task: LintTask = {
    path: memories.resolvePath('user', 'user'),
    now: memories.now(),
    staleThresholdMs: readStaleThreshold(environment),
  }
  const file = new URL('./find-weaknesses.ts', import.meta.url)
  const weaknesses = await memories.askThread<Weaknesses>(file, task)
  const timeMs = Math.round(performance.now() - startedAt)

  const { orphans, unresolved, stale, duplicates } = weaknesses
  const tag = timeMs > SLOW_MS ? '[vault-lint:slow]' : '[vault-lint]'
  log(
    `${tag} scope=user scopeId=user orphans=${orphans.length} unresolved=${unresolved.length} stale=${stale.length} duplicates=${duplicates.length} timeMs=${timeMs}`,
  )
  const note = `Lint scanned user:user in ${timeMs}ms — ${orphans.length} orphans, ${unresolved.length} unresolved, ${stale.length} stale, ${duplicates.length} duplicate pairs.`
  return { ...weaknesses, note, timeMs }
}

/** Infinity when the user wants no memory to become stale. */
function readStaleThreshold({ TARVIO_STALE_THRESHOLD_DAYS: setting }: NodeJS.ProcessEnv): number {
  const days = setting?.trim() ? Number(setting) : DEFAULT_STALE_DAYS
  if (days === 0) return Infinity
  return (Number.isFinite(days) && days > 0 ? days : DEFAULT_STALE_DAYS) * DAY_MS
}
