/** The one agent of a channel that a message of the user means, by its name or because it has just spoken. */
import { type ChannelMember, type ChannelMessage, USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import {
  extractMentionHandles,
  type GetAgentName,
  isRoomHandle,
  joinMentionedNames,
  resolveMentionedAgentIds,
} from '../dispatch/mentions.ts'
import { toPlainWords } from '../plain-words.ts'
import {
  addressesRoom,
  agentNameAliases,
  asksWhichAgent,
  countFirstNames,
  findAddressPlaces,
  isFollowUpQuestion,
  isNameAt,
  mentionsAlias,
} from './plain-name-address.ts'

/** In a smaller room, it is plain enough who is meant, and each can judge it. */
const MIN_AGENTS = 3

/**
 * The reason joins the rule that matched with the agent's name, as in
 * `plain-name-addressed-to-Bruno` or `context-follow-up-to-Bruno`.
 */
export type ContextualAddress = { agentId: string; name: string; reason: string }
type Candidate = { agentId: string; name: string; aliases: string[] }

type Situation = {
  body: string
  members: readonly ChannelMember[]
  getAgentName: GetAgentName
  /** The messages before it; asked for only where they matter. */
  readRecentMessages: () => readonly ChannelMessage[]
}

/**
 * Goes from the surest sign to the weakest: a name where an address would stand, then a handle,
 * which ends the search, then what an agent said last. Null means that no single agent could be
 * made out.
 */
export function resolveContextualAddress(situation: Situation): ContextualAddress | null {
  const candidates = buildAddressCandidates(situation.members, situation.getAgentName)
  // The user and agents without a name are no candidates, so they do not count towards the three.
  if (candidates.length < MIN_AGENTS) return null

  const words = toPlainWords(situation.body)
  const named = findNamed(words, candidates)
  if (named) return { ...named, reason: `plain-name-addressed-to-${named.name}` }
  if (hasMention(situation)) return null // "@anna can you look?" is not for whoever spoke last

  const asksForAgent = asksWhichAgent(words)
  // The room is checked here for both kinds of question: "which one, team?" would otherwise still
  // go to a single agent.
  if (addressesRoom(words) || !(asksForAgent || isFollowUpQuestion(words))) return null

  // The messages come oldest first, so this is the newest one of an agent. What the user wrote
  // since is passed over.
  const lastSaid = situation.readRecentMessages().findLast(({ authorKind }) => authorKind === 'agent')
  if (!lastSaid) return null
  // Undefined when that agent has left the channel or has no name.
  const lastSpeaker = candidates.find(({ agentId }) => agentId === lastSaid.authorId)
  if (asksForAgent) {
    const said = toPlainWords(lastSaid.body)
    // The last speaker is left out, for the question is whom it pointed to. "Which one?" after
    // Bruno's "Carla knows it better than I" gives Carla. With two others named, it is unclear who
    // is meant, and the question goes back to Bruno.
    const referred = candidates.filter(
      (candidate) => candidate !== lastSpeaker && candidate.aliases.some((alias) => mentionsAlias(said, alias)),
    )
    if (referred.length === 1) return addressed(referred[0]!, 'context-referred-agent')
    if (lastSpeaker) return addressed(lastSpeaker, 'context-last-speaker-clarify')
  }
  return lastSpeaker && isFollowUpQuestion(words) ? addressed(lastSpeaker, 'context-follow-up-to') : null
}

function hasMention({ body, members, getAgentName }: Situation): boolean {
  const handles = extractMentionHandles(joinMentionedNames(body, members, getAgentName))
  return handles.some(isRoomHandle) || resolveMentionedAgentIds(handles, members, getAgentName).length > 0
}

function buildAddressCandidates(members: readonly ChannelMember[], getAgentName: GetAgentName): Candidate[] {
  const named = members.flatMap(({ agentId }) => {
    const name = agentId === USER_MEMBER_ID ? null : getAgentName(agentId)
    return name ? [{ agentId, name }] : []
  })
  // Counted over all names before any alias is made: beside "Anna", the first name of "Anna Meier"
  // stands twice and is no alias of hers.
  const firstNameCounts = countFirstNames(named.map(({ name }) => name))
  return named.map((agent) => ({ ...agent, aliases: agentNameAliases(agent.name, firstNameCounts) }))
}

/** The longest name wins: "Anna Meier" is not Anna. */
function findNamed(words: string, candidates: readonly Candidate[]): { agentId: string; name: string } | null {
  const places = findAddressPlaces(words)
  let longest = ''
  let named: { agentId: string; name: string } | null = null
  for (const { agentId, name, aliases } of candidates) {
    // Aliases come longest first, so the first that fits is this agent's longest. In "anna meier,
    // look" both agents fit, with 10 and 4 characters, and the 10 win. Between equal lengths the
    // earlier member stays.
    const alias = aliases.find((known) => places.some((place) => isNameAt(words, place, known))) ?? ''
    if (alias.length > longest.length) [longest, named] = [alias, { agentId, name }]
  }
  return named
}

function addressed({ agentId, name }: Candidate, reason: string): ContextualAddress {
  return { agentId, name, reason: `${reason}-${name}` }
}
