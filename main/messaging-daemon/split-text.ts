/** Cuts a text into pieces that a service takes, at paragraphs where it can. */
import { cutText } from '../cut-text.ts'

const CLOSING_LINE = '\n```'

/** A block of code that is too long by itself goes on in the next piece as a block of its own. */
export function splitText(text: string, maxLength: number): string[] {
  const pieces: string[] = []
  let rest = text.trim()
  while (rest.length > maxLength) {
    const start = cutText(rest, maxLength - CLOSING_LINE.length)
    const block = findOpenBlock(start)
    const end = findCut(start, block)
    const continues = block !== null && end > block.index
    pieces.push(rest.slice(0, end).trimEnd() + (continues ? CLOSING_LINE : ''))
    rest =
      (continues ? `${block.line}\n` : '') +
      rest
        .slice(end)
        .replace(continues ? /^\s*\n/ : /^\s*\n|^ /, '')
        .trimEnd()
  }
  return [...pieces, rest].filter(Boolean)
}

type Block = { index: number; line: string }

function findCut(start: string, block: Block | null): number {
  if (block && block.index > 0) return block.index
  for (const mark of block ? ['\n'] : ['\n\n', '\n', ' ']) {
    const end = start.lastIndexOf(mark)
    if (end > (block?.line.length ?? 0)) return end
  }
  return start.length
}

/** The block of code that the text ends in. */
function findOpenBlock(text: string): Block | null {
  let open: Block | null = null
  let index = 0
  for (const line of text.split('\n')) {
    if (line.startsWith('```')) open = open ? null : { index, line: line.slice(0, 40) }
    index += line.length + 1
  }
  return open
}
