/**
 * Keeps the conversation of a run within what its model can read: old pictures go first, then old steps become a line, and at
 * last only the newest turns stay. The list is rewritten in place.
 */
import { cutText } from '../../cut-text.ts'
import type { CuaMessage, CuaMessagePart } from './cua-session.ts'

const CHARACTERS_PER_TOKEN = 4
const PICTURE_TOKENS = 85
const MESSAGE_TOKENS = 50
const MAX_UNTOUCHED_MESSAGES = 6
const SUMMARY_SHARE = 0.6
const RESET_SHARE = 0.9
const COMPACTION_FAILURE_LIMIT = 3

const SHOWN_PICTURES = 3
const MAX_PICTURE_NOTE_LENGTH = 100
const MAX_WHOLE_HISTORY = 10
const NEWEST_STEPS = 5
const MAX_WHOLE_CONVERSATION = 12
const MESSAGES_AFTER_SUMMARY = 8
const STEPS_AFTER_RESET = 10
const MESSAGES_AFTER_RESET = 6

/** One for each run. `failures` counts the resets in a row that were not enough. */
export type CompactionState = { failures: number }
type Log = (message: string) => void

/** `history` holds a line for each step, the oldest first. `task` is told again where its first message goes. */
export function compactCuaContext(
  messages: CuaMessage[],
  history: string[],
  contextWindow: number,
  task: string,
  state: CompactionState,
  log: Log,
): void {
  if (messages.length <= MAX_UNTOUCHED_MESSAGES) return
  const pictures = stripOldScreenshots(messages)
  if (pictures > 0) {
    const count = Math.round(pictures / PICTURE_TOKENS)
    log(`[compact] Layer 1: stripped ${count} old screenshots (~${pictures} tokens freed)`)
  }
  if (estimateCuaTokens(messages) >= SUMMARY_SHARE * contextWindow) {
    const steps = compressActionHistory(messages, history, task)
    if (steps > 0) log(`[compact] Layer 2: compressed action history (~${steps} tokens freed)`)
  }
  const tokens = estimateCuaTokens(messages)
  if (tokens < RESET_SHARE * contextWindow) return
  const percent = Math.round((tokens / contextWindow) * 100)
  log(`[compact] Layer 3: ${tokens} tokens (~${percent}% of ${contextWindow}) — dropping to last 3 turns`)
  hardResetCuaContext(messages, history, task, contextWindow, state, log)
}

export function estimateCuaTokens(messages: CuaMessage[]): number {
  return messages.reduce((sum, message) => sum + tokensOfContent(message) + tokensOfCalls(message), 0)
}

function tokensOfContent({ content }: CuaMessage): number {
  const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : (content ?? [])
  return parts.reduce((sum, part) => sum + (part.type === 'text' ? tokensOf(part.text) : PICTURE_TOKENS), 0)
}

function tokensOfCalls(message: CuaMessage): number {
  const calls = message.role === 'assistant' ? (message.tool_calls ?? []) : []
  return calls.reduce((sum, { function: called }) => sum + tokensOf(called.arguments + called.name), 0)
}

const tokensOf = (text: string) => Math.ceil(text.length / CHARACTERS_PER_TOKEN)

/** The newest messages of the user keep theirs. This and the next one answer about how many tokens are free now. */
export function stripOldScreenshots(messages: CuaMessage[]): number {
  const older = messages.filter((message) => message.role === 'user').slice(0, -SHOWN_PICTURES)
  const shown = older.filter(({ content }) => hasPicture(content))
  for (const message of shown) {
    const parts = message.content as CuaMessagePart[]
    message.content = withoutPictures(parts, notePicture(parts))
  }
  return shown.length * PICTURE_TOKENS
}

