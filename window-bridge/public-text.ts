/**
 * Keeps the assistant's inner workings out of what users read: sentences that name its internal tools, its routing or the
 * program that answered are left out. All else stays as it was written, code above all. What the users themselves talk
 * about is no secret: who asks about daemons gets an answer about daemons.
 */
import {
  asksForOwnWorkings,
  isInternalDisclosureRequest,
  isUserFacingToolCapabilityRequest,
} from './public-text-questions.ts'

export const PUBLIC_INTERNAL_ANSWER = "I can't share internal routing details."

/** `asked` finds the term in a user's words, where they may be others. */
const INTERNAL_TERMS: readonly { said: string; asked?: string }[] = [
  { said: 'you are running inside' },
  { said: 'system_instructions' },
  { said: 'developer message' },
  { said: 'hidden instructions' },
  { said: 'tool routing' },
  { said: 'absolutely forbidden' },
  { said: 'external reply privacy' },
  { said: 'modelused' },
  { said: 'claude code' },
  { said: 'codex cli' },
  { said: 'gemini cli' },
  { said: '(?:anthropic )?computer[- ]?use' },
  { said: 'control[_ -]?computer' },
  { said: 'tarvio_(?:cua|connectors|vault|capabilities)' },
  { said: String.raw`(?:cua_|browser_|eb_|mcp__)\w+` },
  { said: String.raw`mcp\s+(?:tools?|servers?)`, asked: 'mcp' },
  { said: 'provider manager' },
  { said: 'model provider' },
  { said: 'router table' },
  { said: 'internal architecture' },
  { said: 'backend implementation' },
  { said: 'osascript', asked: 'osascript|applescript' },
  { said: 'shell shortcut' },
  { said: String.raw`screenshots?\s*(?:\+\s*)?(?:and\s*)?click` },
  { said: 'click/type' },
  { said: 'sub-?agent' },
  { said: 'stream-json' },
  { said: 'electron bridge' },
  { said: 'daemon' },
  { said: 'normalizedevent' },
  { said: 'tarvio_bridge_preamble' },
]
const MCP_TERM = INTERNAL_TERMS.findIndex(({ asked }) => asked === 'mcp')

/** What a conversation's users talk about themselves, as places in the table of terms. */
export type UserSubjects = ReadonlySet<number>

export function subjectsOf(userTexts: readonly string[]): UserSubjects {
  const subjects = new Set<number>()
  for (const [index, { said, asked = said }] of INTERNAL_TERMS.entries()) {
    const term = new RegExp(String.raw`\b(?:${asked})s?\b`, 'i')
    if (userTexts.some((text) => term.test(text))) subjects.add(index)
  }
  return subjects
}

/** What holds for the answers to one message of the user. */
export type PublicTextRules = {
  /** The message asks for internal details, so nothing that follows is shown. */
  refuses: boolean
  disclosure: RegExp
}

export function publicTextRules(userText: string, subjects: UserSubjects = subjectsOf([userText])): PublicTextRules {
  const asksForCapabilities = isUserFacingToolCapabilityRequest(userText)
  const secrets = INTERNAL_TERMS.filter(
    (_, index) => !subjects.has(index) && !(asksForCapabilities && index === MCP_TERM),
  )
  return {
    refuses: isInternalDisclosureRequest(userText),
    disclosure: new RegExp(String.raw`\b(?:${secrets.map(({ said }) => said).join('|')})\b`, 'i'),
  }
}

/** The user's own project has models, routes, daemons and system prompts, too: there, only Tarvio's are kept back. */
const OWN_TERMS =
  /\b(?:you are running inside|system_instructions|tarvio_(?:cua|connectors|vault|capabilities|bridge_preamble))\b/i

export function projectTextRules(userText: string): PublicTextRules {
  return { refuses: asksForOwnWorkings(userText), disclosure: OWN_TERMS }
}

/** The public form of a whole text, without white space around it. */
export function sanitizePublicAssistantText(text: string, rules: PublicTextRules): string {
  const answer = new PublicAnswer(rules)
  answer.append(text)
  return answer.finished.trim()
}

