import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { runProgram } from '../../programs/run-program.ts'

const CLONE_TIMEOUT_MS = 600_000

type Workspace = { cwd: string; repoUrl?: string; branch?: string; signal?: AbortSignal }
type Dependencies = { programs: LocalPrograms; log: (message: string) => void }

/** Creates the folder of a run, as a clone of its repository when it has one. Throws what git says when that fails. */
export async function ensureAdapterWorkspace(
  { cwd, repoUrl, branch, signal }: Workspace,
  { programs, log }: Dependencies,
): Promise<void> {
  if (existsSync(join(cwd, '.git'))) return
  await mkdir(cwd, { recursive: true })
  if (!repoUrl) return
  const shownUrl = withoutCredentials(repoUrl)
  log(`Cloning ${shownUrl} into ${cwd}`)
  const args = ['clone', ...(branch ? [`--branch=${branch}`] : []), '--', repoUrl, cwd]
  const clone = await runProgram('git', args, {
    environment: programs.environmentFor('git'),
    timeoutMs: CLONE_TIMEOUT_MS,
    signal,
  })
  if (!clone.ok) throw new Error(clone.error.replaceAll(repoUrl, shownUrl))
}

function withoutCredentials(url: string): string {
  return url.replace(/^([a-z][a-z+.-]*:\/\/)[^/]*@/i, '$1')
}
