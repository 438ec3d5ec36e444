/** The spec of an agent that was found in a repository among others. */
import type { AgentSpec } from '../../../../window-bridge/agent-specs.ts'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import type { GitHubRepoRef } from '../github-address.ts'
import { shorten, synthesizeExportedConfig } from '../synthesize-spec.ts'
import { type FoundAgent, MAX_DESCRIPTION_LENGTH } from './found-agent.ts'
import { readString } from './frontmatter.ts'
import type { RepoTree } from './repo-tree.ts'

/** Fails when the agent's own file can't be read. */
export function specOfFoundAgent(agent: FoundAgent, tree: RepoTree, repo: GitHubRepoRef): AgentSpec {
  const manifest = manifestOfFoundAgent(agent, tree)
  const skills = (agent.skills ?? []).flatMap(({ name, description, path }) => {
    try {
      return [{ name, description, content: tree.readContent(path) }]
    } catch {
      return []
    }
  })
  return synthesizeExportedConfig({ repo, skills, sops: [], manifest })
}

/** Fails as the spec does. */
export function manifestOfFoundAgent(agent: FoundAgent, tree: RepoTree): Record<string, unknown> {
  return agent.source === 'native-manifest' ? readManifest(agent, tree) : readMarkdown(agent, tree)
}

/** What it lacks is known from the list of the team. */
function readManifest({ manifestPath = '', name, description }: FoundAgent, tree: RepoTree): Record<string, unknown> {
  let manifest: unknown
  try {
    manifest = JSON.parse(tree.readContent(manifestPath))
  } catch {
    // It has none of its own.
  }
  const own = isRecord(manifest) ? manifest : {}
  return {
    ...own,
    name: readString(own, 'name') ?? name,
    description: readString(own, 'description') ?? description,
  }
}

function readMarkdown(agent: FoundAgent, tree: RepoTree): Record<string, unknown> {
  const { data, body } = tree.readFrontmatter(agent.path)
  const description = shorten(readString(data, 'description') ?? agent.description, MAX_DESCRIPTION_LENGTH)
  return { name: readString(data, 'name') ?? agent.name, description, role: description, systemPrompt: body.trim() }
}
