/** Agents like to tell a channel that they still wait for it, again and again. Nobody needs to read that. */

const MAX_CHATTER_LENGTH = 600

const CHANNEL = 'in (?:the )?#?[\\w -]+\\bchannel\\b'
const STILL_WAITING = 'still waiting for (?:a )?response'
const HAS_ASKED = /^(?:okay,? )?i have asked (?:in|on) the channel\b.*\bi will (?:now )?wait for (?:a )?response\.?$/
const WAITS = [
  new RegExp(`^(?:i am |i'm )?${STILL_WAITING}\\.?$`),
  new RegExp(`\\b${STILL_WAITING} ${CHANNEL}`),
  /\bi will (?:now )?(?:continue to )?wait for (?:user input|(?:a )?response)\b/,
  /\bcontinue to wait for (?:user input|(?:a )?response)\b/,
  /\bwaiting for user input\b/,
]

export function isInternalWaitStatus(text: string): boolean {
  const words = text.trim().replace(/[‘’]/g, "'").replace(/\s+/g, ' ').toLowerCase()
  if (words.length > MAX_CHATTER_LENGTH) return false
  // "Red or blue? Waiting for user input." has to be read, or the agent waits for ever.
  return HAS_ASKED.test(words) || (!words.includes('?') && WAITS.some((pattern) => pattern.test(words)))
}
