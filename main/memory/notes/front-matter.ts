/** The header of a markdown file: YAML between a first line "---" and the next one. */
import { createRequire } from 'node:module'
import { isRecord } from '../../../window-bridge/shapes.ts'

/** Loaded for the first header that is not as we write them: it takes as long to load as many other modules together. */
const require = createRequire(import.meta.url)
const parse = (yaml: string): unknown => (require('yaml') as typeof import('yaml')).parse(yaml)

const HEADER = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)(?<=\n)---[ \t]*(?:\r?\n|$)/

/** Throws when the header is no valid YAML. Without a header, all is body. */
export function splitFrontmatter(text: string): { frontmatter: Record<string, unknown>; body: string } {
  const header = HEADER.exec(text)
  if (!header) return { frontmatter: {}, body: text }
  const frontmatter = parseOwnHeader(header[1]!) ?? parse(header[1]!)
  return { frontmatter: isRecord(frontmatter) ? frontmatter : {}, body: text.slice(header[0].length) }
}

const OWN_HEADER = /^name: (.+)\ndescription: (.+)\ntype: ([a-z]+)\n$/
/** Means the same to YAML as it says. */
const PLAIN_TEXT = /^(?!(?:null|true|false)$)\p{L}[^:#&*!|>'"%@`\p{C}]*(?<!\s)$/iu

/** Reads thousands of notes at the first search, where YAML would take a hundred times as long. Null for other headers. */
function parseOwnHeader(header: string): Record<string, unknown> | null {
  const [, name, description, type] = OWN_HEADER.exec(header) ?? []
  if (name === undefined || description === undefined) return null
  const fields = { name: parseOwnScalar(name), description: parseOwnScalar(description), type }
  return fields.name === null || fields.description === null ? null : fields
}

function parseOwnScalar(text: string): string | null {
  if (PLAIN_TEXT.test(text)) return text
  try {
    return text.startsWith('"') ? JSON.parse(text) : null
  } catch {
    return null
  }
}

/** The body alone, whatever stands in the header. */
export function stripFrontmatter(text: string): string {
  return text.replace(HEADER, '').trim()
}

/** A text as it can stand after "name: ": quoted unless it reads back as the same text without. */
export function yamlScalar(text: string): string {
  if (text === '' || PLAIN_TEXT.test(text)) return text
  return /[:#&*!|>'"%@`]|^\s|\s$/.test(text) || readsDifferently(text) ? JSON.stringify(text) : text
}

function readsDifferently(text: string): boolean {
  try {
    const read = parse(`name: ${text}\nnext: 1`)
    return !isRecord(read) || read.name !== text
  } catch {
    return true
  }
}
