/** Finds out whom a message speaks to where it uses no handle, as in "Hi Bruno, how far are you?". */
import { wholeWords } from '../plain-words.ts'

/** First words of names that say what somebody does, not who they are. */
const GENERIC_FIRST_WORDS = [
  'agent',
  'analyst',
  'content',
  'growth',
  'head',
  'manager',
  'marketing',
  'media',
  'social',
  'writer',
]
const MIN_ALIAS_LENGTH = 3

const GREETING = /^(?:hi|hello|hey|yo|gm|good morning|good afternoon|good evening) /
/** What stands before the name of whom a question is for. */
const CALL = /(?<![\p{L}\p{N}_])(?:question for|ask|tell|ping) /gu
const BEFORE_NAME = /[\s,.:;!?(-]/
const AFTER_NAME = /[\s,.:;!?)-]/

const ROOM = wholeWords('team, everyone, everybody, anyone, anybody, someone, somebody, folks, all, channel, room')
const WHICH_AGENT = wholeWords(
  'which one, which agent, who is it, who should, who was that, who do you mean, speak up, jump in, come in, ' +
    'say something, chime in, bring (?:him|her|them|that one) in, let (?:him|her|them|that one) speak',
)
const QUESTION_WORD = /^(?:what|why|how|who|which|where|when)(?![\p{L}\p{N}_])/u
const FOLLOW_UP = wholeWords(
  'what do you mean, what did you mean, say more, tell me more, explain, elaborate, clarify, go on, continue, ' +
    'speak up, jump in, come in, answer me',
)
const YOU = wholeWords('you')

// ---- names

/** How often each first word stands among the names: only one that is nobody else's says who is meant. */
export function countFirstNames(names: readonly string[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>()
  for (const token of names.map(firstNameToken)) if (token) counts.set(token, (counts.get(token) ?? 0) + 1)
  return counts
}

/** Under which names an agent may be spoken to, the longest first. */
export function agentNameAliases(name: string, firstNameCounts: ReadonlyMap<string, number>): string[] {
  const fullName = normalizeAgentName(name)
  if (!fullName) return []
  const joined = ['', '_', '-']
    .map((joint) => fullName.replaceAll(' ', joint))
    .filter((alias) => alias.length >= MIN_ALIAS_LENGTH && alias !== fullName)
  const firstName = firstNameToken(name)
  const isTelling = firstName && firstNameCounts.get(firstName) === 1 && !GENERIC_FIRST_WORDS.includes(firstName)
  const aliases = new Set([fullName, ...joined, ...(isTelling ? [firstName] : [])])
  return [...aliases].sort((one, other) => other.length - one.length)
}

function normalizeAgentName(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_ -]+\p{M}*/gu, ' ')
    .replace(/ {2,}/g, ' ')
    .trim()
}

function firstNameToken(name: string): string | null {
  const [first = ''] = normalizeAgentName(name).split(' ')
  return first.length >= MIN_ALIAS_LENGTH ? first : null
}

// ---- texts; all of them take the message as `toPlainWords` gives it

/** Where a name would stand that the message is addressed to. */
export function findAddressPlaces(words: string): number[] {
  const greeting = GREETING.exec(words)?.[0].length
  const calls = Array.from(words.matchAll(CALL), ({ index, 0: call }) => index + call.length)
  return [0, ...(greeting ? [greeting] : []), ...calls]
}

export function isNameAt(words: string, place: number, alias: string): boolean {
  const end = place + alias.length
  return words.startsWith(alias, place) && (end === words.length || AFTER_NAME.test(words[end]!))
}

export function mentionsAlias(words: string, alias: string): boolean {
  for (let place = words.indexOf(alias); place >= 0; place = words.indexOf(alias, place + 1)) {
    if ((place === 0 || BEFORE_NAME.test(words[place - 1]!)) && isNameAt(words, place, alias)) return true
  }
  return false
}

export function addressesRoom(words: string): boolean {
  return ROOM.test(words)
}

export function asksWhichAgent(words: string): boolean {
  return WHICH_AGENT.test(words)
}

/** Whether the message goes on with what was said last. */
export function isFollowUpQuestion(words: string): boolean {
  if (!words || addressesRoom(words)) return false
  return QUESTION_WORD.test(words) || FOLLOW_UP.test(words) || (YOU.test(words) && words.includes('?'))
}
