import { existsSync, readFileSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '../../window-bridge/shapes.ts'
import { loadJsonParser, parseCommentedJson } from './commented-json.ts'
import { withoutMark } from './without-mark.ts'
import { writeFileAtomically } from './write-file-atomically.ts'

/**
 * Sets one member of a JSON file that belongs to another program or to the user, and leaves everything else as it stands,
 * comments included. `member` is the path to it, such as `['security', 'auth']`. Throws when the file is not valid.
 */
export function setJsonMember(path: string, member: string[], value: unknown): void {
  const text = existsSync(path) ? withoutMark(readFileSync(path, 'utf8')) : ''
  const file = parseCommentedJson(text)
  if (!file.ok || !isRecord(file.value)) throw new Error(`${path} is not valid JSON. Please correct it first.`)

  const content = file.value
  let parent = content
  let depth = 0
  for (let next = parent[member[0]!]; depth < member.length - 1 && isRecord(next); next = parent[member[depth]!]) {
    parent = next
    depth++
  }
  const missing = member.slice(depth + 1)
  const inTheWay = missing.length > 0 && parent[member[depth]!]
  if (inTheWay) throw new Error(`"${member[depth]}" in ${path} is not an object. Please correct it first.`)
  if (missing.length === 0 && isDeepStrictEqual(parent[member[depth]!], value)) return
  const inserted = missing.reduceRight((inner, key) => ({ [key]: inner }), value)
  const { applyEdits, modify } = loadJsonParser()
  const edits = modify(text, member.slice(0, depth + 1), inserted, {
    formattingOptions: { insertSpaces: true, tabSize: 2 },
  })
  writeFileAtomically(path, applyEdits(text, edits))
}
