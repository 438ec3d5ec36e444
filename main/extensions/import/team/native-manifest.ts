/** Agents that a repository lists for Tarvio: a team in `tarvio-team.json`, or the one of `tarvio-agent.json`. */
import { AGENT_SPEC_FORMAT } from '../../../../window-bridge/agent-specs.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { isDeniedPath, topFolderOf } from './agent-paths.ts'
import { createFoundAgent, describeSkill, type Findings, type FoundAgent } from './found-agent.ts'
import { readString } from './frontmatter.ts'
import type { RepoTree } from './repo-tree.ts'

/**
 * Wins over a single agent's manifest, even when its list turns out to be broken or empty.
 */
const TEAM_MANIFEST = 'tarvio-team.json'
const AGENT_MANIFEST = 'tarvio-agent.json'
/** A browser numbers files of the same name, and takes the dot away before which no Latin letter of the agent's name stands. */
const SAVED_AGENT = /(?:^|[./])tarvio-agent(?: ?\(\d+\))?\.json$/
/**
 * Matches only at the top and only with a number: `tarvio-agent (1).json` does, `crew/tarvio-agent
 * (1).json` and the plain name don't.
 */
const NUMBERED_MANIFEST = /^tarvio-agent ?\(\d+\)\.json$/

export function findNativeAgents(tree: RepoTree): Findings {
  if (tree.has(TEAM_MANIFEST)) return findTeam(tree)
  // Next to a numbered file, the plain one is just one of several saved agents. Finding nothing
  // here leaves them all to `findSavedAgents`, which would not get its turn if this one agent were
  // returned.
  const isOneOfSeveral = tree.listFiles('', (path) => NUMBERED_MANIFEST.test(path)).length > 0
  return tree.has(AGENT_MANIFEST) && !isOneOfSeveral ? findSingleAgent(tree) : { agents: [], warnings: [] }
}

/** Those whose files the app has saved. One that was cut off would make an agent that knows nothing. */
export function findSavedAgents(tree: RepoTree): Findings {
  const warnings: string[] = []
  const agents = tree
    .listFiles('', (path) => (SAVED_AGENT.test(path) || isExportedAgent(tree, path)) && !isDeniedPath(path))
    .flatMap((path) => {
      // Reading failures have added their warning by then and come back as an empty object, which
      // makes no agent.
      const data = readMemberManifest(tree, path, warnings)
      if (Object.keys(data).length === 0) return []
      // Without a name inside, the path gives one: `crew/writer.tarvio-agent.json` becomes
      // `writer`, `crew/tarvio-agent (2).json` becomes `crew`, and `tarvio-agent (2).json` at the
      // top leaves nothing, hence the last fallback.
      const name = readString(data, 'name') ?? (path.replace(SAVED_AGENT, '').split('/').at(-1) || 'imported-agent')
      const description = readString(data, 'description') ?? `Imported from ${path}`
      return { ...createFoundAgent(path, 'native-manifest', { name, description, data }), manifestPath: path }
    })
  return { agents, warnings }
}

/** The text that the user has copied may stand in a file of any name. */
function isExportedAgent(tree: RepoTree, path: string): boolean {
  try {
    // The ending is tested first, so that only JSON files are read. The search is on plain text,
    // so a file that was cut off is found too and gets its warning when it is parsed.
    return path.endsWith('.json') && tree.readContent(path).includes(`"${AGENT_SPEC_FORMAT}"`)
  } catch {
    return false // it is too large
  }
}

function findTeam(tree: RepoTree): Findings {
  let team: unknown
  try {
    // Throws only when the file can't be read; text that is no JSON comes back undefined and is
    // reported as malformed below.
    team = readJson(tree, TEAM_MANIFEST)
  } catch (error) {
    return { agents: [], warnings: [`tarvio-team-read-error: ${errorMessage(error)}`] }
  }
  if (!isRecord(team) || !Array.isArray(team.agents)) {
    return { agents: [], warnings: ['tarvio-team-malformed: agents[] missing or not an array'] }
  }
  const warnings: string[] = []
  // A bad entry costs only itself: the others still become agents. Entries without a usable path
  // are named by their index, counted from 0.
  const agents = team.agents.flatMap((entry: unknown, index) => {
    const path = isRecord(entry) ? readString(entry, 'path') : undefined
    if (!isRecord(entry)) warnings.push(`tarvio-team-entry-invalid:${index}`)
    else if (!path) warnings.push(`tarvio-team-entry-missing-path:${index}`)
    else if (isDeniedPath(path)) warnings.push(`tarvio-team-path-denied:${path}`)
    else return createTeamMember(tree, entry, path, warnings)
    // Reached only after one of the warnings above.
    return []
  })
  return { agents, warnings }
}

