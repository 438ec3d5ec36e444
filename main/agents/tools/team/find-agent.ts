/*
 * Resolves what a model wrote, an id or a name, to one agent. It tries the exact id, then names
 * within the caller's group, then names everywhere, and returns an error text where nobody or more
 * than one fits.
 */
import { textOf } from '../../../engine/tools/argument-values.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { AgentManager } from '../../manager/agent-manager.ts'

type Found = { ok: true; agent: AgentConfig } | { ok: false; error: string }

/** Somebody of the caller's group, else of any organisation. A name that several share stands for none of them. */
export function findAgent(
  nameOrId: unknown,
  callerId: string,
  { agents, team }: Pick<AgentManager, 'agents' | 'team'>,
): Found {
  const wanted = textOf(nameOrId)
  const byId = agents.get(wanted)
  if (byId) return { ok: true, agent: byId.config }
  const isMeant = ({ name }: AgentConfig) => name.toLowerCase() === wanted.trim().toLowerCase()
  const colleagues = team.listScopedAgentsFor(callerId).filter(isMeant)
  // The wider search runs only if the group has no match, so a colleague wins over a namesake
  // elsewhere. Two namesakes within the group are still ambiguous.
  const namesakes = colleagues.length > 0 ? colleagues : Array.from(agents, ({ config }) => config).filter(isMeant)
  const [agent, another] = namesakes
  if (!agent) return { ok: false, error: `Agent "${wanted}" not found` }
  if (!another) return { ok: true, agent }
  const ids = namesakes.map(({ id }) => id).join(', ')
  return { ok: false, error: `Several agents are called "${wanted}": ${ids}. Give the id in place of the name.` }
}
