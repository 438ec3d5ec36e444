/** How many agents may answer a message, and how many may react to it, by what kind of message it is. */
import type { AuthorKind } from '../../../window-bridge/channels.ts'
import { extractMentionHandles, isRoomHandle } from '../dispatch/mentions.ts'
import { wholeWords } from '../plain-words.ts'

/**
 * Each kind needs its own row in POLICIES: classifyChannelMessageKind takes the lookup for
 * successful, so a kind without a row would come back as undefined.
 */
export type ChannelMessageKind =
  'direct_mention' | 'user_room_prompt' | 'user_social' | 'user_other' | 'agent_coordination' | 'agent_status'

export type ChannelReplyPolicy = {
  kind: ChannelMessageKind
  maxResponses: number
  maxReactions: number
  fallbackEmoji: string
  /**
   * Left out for direct_mention, whose caps are both zero. Where it is missing, pickEmoji has
   * fallbackEmoji alone to choose from.
   */
  reactionPalette?: readonly string[]
}

type Words = { authorKind: AuthorKind; body: string }

const POLICIES: readonly ChannelReplyPolicy[] = [
  // Those who are mentioned are woken at once, by their own runtimes.
  { kind: 'direct_mention', maxResponses: 0, maxReactions: 0, fallbackEmoji: '👀' },
  policy('user_room_prompt', 2, 4, '👀', '👀 🤔 👍 ✅'),
  policy('user_social', 1, 4, '👍', '👀 👍 ❤️ 🎉'),
  policy('user_other', 1, 3, '👀', '👀 👍 🤔'),
  policy('agent_coordination', 1, 3, '👀', '👀 🤔 👍'),
  policy('agent_status', 0, 2, '✅', '✅ 👍'),
]

/**
 * The entries are pieces of a regular expression, split at comma plus space, so none may contain
 * that pair itself.
 */
const ROOM_PROMPT = wholeWords(
  'team, everyone, anyone, somebody, someone, folks, all, help, ' +
    '(?:can|could|would|will) (?:someone|anyone|one of you|the team), ' +
    'thoughts, opinions, ideas, input, feedback, review, weigh in',
)
/**
 * Counts only at the start of the text, and the lookahead keeps "history" from passing as "hi".
 */
const GREETING = /^(?:hi|hello|hey|yo|gm|good morning|good afternoon|good evening)(?![\p{L}\p{N}_])/u
const SOCIAL = wholeWords('thanks, thank you, appreciate it, nice, great work, good job, congrats')
const COORDINATION = wholeWords(
  'blocked, stuck, need, needs, handoff, take over, can someone, anyone, review, verify, check, coordinate, ' +
    'waiting on, looking for, who can, please respond',
)

export function classifyChannelMessageKind(message: Words): ChannelReplyPolicy {
  const kind = kindOf(message)
  return POLICIES.find((known) => known.kind === kind)!
}

/** Whether the user should at least see that somebody has noticed the message. */
export function needsFallbackAck(message: Words): boolean {
  // A direct mention is listed although its policy allows no reaction: claimAcknowledgement does
  // not look at the caps.
  return ['direct_mention', 'user_room_prompt', 'user_social'].includes(kindOf(message))
}

function kindOf({ authorKind, body }: Words): ChannelMessageKind {
  const handles = extractMentionHandles(body)
  // One handle that is not a room handle decides, whoever wrote the message and whatever else it
  // says.
  if (handles.some((handle) => !isRoomHandle(handle))) return 'direct_mention'
  const asksRoom = handles.length > 0 || body.includes('?')
  // The word lists are in lower case with single spaces, so "Thank" and "you" on two lines still
  // match; GREETING needs the trimmed start.
  const words = body.toLowerCase().replace(/\s+/g, ' ').trim()
  if (authorKind === 'agent') return asksRoom || COORDINATION.test(words) ? 'agent_coordination' : 'agent_status'
  // Room words are tried before greetings: "hello everyone" becomes user_room_prompt with two
  // responses, "hello there" user_social with one.
  if (asksRoom || ROOM_PROMPT.test(words)) return 'user_room_prompt'
  return GREETING.test(words) || SOCIAL.test(words) ? 'user_social' : 'user_other'
}

function policy(
  kind: ChannelMessageKind,
  maxResponses: number,
  maxReactions: number,
  fallbackEmoji: string,
  palette: string,
): ChannelReplyPolicy {
  return { kind, maxResponses, maxReactions, fallbackEmoji, reactionPalette: palette.split(' ') }
}
