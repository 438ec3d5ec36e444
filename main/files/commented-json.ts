import { createRequire } from 'node:module'
import type { ParseError } from 'jsonc-parser'

/** Most starts of the app do without it. */
const require = createRequire(import.meta.url)
export const loadJsonParser = () => require('jsonc-parser') as typeof import('jsonc-parser')

/** Reads JSON as people write it, with comments and commas too many. An empty text is an empty record. */
export function parseCommentedJson(text: string): { ok: true; value: unknown } | { ok: false; error: string } {
  if (!text.trim()) return { ok: true, value: {} }
  const { parse, printParseErrorCode } = loadJsonParser()
  const errors: ParseError[] = []
  const value: unknown = parse(text, errors, { allowTrailingComma: true })
  const [first] = errors
  if (!first) return { ok: true, value }
  const line = text.slice(0, first.offset).split('\n').length
  return { ok: false, error: `${printParseErrorCode(first.error)} in line ${line}` }
}
