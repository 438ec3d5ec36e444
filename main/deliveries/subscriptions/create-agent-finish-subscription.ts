/*
 * Turns the loose arguments of a model or a page into a subscription to one agent. The arguments
 * are checked first, then the name is resolved by the function that the caller supplies, and only
 * then is the service called, so a refusal leaves nothing behind. Refusals are returned as texts
 * that the sender can act on, not thrown.
 */
import { isText, oneOf } from '../../../window-bridge/shapes.ts'
import type { CreatedSubscription, SubscriptionMode } from '../../../window-bridge/subscriptions.ts'
import { DEFAULT_EXTERNAL_CONTEXT, type ExternalContext } from '../../engine/index.ts'
import type { SubscriptionService } from './subscription-service.ts'

type NamedAgent = { id: string; name: string }
export type AgentNameResolution =
  | { ok: true; agent: NamedAgent }
  | { ok: false; reason: 'ambiguous'; candidates: NamedAgent[] }
  | { ok: false; reason: 'not_found' }

const isMode = oneOf<SubscriptionMode>('once', 'always', 'when_important')

/** Of several agents with this name, the first in the list. */
export function resolveAgentByName(name: string, agents: readonly NamedAgent[]): AgentNameResolution {
  const wanted = name.toLowerCase()
  // An exact spelling wins over one that differs in case, wherever it stands: with `ann` before
  // `Ann`, the name `Ann` finds the second. Either wins over a partial match, so `Bo` is not
  // ambiguous beside `Bob`.
  const exact =
    agents.find((agent) => agent.name === name) ?? agents.find((agent) => agent.name.toLowerCase() === wanted)
  if (exact) return { ok: true, agent: exact }
  // An empty name would match every agent here, so callers have to rule it out first.
  const candidates = agents.filter((agent) => agent.name.toLowerCase().includes(wanted))
  if (candidates.length > 1) return { ok: false, reason: 'ambiguous', candidates }
  return candidates[0] ? { ok: true, agent: candidates[0] } : { ok: false, reason: 'not_found' }
}

type Dependencies = {
  service: Pick<SubscriptionService, 'create'>
  resolveAgent: (name: string) => AgentNameResolution
  /** Where the request came from, and the answers go; null for the desktop. */
  externalContext: ExternalContext | null
}

/** `args` are as a model or a page has written them. */
export function createAgentFinishSubscription(
  args: Record<string, unknown>,
  { service, resolveAgent, externalContext }: Dependencies,
): CreatedSubscription {
  const refuse = (error: string): CreatedSubscription => ({ ok: false, error })
  // Anything that is not text becomes empty and meets the same refusal as a missing argument.
  const textOf = (value: unknown) => (isText(value) ? value.trim() : '')
  const agentName = textOf(args['agentName'])
  const userIntent = textOf(args['userIntent'])
  const mode = args['mode']
  if (!agentName) return refuse('agentName is required.')
  if (!userIntent) return refuse('userIntent is required.')
  if (!isMode(mode)) return refuse('mode must be one of: once, always, when_important.')
  const found = resolveAgent(agentName)
  if (!found.ok && found.reason === 'ambiguous') {
    const names = found.candidates.map(({ name }) => name).join(', ')
    return refuse(`Multiple agents match "${agentName}": ${names}. Be more specific.`)
  }
  if (!found.ok) return refuse(`No agent found matching "${agentName}".`)

  const { connector, accountId, threadKey, sourceMessageId } = externalContext ?? DEFAULT_EXTERNAL_CONTEXT
  // Only these four fields are passed on, whatever else the context holds.
  const place = { connector, accountId, threadKey, sourceMessageId }
  const { id } = service.create({ agentId: found.agent.id, userIntent, mode, ...place })
  // Returns the agent's full name, since the request may have held only a part of it.
  return { ok: true, id, mode, agentName: found.agent.name }
}
