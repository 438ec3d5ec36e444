/** How a turn of the assistant is laid out: its sentences joined again, and what led to the answer apart from it. */
import { codeOfBlock, markdownBlocks } from '../../kit/markdown/markdown-blocks.ts'
import type { TurnSegment } from './display-items.ts'
import { isOnlySuggestions } from './suggestions.ts'

/** Marks a block of code that is run as a small program instead of being shown. */
export const WIDGET_LANGUAGE = 'tarvio-widget'

/**
 * Joins the pieces of a sentence between which tools were called. The tools then stand before the sentence, which keeps
 * the id of its first piece.
 */
export function joinPieces(segments: readonly TurnSegment[]): TurnSegment[] {
  const joined: TurnSegment[] = []
  let toolsSince: TurnSegment[] = []
  let pending: Extract<TurnSegment, { type: 'text' }> | undefined
  for (const segment of segments) {
    if (segment.type === 'tools') {
      toolsSince.push(segment)
      continue
    }
    const text = segment.message.content.trim()
    if (!text) continue
    const answer = !pending && isOnlySuggestions(text) && joined.findLast((earlier) => earlier.type === 'text')
    if (answer) {
      // By themselves they would pass for the answer, and fold it away.
      const content = `${answer.message.content}\n\n${text}`
      joined[joined.indexOf(answer)] = { type: 'text', message: { ...answer.message, content } }
      continue
    }
    pending = {
      type: 'text',
      message: {
        ...segment.message,
        id: pending?.message.id ?? segment.message.id,
        content: pending ? joinTexts(pending.message.content, text) : text,
      },
    }
    joined.push(...toolsSince)
    toolsSince = []
    if (isComplete(text)) {
      joined.push(pending)
      pending = undefined
    }
  }
  joined.push(...toolsSince)
  if (pending) joined.push(pending)
  return joined
}

/** A heading, a list, a quote, a table or code. */
const BLOCK = /^[ \t]*(?:#{1,6} |[-*+•] |\d+[.)] |>|\||```)/

/** A piece may come again, and longer. A single word may well be the whole answer. */
function joinTexts(before: string, piece: string): string {
  if (before.includes(piece) && /\s/.test(piece)) return before
  if (piece.includes(before)) return piece
  return before + (BLOCK.test(piece) ? '\n\n' : ' ') + piece
}

function isComplete(text: string): boolean {
  const lastLine = text.slice(text.lastIndexOf('\n') + 1)
  return /[.!?:。！？：؟।]$|```$/.test(text.slice(-3)) || BLOCK.test(lastLine) || text.includes('\n\n')
}

export type TurnLayout = {
  /** What was said and done on the way to the answer. */
  thought: TurnSegment[]
  shown: TurnSegment[]
}

/** Nothing is folded away in a turn that shows a widget by itself. */
export function layOutTurn(segments: readonly TurnSegment[]): TurnLayout {
  const answerAt = segments.findLastIndex(({ type }) => type === 'text')
  const hasWidget = segments.some(
    (segment) => segment.type === 'text' && widgetOf(segment.message.content) !== undefined,
  )
  const foldedEnd = hasWidget ? 0 : beginningOfAnswer(segments, answerAt)
  return { thought: segments.slice(0, foldedEnd), shown: segments.slice(foldedEnd) }
}

/** What was said with a note to the memory alone was no step on the way: often "Noted." is all that follows it. */
function beginningOfAnswer(segments: readonly TurnSegment[], answerAt: number): number {
  const [text, notes] = segments.slice(Math.max(answerAt - 2, 0), Math.max(answerAt, 0))
  const isNoted = notes?.type === 'tools' && notes.messages.every(({ toolName }) => toolName === 'memory_write')
  return text?.type === 'text' && isNoted ? beginningOfAnswer(segments, answerAt - 2) : Math.max(answerAt, 0)
}

/** The code of a text that is nothing but a widget, whose end may still be missing. */
export function widgetOf(text: string): string | undefined {
  if (!text.startsWith(`\`\`\`${WIDGET_LANGUAGE}`)) return undefined
  const [block = '', ...others] = markdownBlocks(text)
  return others.length ? undefined : codeOfBlock(block)?.code.replace(/\n$/, '')
}
