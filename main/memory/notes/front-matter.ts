/** The header of a markdown file: YAML between a first line "---" and the next one. */
import { parse } from 'yaml'
import { isRecord } from '../../../window-bridge/shapes.ts'

const HEADER = /^---[ \t]*\r?\n([\s\S]*?)(?<=\n)---[ \t]*(?:\r?\n|$)/

/** Throws when the header is no valid YAML. Without a header, all is body. */
export function splitFrontmatter(text: string): { frontmatter: Record<string, unknown>; body: string } {
  const header = HEADER.exec(text)
  if (!header) return { frontmatter: {}, body: text }
  const frontmatter: unknown = parse(header[1]!)
  return { frontmatter: isRecord(frontmatter) ? frontmatter : {}, body: text.slice(header[0].length) }
}

/** The body alone, whatever stands in the header. */
export function stripFrontmatter(text: string): string {
  return text.replace(HEADER, '').trim()
}

/** A text as it can stand after "name: ": quoted unless it reads back as the same text without. */
export function yamlScalar(text: string): string {
  if (text === '') return text
  return /[:#&*!|>'"%@`]|^\s|\s$/.test(text) || readsDifferently(text) ? JSON.stringify(text) : text
}

function readsDifferently(text: string): boolean {
  try {
    return parse(`name: ${text}\nnext: 1`).name !== text
  } catch {
    return true
  }
}
