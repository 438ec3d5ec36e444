/** Makes an agent out of a repository: what its manifest doesn't say follows from the skills and the repository's name. */
import {
  AGENT_SPEC_FORMAT,
  type AgentSpec,
  type AgentSpecLesson,
  type AgentSpecPermissions,
  type NamedText,
} from '../../../window-bridge/agent-specs.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import type { GitHubRepoRef } from './github-address.ts'

/** The name stands in the prompts of all colleagues. */
const MAX_NAME_LENGTH = 100
const MAX_DESCRIPTION_LENGTH = 280
const MAX_ROLE_LENGTH = 120
const DEFAULT_DAILY_TOKENS = 100_000
/**
 * Stands in only when the manifest has no permissions at all; the two are not merged field by
 * field.
 */
const NO_PERMISSIONS: AgentSpecPermissions = {
  canSpawnAgents: false,
  canAccessBrowser: false,
  canAccessFilesystem: false,
  approvalRequired: false,
}

type Findings = {
  repo: GitHubRepoRef
  skills: (NamedText & { description: string })[]
  sops: NamedText[]
  manifest: Record<string, unknown> | null
}

/**
 * Each value comes from the manifest first, then mostly from the first skill, then from the
 * repository. With neither manifest nor skills, `acme/helper` gives the name and role `helper`,
 * the description `Imported from github.com/acme/helper` and an empty goal.
 */
export function synthesizeExportedConfig({ repo: { owner, repo }, skills, sops, manifest }: Findings): AgentSpec {
  const given = manifest ?? {}
  // Gives an empty string for what is missing, blank or no text, so that the `||` chains below
  // move on to the next source.
  const text = (key: string) => (isText(given[key]) ? given[key].trim() : '')
  // A new array, so that the spec doesn't share the manifest's own; what is no array counts as
  // empty.
  const list = <Item>(key: string): Item[] => (Array.isArray(given[key]) ? [...given[key]] : [])
  // Only the first skill speaks for the agent, so the order of `skills` matters.
  const ofSkill = skills[0]?.description ?? ''
  /** The role of an agent that the app has exported is all that its user has written for it. */
  const prompt = given['format'] === AGENT_SPEC_FORMAT ? text('role') : ''
  // A role taken as the prompt stays at full length and also stands in for a missing goal; any
  // other role is cut to `MAX_ROLE_LENGTH`.
  return {
    format: AGENT_SPEC_FORMAT,
    name: shorten(text('name') || repo, MAX_NAME_LENGTH),
    description: shorten(
      text('description') || ofSkill || `Imported from github.com/${owner}/${repo}`,
      MAX_DESCRIPTION_LENGTH,
    ),
    author: text('author') || `github.com/${owner}`,
    version: text('version') || '1.0.0',
    role: prompt || shorten(text('role') || ofSkill || repo, MAX_ROLE_LENGTH),
    department: text('department') || 'general',
    goal: text('goal') || prompt || text('description') || ofSkill,
    systemPrompt: isText(given['systemPrompt']) ? given['systemPrompt'] : '',
    tools: list('tools'),
    requiredConnectors: list('requiredConnectors'),
    ...(isText(given['schedule']) && { schedule: given['schedule'] }),
    permissions: (given['permissions'] as AgentSpecPermissions | undefined) ?? NO_PERMISSIONS,
    tokenBudget: (given['tokenBudget'] as AgentSpec['tokenBudget']) ?? { daily: DEFAULT_DAILY_TOKENS },
    tags: list('tags'),
    playbook: list<AgentSpecLesson>('playbook'),
    skillFiles: skills.map(({ name, content }) => ({ name, content })),
    sopFiles: sops.map(({ name, content }) => ({ name, content })),
  }
}

/**
 * The ellipsis counts towards the length: a name of 101 characters with a limit of 100 is cut at
 * 99.
 */
export function shorten(text: string, length: number): string {
  return text.length > length ? `${cutText(text, length - 1)}…` : text
}
