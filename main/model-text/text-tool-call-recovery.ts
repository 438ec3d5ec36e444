/** Finds the tool calls that a model has written into its answer, and what is left of the answer without them. */
import { OpenCode } from './open-code.ts'
import {
  parseTextToolCalls,
  stripToolCallSpans,
  type TextToolCall,
  type TextToolCallParse,
  type ToolCallDialect,
} from './text-tool-calls.ts'
import { blankOut, withoutThoughts } from './without-thoughts.ts'

/** These look like ordinary answers too: a package.json in a code block has a name as well. */
const ORDINARY_DIALECTS: ToolCallDialect[] = ['json_fence', 'react']

type Answer = {
  /** As the model wrote it; empty when it only reasoned. */
  rawContent: string
  /** As the user saw it. */
  replyText: string
  isOffered(toolName: string): boolean
  /** Whether the model only repeats what it was given to read. */
  isQuoted(text: string): boolean
}

export type RecoveredToolCalls = { calls: TextToolCall[]; dialect: ToolCallDialect; replyText: string }

/** null when the answer holds no call. */
export function recoverTextToolCalls(answer: Answer): RecoveredToolCalls | null {
  const { rawContent, replyText } = answer
  const { calls, dialect } = findCalls(wholeLinesOf(rawContent || replyText), answer)
  if (!dialect) return null
  const seenCalls = findCalls(wholeLinesOf(replyText), answer).calls
  return { calls, dialect, replyText: stripToolCallSpans(replyText, seenCalls).trim() }
}

/** Most models stop right behind a call, and some kinds of call end with their line. */
function wholeLinesOf(text: string): string {
  return `${withoutThoughts(text)}\n`
}

function findCalls(text: string, answer: Pick<Answer, 'isOffered' | 'isQuoted'>): TextToolCallParse {
  const { calls, dialect } = parseTextToolCalls(text)
  if (!dialect) return { calls, dialect }
  const isOrdinary = ORDINARY_DIALECTS.includes(dialect)
  const code = new OpenCode()
  let read = 0
  const accepted = calls.filter(({ name, start, end }) => {
    const written = text.slice(start, end).replace(FENCE_LINE, '')
    code.follow(text.slice(read, start))
    read = end
    const mayBeExample = isOrdinary || code.isOpen
    return (!mayBeExample || answer.isOffered(name)) && !answer.isQuoted(written)
  })
  if (accepted.length > 0) return { calls: accepted, dialect }
  return findCalls(blankOut(text, calls), answer) // there may be calls of another dialect behind them
}

/** Models put the JSON that they quote into a code block of their own. */
const FENCE_LINE = /^```.*\n/
