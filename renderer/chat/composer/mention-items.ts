/** What the mention picker lists, and in which order. */
import { MENTION_PREFIX, type MentionKind, type MentionTrigger, sanitizeName } from './mentions.ts'
import type { MentionableAgent, Organisation, Team } from './team.ts'

export type MentionItem = {
  kind: MentionKind
  id: string
  name: string
  subtitle: string | null
  orgId: string | null
  /** The name of the group in which it is listed. */
  orgName: string
}

export const IN_CHANNEL_GROUP = 'In this channel'

export type KnownPeople = { agents: readonly MentionableAgent[]; orgs: readonly Organisation[] }

/** The members of the selected channel come first, then the organisation that the user looks at. */
export function listMentionItems(
  { prefix, query }: MentionTrigger,
  { agents, orgs }: KnownPeople,
  { chat, channels, getActiveOrgId }: Team,
): MentionItem[] {
  const groupOf = (orgId: string | null) => ({
    orgId,
    orgName: orgId === null ? 'Unassigned' : (orgs.find(({ id }) => id === orgId)?.name ?? 'Unknown org'),
  })
  const { channels: known, membersByChannel } = channels.getState()
  const byOrganisation: MentionItem[] =
    prefix === MENTION_PREFIX.agent
      ? agents.map(({ id, name, role, departmentName, orgId }) => {
          return { kind: 'agent', id, name, subtitle: role || departmentName || null, ...groupOf(orgId ?? null) }
        })
      : known.map(({ id, name, topic, orgId }) => {
          return { kind: 'channel', id, name, subtitle: topic, ...groupOf(orgId) }
        })

  const memberIds = membersByChannel[chat.getState().selectedChannelId ?? '']?.map(({ agentId }) => agentId) ?? []
  const isMember = ({ kind, id }: MentionItem) => kind === 'agent' && memberIds.includes(id)
  const activeOrgId = getActiveOrgId()
  const rank = (item: MentionItem) => (item.orgName === IN_CHANNEL_GROUP ? 0 : item.orgId === activeOrgId ? 1 : 2)
  return filterMentionItems(byOrganisation, query)
    .map((item) => (isMember(item) ? { ...item, orgName: IN_CHANNEL_GROUP } : item))
    .sort((one, other) => rank(one) - rank(other) || compare(one.orgName.toLowerCase(), other.orgName.toLowerCase()))
}

/** Names that begin with the query come first. It may be typed as texts write a chosen name, too: "@sales-lead". */
export function filterMentionItems(items: readonly MentionItem[], query: string): MentionItem[] {
  const wanted = query.toLowerCase()
  const { begins = [], holds = [] } = Object.groupBy(items, ({ name }) => {
    const places = [name, sanitizeName(name)].map((written) => written.toLowerCase().indexOf(wanted))
    if (places.includes(0)) return 'begins'
    return places.every((place) => place === -1) ? 'differs' : 'holds'
  })
  return [...begins, ...holds]
}

const compare = (one: string, other: string) => (one < other ? -1 : Number(one > other))
