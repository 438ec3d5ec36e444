/** What is said and done on the way to an answer, and the line under which it is folded away. */
import { parseAttachmentMarkers, splitAttachmentMarkers } from '../../../window-bridge/attachment-markers.ts'
import { cutText } from '../../cut-text.ts'
import type { TurnSegment } from './display-items.ts'
import { parseThinking } from './parse-thinking.ts'

const MAX_TITLE_LENGTH = 80
const MAX_DETAIL_LENGTH = 119
const PATH_FIELDS = ['file_path', 'filePath', 'path', 'target_file', 'target']

/** Markdown. Reasoning counts too: it belongs here like everything else before the answer. */
export function narrationOf(content: string): string {
  const { thinking, openThought, visible } = parseThinking(content)
  return parseAttachmentMarkers([...thinking, openThought, visible].filter(Boolean).join('\n\n')).cleanText
}

/** While the turn goes on, how it began; then the first sentence of what was said last. */
export function deriveThoughtTitle(segments: readonly TurnSegment[], isStreaming: boolean): string {
  const texts = segments.flatMap((segment) => (segment.type === 'text' ? [linesOf(segment.message.content)] : []))
  if (isStreaming) return cut(texts.flat()[0] ?? 'Thinking')
  const said = texts.findLast((lines) => lines.length > 0)?.join(' ') ?? ''
  return cut(/^.*?(?:[.!?](?=\s|$)|[。！？])/.exec(said)?.[0].trim() || said || 'Thought')
}

const REASONING = /<think(?:ing)?>[\s\S]*?(?:<\/think(?:ing)?>|$)/gi

/** Marks of markdown, which a title does not draw. */
const MARKS = /^(?:#+|[-*+>]|\d+[.)]) |<\/?think(?:ing)?>|\*\*|`/gi
const LINK = /!?\[([^[\]]+)\]\([^()\s]*\)/g

/** What was said to the user, or else the reasoning. */
function linesOf(content: string): string[] {
  const { text } = splitAttachmentMarkers(content)
  const said = text.replace(REASONING, '')
  return (said.trim() ? said : text)
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith('```'))
    .map((line) => line.replace(MARKS, '').replace(LINK, '$1').trim())
    .filter(Boolean)
}

function cut(title: string): string {
  return title.length > MAX_TITLE_LENGTH ? `${cutText(title, MAX_TITLE_LENGTH - 1)}…` : title
}

/** The file of a call, unless its description names it already. */
export function extractToolSubDetail(input: Record<string, unknown> | undefined, description: string) {
  const isDetail = (value: unknown) => typeof value === 'string' && value !== '' && value.length <= MAX_DETAIL_LENGTH
  const path = PATH_FIELDS.map((field) => input?.[field]).find(isDetail)
  return typeof path === 'string' && !description.includes(path) ? path : undefined
}
