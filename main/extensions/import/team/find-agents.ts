import type { Findings, FoundAgent } from './found-agent.ts'
import { findFlatAgents, findFrontmatterAgents, findPluginAgents } from './markdown-agents.ts'
import { findNativeAgents, findSavedAgents } from './native-manifest.ts'
import type { RepoTree } from './repo-tree.ts'

/** The surest way of writing agents first: the first that is found in a repository counts. */
const DETECTORS = [findNativeAgents, findPluginAgents, findFlatAgents, findFrontmatterAgents, findSavedAgents]

/** With the warnings of all. */
export function findAgents(tree: RepoTree): Findings {
  const findings = DETECTORS.map((detect) => detect(tree))
  const agents = findings.find((found) => found.agents.length > 0)?.agents ?? []
  return { agents: withOwnIds(agents), warnings: [...tree.warnings, ...findings.flatMap(({ warnings }) => warnings)] }
}

/** Ids keep Latin letters only, so that names of other scripts may share one. */
function withOwnIds(agents: FoundAgent[]): FoundAgent[] {
  const taken = new Set<string>()
  const numbers = new Map<string, number>() // a hostile list may name one agent thousands of times
  return agents.map((agent) => {
    let number = numbers.get(agent.id) ?? 1
    let id = agent.id
    for (; taken.has(id); number++) id = `${agent.id}-${number + 1}`
    taken.add(id)
    numbers.set(agent.id, number)
    return { ...agent, id }
  })
}
