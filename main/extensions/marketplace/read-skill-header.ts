import { cutText } from '../../cut-text.ts'
import { readHeaderValue, withPlainLineEnds } from '../skills/skill-file.ts'

const MAX_DESCRIPTION_LENGTH = 200

/** A quick look at the top of a `SKILL.md`, for the card of the marketplace. What is missing is empty. */
export function readSkillHeader(text: string): { name: string; description: string } {
  const lines = withPlainLineEnds(text).split('\n')
  const found = { name: '', description: '' }
  for (const [index, line] of lines.entries()) {
    if (line.startsWith('# ') || (found.name && found.description)) break
    const [, key, rest] = /^(name|description):\s*(.*)$/.exec(line) ?? []
    if (!key || found[key as 'name']) continue
    const { value } = readHeaderValue(lines, index, rest!.trim())
    found[key as 'name'] = value.replace(/^["']/, '').replace(/["']$/, '').trim()
  }
  const { name, description } = found
  const isLong = description.length > MAX_DESCRIPTION_LENGTH
  return { name, description: isLong ? `${cutText(description, MAX_DESCRIPTION_LENGTH - 3)}...` : description }
}
