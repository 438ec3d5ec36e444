/**
 * The text of a playbook consists of sections, which hold for each run until they are replaced, and of what was noted after
 * single runs.
 */
const BLOCK_START = /^(?=## |### (?:Run|Reflection):)/m

const SHOWN_LENGTH = 6_000
const SHOWN_OF_NOTES = 2_000

/** What stands before the first heading is a block, too. */
export function splitBlocks(text: string): string[] {
  return text.split(BLOCK_START)
}

/** What an agent reads of a long playbook: the newest notes, which push no section out of its sight. */
export function shownPart(text: string): string {
  if (text.length <= SHOWN_LENGTH) return text
  const { sections = [], notes = [] } = Object.groupBy(splitBlocks(text), (block) =>
    block.startsWith('## ') ? 'sections' : 'notes',
  )
  const noted = notes.join('')
  const rules = endOf(sections.join(''), SHOWN_LENGTH - Math.min(noted.length, SHOWN_OF_NOTES))
  return [rules, endOf(noted, SHOWN_LENGTH - rules.length)].filter(Boolean).join('\n')
}

function endOf(text: string, length: number): string {
  return text.slice(-length).replace(/^[\uDC00-\uDFFF]/, '') // half an emoji
}
