/**
 * Reads `SKILL.md`: a short header and the instructions. The header is no YAML, as the CLIs' skills keep their quotes and
 * have flat keys; the skills of the agents are read by rules of their own.
 */
import { readFileSync, statSync } from 'node:fs'

export type SkillFile = { frontmatter: Record<string, string>; content: string }

/** No instructions are as long. A larger file would hold up the app, and fill the prompts. */
export const MAX_SKILL_BYTES = 1_048_576

const DELIMITER = /^---\s*$/m
/** The value is the indented lines below. */
const BLOCK_MARK = /^[>|][-+\d]{0,2}$/
/** Programs that write headers break long values. An indented line with a key or a dash is an entry of its own. */
const CONTINUATION = /^ {2,}(?![\w-]+:(?: |$)|- |#)\S/

/** Fails only when the file can't be read, or is too large to be a skill. */
export function parseSkillFile(path: string): SkillFile {
  if (statSync(path).size > MAX_SKILL_BYTES) throw new Error(`${path} is larger than 1 MB`)
  return parseSkillText(readFileSync(path, 'utf8'))
}

export function parseSkillText(text: string): SkillFile {
  const plain = withPlainLineEnds(text)
  const [, header, ...rest] = plain.split(DELIMITER)
  if (header === undefined || rest.length === 0) return { frontmatter: newRecord(), content: plain.trim() }
  return { frontmatter: readFlatHeader(header), content: rest.join('---').trim() }
}

/** Without the mark that some editors put in front, and with the line ends of Unix. */
export function withPlainLineEnds(text: string): string {
  return text.replace(/^\uFEFF/, '').replaceAll('\r', '')
}

/** The value at `index`, with the lines below that belong to it, and where the next entry begins. */
export function readHeaderValue(lines: string[], index: number, value: string): { value: string; next: number } {
  let next = index + 1
  if (!BLOCK_MARK.test(value)) {
    while (CONTINUATION.test(lines[next] ?? '')) next++
    const rest = lines.slice(index + 1, next).map((line) => line.trim())
    return { value: [value.replace(/^[>|] /, ''), ...rest].join(' ').trim(), next }
  }
  while (next < lines.length && (lines[next] === '' || lines[next]!.startsWith('  '))) next++
  const block = lines.slice(index + 1, next).map((line) => line.trimStart())
  return { value: block.join(' ').trim(), next }
}

export function readFlatHeader(header: string): Record<string, string> {
  const lines = header.split('\n')
  const entries = newRecord()
  let index = 0
  while (index < lines.length) {
    const line = lines[index]!
    const colon = line.indexOf(':')
    const key = line.slice(0, Math.max(colon, 0)).trim()
    if (!key) {
      index++
      continue
    }
    const { value, next } = readHeaderValue(lines, index, line.slice(colon + 1).trim())
    entries[key] = value
    index = next
  }
  return entries
}

/** The keys come from a file. */
function newRecord(): Record<string, string> {
  return Object.create(null)
}
