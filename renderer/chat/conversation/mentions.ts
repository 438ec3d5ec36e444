/** Agents and channels that a text names: "@ada", "#general". */

/** A mention stands at the start of a text or after a blank or an opening bracket. */
const MENTION = /(?<=^|[\s([])[@#][A-Za-z][\w.-]*/g
/** Tells the engine who is meant; the composer writes it below a prompt. */
const TRAILER = '[TARVIO_MENTIONS:'

export type MentionPart = { text: string; isMention: boolean }

export function splitMentions(text: string): MentionPart[] {
  const parts: MentionPart[] = []
  let end = 0
  for (const { 0: mention, index } of text.matchAll(MENTION)) {
    if (index > end) parts.push({ text: text.slice(end, index), isMention: false })
    parts.push({ text: mention, isMention: true })
    end = index + mention.length
  }
  if (end < text.length) parts.push({ text: text.slice(end), isMention: false })
  return parts
}

/** A regular expression would take seconds over odd texts. */
export function stripMentionsTrailer(text: string): string {
  const prompt = text.trimEnd()
  const afterLastBracket = prompt.lastIndexOf(']', prompt.length - 2) + 1
  const start = prompt.endsWith(']') ? prompt.indexOf(TRAILER, afterLastBracket) : -1
  return start === -1 ? prompt : prompt.slice(0, start).trimEnd()
}
