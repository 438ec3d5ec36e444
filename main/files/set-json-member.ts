import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { isDeepStrictEqual } from 'node:util'
import type { ParseError } from 'jsonc-parser'
import { isRecord } from '../../window-bridge/shapes.ts'
import { writeFileAtomically } from './write-file-atomically.ts'

/** Most starts of the app do without it. */
const require = createRequire(import.meta.url)
const loadParser = () => require('jsonc-parser') as typeof import('jsonc-parser')

/**
 * Sets one member of a JSON file that belongs to another program or to the user, and leaves everything else as it stands,
 * comments included. `member` is the path to it, such as `['security', 'auth']`. Throws when the file is not valid.
 */
export function setJsonMember(path: string, member: string[], value: unknown): void {
  const { applyEdits, modify, parse } = loadParser()
  const text = existsSync(path) ? readFileSync(path, 'utf8') : ''
  const errors: ParseError[] = []
  const content = text.trim() ? parse(text, errors, { allowTrailingComma: true }) : {}
  if (errors.length > 0 || !isRecord(content)) throw new Error(`${path} is not valid JSON. Please correct it first.`)

  let parent = content
  let depth = 0
  for (let next = parent[member[0]!]; depth < member.length - 1 && isRecord(next); next = parent[member[depth]!]) {
    parent = next
    depth++
  }
  const missing = member.slice(depth + 1)
  if (missing.length === 0 && isDeepStrictEqual(parent[member[depth]!], value)) return
  const inserted = missing.reduceRight((inner, key) => ({ [key]: inner }), value)
  const edits = modify(text, member.slice(0, depth + 1), inserted, {
    formattingOptions: { insertSpaces: true, tabSize: 2 },
  })
  writeFileAtomically(path, applyEdits(text, edits))
}
