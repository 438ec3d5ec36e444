/** Downloads a repository for an import. What goes wrong is told so that the user knows what to do. */
import { mkdtempSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { GitHubImportFailure } from '../../../window-bridge/github-imports.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { GitHubRepoRef } from './github-address.ts'
import { downloadRepository } from './repository-archive.ts'

const LIMITS = { transferSeconds: 60, timeoutMs: 90_000 }

export class GitHubFetchError extends Error {
  readonly code: GitHubImportFailure

  constructor(code: GitHubImportFailure, message: string) {
    super(message)
    this.code = code
  }
}

/** Gives `use` the folder with the repository's files, which is gone afterwards. */
export async function withRepository<Answer>(
  { owner, repo, ref }: GitHubRepoRef,
  { token, name, programs }: { token: string | null; name: string; programs: LocalPrograms },
  use: (folder: string) => Answer | Promise<Answer>,
): Promise<Answer> {
  const folder = mkdtempSync(join(tmpdir(), `${name}-`))
  const removeAtQuit = () => rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  process.once('exit', removeAtQuit)
  try {
    const archive = { repo: `${owner}/${repo}`, ...(ref !== 'HEAD' && { ref }), ...(token && { token }) }
    await downloadRepository(archive, folder, programs, LIMITS).catch((error) => {
      throw classifyFailure(errorMessage(error), token !== null)
    })
    return await use(folder)
  } finally {
    await programs.run('rm', ['-rf', '--', folder], LIMITS.timeoutMs) // removing many files would hold up the app
    // Another program may still look at the files; what was made of them is there all the same.
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
    process.off('exit', removeAtQuit)
  }
}

function classifyFailure(failure: string, hasToken: boolean): GitHubFetchError {
  const status = /returned error: (\d{3})/.exec(failure)?.[1]
  if (status === '403' || status === '429' || /rate limit/i.test(failure)) {
    return new GitHubFetchError(
      'rate-limit',
      hasToken
        ? 'GitHub rate limit exceeded even with a token. Wait a moment and retry.'
        : 'GitHub anonymous rate limit exceeded (60/hr). Add a GitHub personal access token where you import agents to bump to 5000/hr.',
    )
  }
  if (status === '404') {
    return new GitHubFetchError(
      'not-found',
      hasToken
        ? 'Repo not found, or your token lacks read access.'
        : 'Repo not found. If this is a private repo, add a GitHub personal access token where you import agents.',
    )
  }
  if (status === '401') {
    return new GitHubFetchError(
      'auth',
      'GitHub rejected the provided token. Check that it has read access to this repo.',
    )
  }
  return new GitHubFetchError('network', `Download failed: ${failure}`)
}
