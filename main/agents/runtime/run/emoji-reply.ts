const MAX_LENGTH = 12
const ACKNOWLEDGEMENT = /^(?:okay|ok|sure|yes)\b[\s!.,:;]*/i

/** The emoji, when a reply is nothing else, up to an "ok" before it. Such a reply is shown as a reaction. */
export function readEmojiReply(text: string): string | null {
  const reply = text.trim()
  if (reply.length > MAX_LENGTH) return null
  const emoji = reply.replace(ACKNOWLEDGEMENT, '')
  return /\p{Extended_Pictographic}/u.test(emoji) && !/[\p{L}\p{N}]/u.test(emoji) ? emoji : null
}