function notePicture(parts: CuaMessagePart[]): string {
  const tree = parts.find((part) => part.type === 'text' && part.text.includes('Accessibility Tree'))
  if (tree?.type !== 'text') return '[Screenshot: previously shown]'
  const opening = tree.text.split('\n').slice(0, 3).join('; ')
  return `[Screenshot: ${cutText(opening, MAX_PICTURE_NOTE_LENGTH)}...]`
}

/** Tells the older steps in one line. */
export function compressActionHistory(messages: CuaMessage[], history: string[], task: string): number {
  const count = messages.length
  if (history.length <= MAX_WHOLE_HISTORY || count <= MAX_WHOLE_CONVERSATION) return 0
  const summary = summarizeSteps(history.slice(0, -NEWEST_STEPS))
  const content = [summary, 'Recent:', ...history.slice(-NEWEST_STEPS), `Continuing task: ${task}`].join('\n')
  keepNewest(messages, MESSAGES_AFTER_SUMMARY, content)
  return (count - MESSAGES_AFTER_SUMMARY - 2) * MESSAGE_TOKENS
}

function summarizeSteps(lines: string[]): string {
  const failed = lines.filter((line) => line.includes('[FAILED]')).length
  const types = Map.groupBy(lines, (line) => /^(?:\d+\.\s*)?(\w+)/.exec(line)?.[1] ?? 'unknown')
  const counts = Array.from(types, ([type, { length }]) => ({ type, length })).sort(
    (one, other) => other.length - one.length,
  )
  const told = counts.map(({ type, length }) => `${length} ${type}`)
  return `Steps 1-${lines.length}: ${[...told, ...(failed > 0 ? [`${failed} failed`] : [])].join(', ')}.`
}

/** When resets don't help any more, only the task itself is left. */
export function hardResetCuaContext(
  messages: CuaMessage[],
  history: string[],
  task: string,
  contextWindow: number,
  state: CompactionState,
  log: Log,
): void {
  const { failures } = state
  if (failures >= COMPACTION_FAILURE_LIMIT) {
    log(`[compact] Circuit breaker tripped (${failures} consecutive failures) — hard reset with task re-injection`)
    const content = `Previous context was too large. Continue this task: ${task}`
    messages.splice(1, Infinity, { role: 'user', content })
    return
  }
  const before = estimateCuaTokens(messages)
  const steps = history.slice(-STEPS_AFTER_RESET)
  const progress = [`Progress (${history.length} actions completed):`, ...steps, '', `Continuing task: ${task}`]
  keepNewest(messages, MESSAGES_AFTER_RESET, progress.join('\n'))
  for (const message of messages.slice(0, -1)) {
    if (message.role !== 'user' || !hasPicture(message.content)) continue
    message.content = withoutPictures(message.content, '[Screenshot: dropped for context limit]')
  }
  const after = estimateCuaTokens(messages)
  const change = `[compact] Layer 3: ${before}→${after} tokens`
  if (after >= Math.floor(contextWindow * RESET_SHARE)) {
    state.failures++
    log(`${change} — still ≥90%, failure ${state.failures}/${COMPACTION_FAILURE_LIMIT}`)
  } else {
    state.failures = 0
    log(`${change} (~${Math.round((after / contextWindow) * 100)}% of ${contextWindow})`)
  }
}

/** Model services refuse the result of a call that they are not shown, so results whose calls go are left out too. */
function keepNewest(messages: CuaMessage[], count: number, summary: string) {
  const newest = messages.slice(1).slice(-count) // few are left when the steps were just summed up
  const begin = newest.findIndex(({ role }) => role !== 'tool')
  messages.splice(1, Infinity, { role: 'user', content: summary }, ...(begin < 0 ? [] : newest.slice(begin)))
}

function hasPicture(content: CuaMessage['content']): content is CuaMessagePart[] {
  return Array.isArray(content) && content.some(({ type }) => type === 'image_url')
}

function withoutPictures(parts: CuaMessagePart[], note: string): CuaMessagePart[] {
  return parts.map((part) => (part.type === 'text' ? part : { type: 'text', text: note }))
}
