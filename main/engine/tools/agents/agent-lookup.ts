/** Finds the agent that the model means. Organisations made from one template have agents of the same names. */
import { DEFAULT_ORG_ID } from '../../../../window-bridge/organisation.ts'
import type { AgentConfig } from '../../../agents/agent-config.ts'
import type { ToolArguments } from '../../builtin-tool.ts'
import { nameOf } from '../argument-values.ts'

type Dependencies = {
  agentManager: { agents: Iterable<{ config: AgentConfig }> }
  /** The organisation that the user is looking at. Its agents come first. */
  getActiveOrgId: () => string | null
}

export class AgentLookup {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * By `agent_id`, else by `agent_name`, which may be a part of the name or have more around it. With `wholeName` it may not: an
   * agent that is gone already would give its place to somebody else.
   */
  resolveAgentId(args: ToolArguments, { wholeName = false } = {}): string | null {
    const agents = this.#list()
    const id = nameOf(args['agent_id'])
    if (id) return agents.some((agent) => agent.id === id) ? id : null
    const query = toKey(nameOf(args['agent_name']))
    const exact = agents.find(({ name }) => query && toKey(name) === query)
    if (exact) return exact.id
    const core = withoutKind(query)
    if (!core) return null
    const alike = agents.find(({ name }) => withoutKind(toKey(name)) === core)
    if (alike || wholeName) return alike?.id ?? null
    const [found, another] = agents.filter(({ name }) => {
      const key = toKey(name)
      return key && (key.includes(query) || holdsName(query, key))
    })
    return found && !another ? found.id : null
  }

  /**
   * Before one that was found by its name is deleted: it must be the only one of that name where the user is looking. Of two,
   * the wrong one could go, and in place of one that is gone already, its namesake in another organisation.
   */
  requireOnlyOne({ name }: AgentConfig): void {
    const namesakes = this.#list().filter((agent) => toKey(agent.name) === toKey(name))
    if (namesakes.filter((agent) => this.#isNear(agent)).length === 1) return
    const places = namesakes.map(({ id, orgId }) => `${id} (in ${orgId || DEFAULT_ORG_ID})`).join(', ')
    throw new Error(`Nobody was deleted. These are called "${name}": ${places}. Give the agent_id of the one you mean.`)
  }

  /** For the tools of the chart, which take no other name than the agent's own. */
  findByName(name: string): AgentConfig | undefined {
    const wanted = name.toLowerCase()
    return this.#list().find((agent) => agent.name.toLowerCase() === wanted)
  }

  /** Whom an agent reports to, or works after. Its manager's namesake in another organisation is somebody else. */
  findByIdOrName(reference: string): AgentConfig | undefined {
    const named = this.findByName(reference)
    return this.#list().find(({ id }) => id === reference) ?? (named && this.#isNear(named) ? named : undefined)
  }

  #isNear({ orgId }: AgentConfig): boolean {
    const active = this.#dependencies.getActiveOrgId()
    return !active || (orgId || DEFAULT_ORG_ID) === active
  }

  /** Those where the user is looking come first. */
  #list(): AgentConfig[] {
    const agents = Array.from(this.#dependencies.agentManager.agents, ({ config }) => config)
    return [...agents.filter((agent) => this.#isNear(agent)), ...agents.filter((agent) => !this.#isNear(agent))]
  }
}

const toKey = (name: string) => name.trim().toLowerCase().replace(/\s+/g, ' ')

/** In other scripts, what stands right beside a name may be another word. */
const LETTER = String.raw`[\w\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}]`

/** As "the research agent" holds "research". "Planner" does not name Ann. */
const holdsName = (query: string, key: string) =>
  new RegExp(`(?<!${LETTER})${RegExp.escape(key)}(?!${LETTER})`, 'u').test(query)

/** "The planner bot" and "planner" are the same one. */
const withoutKind = (key: string) => key.replace(/(^|\s)(agent|bot|assistant)$/, '')
