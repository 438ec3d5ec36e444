/** Finds out which agents a repository holds, so that the user can choose among them. */
import type { DiscoveredTeam } from '../../../../window-bridge/github-imports.ts'
import type { LocalPrograms } from '../../../programs/local-programs.ts'
import { withRepository } from '../fetch-repository.ts'
import { describeUnknownAddress, type GitHubRepoRef, parseGitHubUrl } from '../github-address.ts'
import { isDeniedPath } from './agent-paths.ts'
import { findAgents } from './find-agents.ts'
import { RepoTree } from './repo-tree.ts'

type Request = { url: string; ref?: string | undefined; token: string | null }

/** Rejects for an address that is none, and when the repository can't be had. */
export async function discoverAgentsInRepo(
  { url, ref, token }: Request,
  programs: LocalPrograms,
): Promise<DiscoveredTeam> {
  const repository = withRef(parseGitHubUrl(url), ref)
  if (!repository) throw new Error(describeUnknownAddress(url))
  return withRepository(repository, { token, name: 'tarvio-agent-discover', programs }, async (folder) => {
    const tree = await RepoTree.read(folder)
    const { agents, warnings } = findAgents(tree)
    const team = {
      url,
      ref: repository.ref,
      totalFilesScanned: tree.totalFiles,
      agents: agents.map(({ manifestPath: _, ...agent }) => agent),
      warnings,
    }
    const skillCount = tree.listFiles('', (path) => /(^|\/)SKILL\.md$/.test(path) && !isDeniedPath(path)).length
    if (agents.length > 0 || skillCount === 0) return team
    return { ...team, warnings: [...warnings, 'skills-only-repo'], skillCount }
  })
}

/** What the user has chosen goes before what stands in the address. */
export function withRef(repository: GitHubRepoRef | null, ref: string | undefined): GitHubRepoRef | null {
  return repository && ref ? { ...repository, ref } : repository
}
