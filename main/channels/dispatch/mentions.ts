/** Members are mentioned by a handle: "@anna", or "@anna-meier", "@anna_meier" and "@annameier" for a longer name. */
import type { ChannelMember } from '../../../window-bridge/channels.ts'

/**
 * What follows a letter or digit belongs to an e-mail address. Not everybody writes a space behind a name, so one in Latin letters
 * ends where others begin: "@Annaさん".
 */
const HANDLE =
  /(?<![\p{L}\p{N}])@([\p{Script=Latin}\d_][\p{Script=Latin}\p{M}\d_.-]{0,63}|[\p{L}\p{N}][\p{L}\p{M}\p{N}_.-]{0,63})/gu
/** Begins the line in which the composer tells whom the user has chosen. Their handle may be too long, or be another's too. */
const CHOSEN = '[tarvio_mentions:'
const CHOSEN_AGENT = /agent:([^:,\]]+):/g

/** The handles that mean everybody. */
const ROOM_HANDLES = ['channel', 'here', 'everyone', 'all', 'team']

export type GetAgentName = (agentId: string) => string | null

/** In lower case and each once, in the order of the text. A full stop or hyphen behind them still belongs to them. */
export function extractMentionHandles(text: string): string[] {
  const lowerText = text.toLowerCase()
  const place = lowerText.lastIndexOf(CHOSEN)
  const handles = new Set<string>()
  // A pasted text may hold hundreds of thousands, and a list of all matches would hold up the app for seconds.
  for (const [, handle] of lowerText.matchAll(HANDLE)) handles.add(handle!)
  if (place !== -1) for (const [, agentId] of lowerText.slice(place).matchAll(CHOSEN_AGENT)) handles.add(agentId!)
  return [...handles]
}

export function isRoomHandle(handle: string): boolean {
  return ROOM_HANDLES.includes(handle) || ROOM_HANDLES.includes(withoutSentenceEnd(handle))
}

/**
 * Agents mention each other as they read their names: "@Anna Meier" becomes a handle here. The longest name comes first, since
 * "Anna Meier Junior" is not Anna Meier.
 */
export function joinMentionedNames(
  text: string,
  members: readonly ChannelMember[],
  getAgentName: GetAgentName,
): string {
  return members
    .map(({ agentId }) => ({ agentId, name: getAgentName(agentId)?.toLowerCase() ?? '' }))
    .filter(({ name }) => name.includes(' '))
    .sort((one, other) => other.name.length - one.name.length)
    .reduce((joined, { agentId, name }) => {
      const mention = new RegExp(`@${RegExp.escape(name)}(?![\\p{Script=Latin}\\p{N}])`, 'gu')
      return joined.replace(mention, () => `@${agentId} `)
    }, text.toLowerCase())
}

/** In the order of the members, each once. */
export function resolveMentionedAgentIds(
  handles: readonly string[],
  members: readonly ChannelMember[],
  getAgentName: GetAgentName,
): string[] {
  if (handles.length === 0) return []
  const keys = new Map(members.map(({ agentId }) => [agentId, handlesOf(agentId, getAgentName(agentId))]))
  const known = new Set([...keys.values()].flat())
  const meant = new Set(handles.map((handle) => (known.has(handle) ? handle : withoutSentenceEnd(handle))))
  return members.map(({ agentId }) => agentId).filter((agentId) => keys.get(agentId)!.some((key) => meant.has(key)))
}

function handlesOf(agentId: string, name: string | null): string[] {
  const lowerName = (name ?? '').toLowerCase()
  return [agentId.toLowerCase(), lowerName, ...['', '_', '-'].map((joint) => lowerName.replace(/\s+/g, joint))]
}

/** "Can you check this, @anna." ends a sentence, not a name. */
function withoutSentenceEnd(handle: string): string {
  return handle.replace(/[.-]+$/, '')
}
