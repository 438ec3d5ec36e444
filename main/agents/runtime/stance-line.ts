const POSITIONS = ['support', 'block', 'stand_aside', 'open'] as const
export type Position = (typeof POSITIONS)[number]
export type Stance = { body: string; position: Position | null; blockingIssue: string | null }

const STANCE = /^[\s"'`*_>-]*(?:stance|position)\s*:\s*(support|block|open|stand(?:[_\s-]?aside)?)\b/i
const DECORATION = /["'`*_\s]/

/**
 * Takes the line off a channel post with which an agent says where it stands in a deliberation, such as
 * "Stance: block - no budget". Only the last line can be one, and only it is searched.
 */
export function parseStanceLine(text: string): Stance {
  const post = text.trimEnd()
  const start = post.lastIndexOf('\n') + 1
  const line = post.slice(start)
  const [opening, word] = STANCE.exec(line) ?? []
  const issue = opening === undefined ? null : readIssue(line.slice(opening.length))
  if (!word || issue === null) return { body: text, position: null, blockingIssue: null }
  const position = POSITIONS.find((known) => known.startsWith(word.slice(0, 5).toLowerCase()))!
  return { body: text.slice(0, start).trim(), position, blockingIssue: (position === 'block' && issue) || null }
}

/** What follows the stance, empty when nothing does. Null when it doesn't belong to it: then the line is a sentence. */
function readIssue(rest: string): string | null {
  let end = rest.length
  while (end > 0 && DECORATION.test(rest[end - 1]!)) end--
  const told = rest.slice(0, end).trimStart()
  if (told === '') return ''
  return /^[-—:]/.test(told) ? told.slice(1).trim() : null
}
