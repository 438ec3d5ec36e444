/*
 * Builds the records for agents and skills that the detectors find in a repository. An agent's id
 * and folder follow from its path, so two agents may share an id until `withOwnIds` numbers them.
 * A skill is described from its header, with its folder's name as the fallback. Descriptions of
 * both are cut to the same limit.
 */
import type { DiscoveredAgent, DiscoveredSkill } from '../../../../window-bridge/github-imports.ts'
import { shorten } from '../synthesize-spec.ts'
import { toAgentId, topFolderOf } from './agent-paths.ts'
import { readString } from './frontmatter.ts'
import type { RepoTree } from './repo-tree.ts'

export const MAX_DESCRIPTION_LENGTH = 280

/** With what the import needs to find its files again. */
export type FoundAgent = DiscoveredAgent & { manifestPath?: string }

export type Findings = { agents: FoundAgent[]; warnings: string[] }

export function createFoundAgent(
  path: string,
  source: DiscoveredAgent['source'],
  { name, description, data }: { name: string; description: string; data: Record<string, unknown> },
): FoundAgent {
  // A missing or blank value leaves its key out of the result.
  const [color, emoji] = [readString(data, 'color'), readString(data, 'emoji')]
  return {
    id: toAgentId(path),
    name,
    description: shorten(description, MAX_DESCRIPTION_LENGTH),
    folder: topFolderOf(path),
    path,
    source,
    ...(color && { color }),
    ...(emoji && { emoji }),
  }
}

/** One that can't be read still has its name. */
export function describeSkill(tree: RepoTree, path: string, folder: string, isNamedByHeader: boolean): DiscoveredSkill {
  let data: Record<string, unknown> = {}
  try {
    data = tree.readFrontmatter(path).data
  } catch {
    // Too large to be read.
  }
  // For a folder `Write-Up` without a header, the name is `write-up` either way.
  const name = isNamedByHeader ? (readString(data, 'name') ?? folder).toLowerCase() : folder.toLowerCase()
  const description = readString(data, 'description') ?? `Skill: ${isNamedByHeader ? name : folder}`
  return { name, description: shorten(description, MAX_DESCRIPTION_LENGTH), path }
}