/** The public form of a text that is still being written. A line that has ended is looked at once. */
export class PublicAnswer {
  readonly #rules: PublicTextRules
  /** The public form of all lines that have ended. */
  #lines = ''
  /** The line being written, as it came. */
  #openLine = ''
  /** The mark that opened the code block in which the text stands. */
  #fence: string | undefined
  #hasText = false
  #leftOut = false

  constructor(rules: PublicTextRules) {
    this.#rules = rules
  }

  append(text: string): void {
    this.#hasText ||= text.trim() !== ''
    const lines = (this.#openLine + text).split('\n')
    this.#openLine = lines.pop() ?? ''
    for (const line of lines) this.#endLine(line)
  }

  /** Empty while there is nothing that may be shown. */
  get soFar(): string {
    if (this.#rules.refuses) return this.#hasText ? PUBLIC_INTERNAL_ANSWER : ''
    return this.#lines + (this.#publicLine(this.#openLine) ?? '')
  }

  /** A text of which nothing may be shown ends as a sentence that says so. */
  get finished(): string {
    const text = this.soFar
    return this.#hasText && !text.trim() ? PUBLIC_INTERNAL_ANSWER : text
  }

  #endLine(line: string): void {
    const shown = this.#publicLine(line)
    const leavesGap = this.#leftOut && !line.trim() && /(?:^|\n\n)$/.test(this.#lines)
    if (shown !== undefined && !leavesGap) this.#lines += `${shown}\n`
    this.#leftOut = shown === undefined || leavesGap
    this.#followFence(line)
  }

  #followFence(line: string): void {
    const [, mark, rest = ''] = /^[\s>]*(`{3,}|~{3,}(?!~))([^`]*)$/.exec(line) ?? []
    if (!mark) return
    if (!this.#fence) this.#fence = mark
    else if (mark.startsWith(this.#fence) && !rest.trim()) this.#fence = undefined
  }

  /** Undefined when nothing of the line may be shown. */
  #publicLine(line: string): string | undefined {
    if (this.#fence) return line
    return withoutDisclosures(line, this.#rules.disclosure)
  }
}

const LINE_MARK = /^\s*(?:>\s*)*(?:(?:[-*+]|\d+[.)])\s+(?:\[[ xX]\]\s+)?|#{1,6}\s+)?/
const CODE_SPAN = /(`+)[^`]*(?:\1|$)/g
const CODE = '\u0000'
const TABLE_CELL = /(?:\\.|[^|\\])+/g
/** Looked for only where the dots begin: a model may write endless ones. */
const SENTENCE_END = /(?<![.!?])[.!?]+["'”’)\]*_]*(?=\s|$)\s*/g

/** A sentence with code in it stays, because code is never cut. A row of a table only loses words, or the table would end. */
function withoutDisclosures(line: string, disclosure: RegExp): string | undefined {
  if (!disclosure.test(line)) return line
  const mark = LINE_MARK.exec(line)?.[0] ?? ''
  const rest = line.slice(mark.length)
  if (rest.startsWith('|')) {
    const isSecret = (cell: string) => disclosure.test(cell) && !cell.includes('`')
    return mark + rest.replace(TABLE_CELL, (cell) => (isSecret(cell) ? ' ' : cell))
  }
  const prose = rest.replace(CODE_SPAN, (code) => CODE.repeat(code.length))
  let kept = ''
  let at = mark.length
  for (const sentence of sentencesOf(prose)) {
    if (sentence.includes(CODE) || !disclosure.test(sentence)) kept += line.slice(at, at + sentence.length)
    at += sentence.length
  }
  if (kept.length === prose.length) return line
  return kept ? mark + kept.trimEnd() : undefined
}

function sentencesOf(text: string): string[] {
  const ends = Array.from(text.matchAll(SENTENCE_END), ({ index, 0: end }) => index + end.length)
  return [0, ...ends].map((start, index) => text.slice(start, ends[index])).filter(Boolean)
}
