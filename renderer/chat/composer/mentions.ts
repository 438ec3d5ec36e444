/**
 * Agents and channels that a text names. The text holds each as a sign and a name; where it stands and who is meant
 * is kept beside the text, and told to the model in a line of its own.
 */

export type MentionKind = 'agent' | 'channel'

/** The text from `start` to `end` is the sign and the name, or the mention is dropped at the next edit. */
export type MentionRange = {
  uid: string
  kind: MentionKind
  entityId: string
  /** As it stands in the text. */
  name: string
  start: number
  end: number
}

/** A mention that is being typed: the text from the sign to the caret. */
export type MentionTrigger = { prefix: '@' | '#'; query: string; triggerStart: number; triggerEnd: number }

export const MENTION_PREFIX = { agent: '@', channel: '#' } as const
/** What a name may hold. */
const NAME_CHARS = /[\w.-]/

export function findActiveTrigger(
  text: string,
  caret: number,
  mentions: readonly MentionRange[],
): MentionTrigger | null {
  if (mentions.some(({ start, end }) => caret > start && caret <= end)) return null
  let nameStart = caret
  while (NAME_CHARS.test(text.charAt(nameStart - 1))) nameStart--
  const triggerStart = nameStart - 1
  const prefix = text.charAt(triggerStart)
  // Inside a word, as in an e-mail address, a sign means something else.
  if ((prefix !== '@' && prefix !== '#') || NAME_CHARS.test(text.charAt(triggerStart - 1))) return null
  return { prefix, query: text.slice(nameStart, caret), triggerStart, triggerEnd: caret }
}

export function sanitizeName(name: string): string {
  return name.replace(/\s+/g, '-').replace(/[^\w.-]/g, '') || 'unnamed'
}

/** Puts a mention in the place of what was typed of it. */
export function insertMention(
  text: string,
  mentions: readonly MentionRange[],
  { triggerStart, triggerEnd }: MentionTrigger,
  selected: { kind: MentionKind; id: string; name: string },
): { text: string; mentions: MentionRange[]; caret: number } {
  const { kind, id: entityId } = selected
  const name = sanitizeName(selected.name)
  const token = MENTION_PREFIX[kind] + name
  const end = triggerStart + token.length
  const others = mentions.filter((range) => range.end <= triggerStart || range.start >= triggerEnd)
  return {
    text: `${text.slice(0, triggerStart)}${token} ${text.slice(triggerEnd)}`,
    mentions: [
      ...moveMentions(others, triggerEnd, end + 1 - triggerEnd),
      { uid: crypto.randomUUID(), kind, entityId, name, start: triggerStart, end },
    ].sort(byStart),
    caret: end + 1,
  }
}

/** Moves the mentions from a place in the text on. */
export function moveMentions(mentions: readonly MentionRange[], from: number, by: number): MentionRange[] {
  return mentions.map((range) =>
    range.start < from ? range : { ...range, start: range.start + by, end: range.end + by },
  )
}

/** The mentions that an edit leaves whole. */
export function reconcileMentions(
  oldText: string,
  newText: string,
  oldMentions: readonly MentionRange[],
): MentionRange[] {
  if (!oldMentions.length) return []
  const shorter = Math.min(oldText.length, newText.length)
  let same = 0
  while (same < shorter && oldText[same] === newText[same]) same++
  let sameAtEnd = 0
  while (sameAtEnd < shorter - same && oldText.at(-1 - sameAtEnd) === newText.at(-1 - sameAtEnd)) sameAtEnd++

  const changeEnd = oldText.length - sameAtEnd
  const untouched = oldMentions.filter(({ start, end }) => end <= same || start >= changeEnd)
  return moveMentions(untouched, changeEnd, newText.length - oldText.length).filter(
    ({ kind, name, start, end }) => newText.slice(start, end) === MENTION_PREFIX[kind] + name,
  )
}

/** Adds the line that tells who is meant. Whoever shows the text takes it off again. */
export function serializeForSend(text: string, mentions: readonly MentionRange[]): string {
  if (!mentions.length) return text
  const entries = mentions.toSorted(byStart).map(({ kind, entityId, name }) => `${kind}:${entityId}:${name}`)
  return `${text}\n\n[TARVIO_MENTIONS: ${entries.join(', ')}]`
}

const byStart = (one: MentionRange, other: MentionRange) => one.start - other.start
