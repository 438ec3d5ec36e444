/** Agents that are written as markdown files: in a plugin of Claude Code, in a folder `agents`, or anywhere. */
import { isDeniedPath, isNonAgentDocument } from './agent-paths.ts'
import { createFoundAgent, describeSkill, type Findings, type FoundAgent } from './found-agent.ts'
import { type AgentFrontmatter, hasAgentSignal, readString } from './frontmatter.ts'
import type { RepoTree } from './repo-tree.ts'

const PLUGIN_MARKER = '.claude-plugin/plugin.json'

/**
 * Each folder that holds the marker is the root of a plugin, and every agent of a root gets all
 * skills of that root. What is turned down leaves a warning.
 */
export function findPluginAgents(tree: RepoTree): Findings {
  const warnings: string[] = []
  const roots = tree
    .listFiles('', (path) => path === PLUGIN_MARKER || path.endsWith(`/${PLUGIN_MARKER}`))
    .map((path) => path.slice(0, -PLUGIN_MARKER.length))
  const agents = roots.flatMap((root) => {
    // A root is empty for the repository itself or ends in a slash, as `pkg/` does, so that folder
    // names can be appended directly. The slash goes before the check and the warning.
    if (root && isDeniedPath(root.slice(0, -1))) {
      warnings.push(`plugin-folder-denied:${root.slice(0, -1)}`)
      return []
    }
    // Depth 2 means `skills/<folder>/SKILL.md` and nothing deeper.
    const skills = tree
      .listFiles(`${root}skills/`, (path) => isIn(path, `${root}skills/`, 2) && path.endsWith('/SKILL.md'))
      .map((path) => {
        const folder = path.split('/').at(-2)!
        return describeSkill(tree, path, folder, false)
      })
    const files = tree.listFiles(`${root}agents/`, (path) => isIn(path, `${root}agents/`, 1) && mayBeAgent(path))
    return files.flatMap((path) => {
      const header = readHeader(tree, path)
      // The order matters: a header has to be there before its fence and its fields can be looked
      // at. The result is `false` when nothing is wrong.
      const fault = !header
        ? 'read-error'
        : !header.hasFence
          ? 'missing-frontmatter'
          : !isNamed(header) && 'incomplete-frontmatter'
      if (fault) warnings.push(`plugin-agent-${fault}:${path}`)
      // A null header already has a fault; the second test only narrows the type for the lines
      // below.
      if (fault || !header) return []
      const agent = toAgent(path, 'plugin-bundle', header)
      return [{ ...agent, ...(skills.length > 0 && { skills }) }]
    })
  })
  return { agents, warnings }
}

/**
 * Looks only directly in the top folder `agents`. A file without a name and description is passed
 * over silently; only one that can't be read leaves a warning.
 */
export function findFlatAgents(tree: RepoTree): Findings {
  const warnings: string[] = []
  const agents = tree
    .listFiles('agents/', (path) => isIn(path, 'agents/', 1) && mayBeAgent(path))
    .flatMap((path) => {
      const header = readHeader(tree, path)
      if (!header) warnings.push(`flat-agent-read-error:${path}`)
      return header && isNamed(header) ? [toAgent(path, 'flat-agents', header)] : []
    })
  return { agents, warnings }
}

/**
 * Searches the whole repository, where a name and a description alone prove little. Without a
 * further sign of an agent, such a file gives a warning and no agent.
 */
export function findFrontmatterAgents(tree: RepoTree): Findings {
  const warnings: string[] = []
  const agents = tree
    .listFiles('', (path) => path.split('/').at(-1) !== 'SKILL.md' && mayBeAgent(path))
    .flatMap((path) => {
      const header = readHeader(tree, path)
      if (!header) warnings.push(`frontmatter-md-read-error:${path}`)
      if (!header || !isNamed(header)) return []
      if (hasAgentSignal(header.data)) return [toAgent(path, 'frontmatter-md', header)]
      warnings.push(`ambiguous-frontmatter:${path}`)
      return []
    })
  return { agents, warnings }
}

/**
 * The path must already start with `folder`, which is cut off by length alone. `agents/a/b.md` in
 * `agents/` leaves `a/b.md`, which is depth 2 and so not directly inside.
 */
function isIn(path: string, folder: string, depth: number): boolean {
  return path.slice(folder.length).split('/').length === depth
}

function mayBeAgent(path: string): boolean {
  // The denied names apply to every part of the path, the document names only to the file. So
  // `agents/README.md` is turned down, while the folder `agents` is not.
  return /\.md$/i.test(path) && !isDeniedPath(path) && !isNonAgentDocument(path)
}

/** null for a file that is too large or can't be read. */
function readHeader(tree: RepoTree, path: string): AgentFrontmatter | null {
  try {
    return tree.readFrontmatter(path)
  } catch {
    return null
  }
}

/**
 * Has to hold before `toAgent` is called, which takes both fields as present.
 */
function isNamed({ data }: AgentFrontmatter): boolean {
  return readString(data, 'name') !== undefined && readString(data, 'description') !== undefined
}

function toAgent(path: string, source: FoundAgent['source'], { data }: AgentFrontmatter): FoundAgent {
  return createFoundAgent(path, source, {
    name: readString(data, 'name')!,
    description: readString(data, 'description')!,
    data,
  })
}