function createTeamMember(
  tree: RepoTree,
  entry: Record<string, unknown>,
  path: string,
  warnings: string[],
): FoundAgent {
  const folder = toTreePath(path)
  // A manifest named in the entry is looked up from the top of the repository, not from the
  // member's folder.
  const manifestPath = toTreePath(readString(entry, 'manifest') ?? `${folder}/${AGENT_MANIFEST}`)
  const manifest = readMemberManifest(tree, manifestPath, warnings)
  // The id comes from this path even if the manifest lies elsewhere: `agents/writer` gives
  // `agents/writer/tarvio-agent-json`. What the team's entry says goes before the member's own
  // manifest, but colour and emoji come from the manifest alone.
  const agent = createFoundAgent(`${folder}/${AGENT_MANIFEST}`, 'native-manifest', {
    name: readString(entry, 'name') ?? readString(manifest, 'name') ?? folder.split('/').findLast(Boolean) ?? folder,
    description: readString(entry, 'description') ?? readString(manifest, 'description') ?? `Imported from ${path}`,
    data: manifest,
  })
  // The path has to become the folder before `withSkills` runs, which looks for `skills/` below
  // it. A member `writer` at the top has no folder above it, so its own name stands there.
  return withSkills(tree, { ...agent, path: folder, folder: topFolderOf(folder) || folder, manifestPath })
}

/** People also write "./agents/writer/". */
function toTreePath(path: string): string {
  return path.replace(/^(\.\/)+/, '').replace(/\/$/, '')
}

function readMemberManifest(tree: RepoTree, path: string, warnings: string[]): Record<string, unknown> {
  // A missing file is no fault, since the team's list or the folder can supply the name.
  if (!tree.has(path)) return {}
  try {
    const manifest = readJson(tree, path)
    if (isRecord(manifest)) return manifest
    warnings.push(`tarvio-team-inner-malformed:${path}`)
  } catch (error) {
    warnings.push(`tarvio-team-inner-read-error:${path}:${errorMessage(error)}`)
  }
  return {}
}

function findSingleAgent(tree: RepoTree): Findings {
  try {
    const manifest = readJson(tree, AGENT_MANIFEST)
    if (!isRecord(manifest)) return { agents: [], warnings: ['tarvio-agent-malformed'] }
    const agent = createFoundAgent(AGENT_MANIFEST, 'native-manifest', {
      name: readString(manifest, 'name') ?? 'imported-agent',
      description: readString(manifest, 'description') ?? 'Imported agent',
      data: manifest,
    })
    // The empty path stands for the whole repository and makes `withSkills` look in the top folder
    // `skills`.
    return {
      agents: [withSkills(tree, { ...agent, path: '', folder: '', manifestPath: AGENT_MANIFEST })],
      warnings: [],
    }
  } catch (error) {
    return { agents: [], warnings: [`tarvio-agent-read-error: ${errorMessage(error)}`] }
  }
}

function withSkills(tree: RepoTree, agent: FoundAgent): FoundAgent {
  const root = agent.path ? `${agent.path}/skills/` : 'skills/'
  // Skills may lie at any depth. Without a name in its header, `skills/writing/long/SKILL.md` is
  // called `writing`, after the first folder below the root.
  const skills = tree
    .listFiles(root, (path) => path.endsWith('/SKILL.md') && !isDeniedPath(path))
    .map((path) => describeSkill(tree, path, path.slice(root.length).split('/')[0] || 'skill', true))
  return { ...agent, ...(skills.length > 0 && { skills }) }
}

/** Text that is no JSON counts as a manifest of the wrong form. */
function readJson(tree: RepoTree, path: string): unknown {
  // Stays outside the `try`, so that a file that can't be read throws to the caller and is told
  // apart from one of the wrong form.
  const text = tree.readContent(path)
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
