/** Agents are written as markdown files whose header, in YAML, says who they are. */
import { parseDocument } from 'yaml'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { readFlatHeader } from '../../skills/skill-file.ts'

export type AgentFrontmatter = { data: Record<string, unknown>; body: string; hasFence: boolean }

const OPENING = /^---[^\S\n]*\n/
const CLOSING = /^---[^\S\n]*(?:\n|$)/m
/** Deep nesting takes seconds to read, and no agent needs a longer header. */
const MAX_YAML_LENGTH = 10_000
/** Any of these makes a file with a name and a description an agent, wherever it lies. */
const AGENT_SIGNAL_KEYS = ['color', 'emoji', 'vibe', 'tools', 'model', 'agent']

export function parseFrontmatter(text: string): AgentFrontmatter {
  const plain = text.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n')
  const opening = OPENING.exec(plain)
  if (!opening) return { data: {}, body: text, hasFence: false }
  const rest = plain.slice(opening[0].length)
  const closing = CLOSING.exec(rest)
  const header = closing ? rest.slice(0, closing.index) : rest
  const body = closing ? rest.slice(closing.index + closing[0].length) : ''
  return { data: readHeader(header), body, hasFence: true }
}

/** What can't be read counts as empty. */
function readHeader(header: string): Record<string, unknown> {
  if (header.length > MAX_YAML_LENGTH) return readFlatHeader(header)
  try {
    const document = parseDocument(header, { logLevel: 'silent' })
    // Coding CLIs write "description: Use it when: ...", which is no YAML, and read each line by itself.
    const data = document.errors.length > 0 ? readFlatHeader(header) : document.toJS()
    return isRecord(data) ? data : {}
  } catch {
    return {}
  }
}

/** Trimmed; undefined for what is no text or blank. */
export function readString(record: Record<string, unknown>, key: string): string | undefined {
  const value = record[key]
  return isText(value) && value.trim() ? value.trim() : undefined
}

export function hasAgentSignal(data: Record<string, unknown>): boolean {
  return AGENT_SIGNAL_KEYS.some((key) => {
    const value = data[key]
    if (isText(value)) return value.trim() !== ''
    if (Array.isArray(value)) return value.length > 0
    return isRecord(value) ? Object.keys(value).length > 0 : Boolean(value)
  })
}
