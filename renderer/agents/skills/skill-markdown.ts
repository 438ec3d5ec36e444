/** The skills of agents as documents: a header with a name and a description, and the procedure. */
import { parse } from 'yaml'
import type { AgentSkillRecord, ListedSkillChange } from '../../../window-bridge/agent-skills.ts'
import { withoutLineBreaks } from '../../../window-bridge/one-line.ts'
import { cutText } from '../../cut-text.ts'

export type SkillFields = { name: string; description: string; body: string }

const MAX_FIRST_LINE = 200
const HEADER_LINE = /^([A-Za-z][\w-]*)\s*:\s*(.*)$/
const QUOTED = /^(["'])(.*)\1$/
/** The value stands in the lines below. */
const BLOCK_MARK = /^[>|][-+]?$/
const STORED_WITH_NUMBER = /-[0-9a-f]{6}$/

/** Nothing is quoted: the store reads such a header as it was meant. */
export function buildSkillMarkdown({ name, description, body }: SkillFields): string {
  return ['---', `name: ${oneLine(name)}`, `description: ${oneLine(description)}`, '---', '', body.trim(), ''].join(
    '\n',
  )
}

/** Also the separators that come along with text from web pages: the store would take them for the end of the line. */
const oneLine = (text: string) => withoutLineBreaks(text.trim())

/** Of a file without a header, the first heading and the first line of text say what it is. */
export function parseUploadedSkill(text: string): SkillFields {
  const parts = splitHeader(text)
  if (parts) {
    const { name = '', description = '' } = readHeader(parts.header)
    return { name, description, body: withoutHeader(parts.body) }
  }
  const lines = text.split('\n').map((line) => line.trim())
  const firstText = lines.findIndex((line) => line && !line.startsWith('#'))
  const above = firstText < 0 ? lines : lines.slice(0, firstText)
  const heading = above.find((line) => line.startsWith('#')) ?? ''
  return { name: nameOfHeading(heading), description: lines[firstText] ?? '', body: text }
}

/** Letters of other scripts stay: the store tells names apart by them. Empty for a heading without any word. */
function nameOfHeading(heading: string): string {
  const title = heading.replace(/^#+\s*/, '').toLowerCase()
  if (/[\p{L}--\p{Script=Latin}]/v.test(title)) return title
  return title.replace(/[^a-z0-9]+/g, '-').replace(/^-$/, '')
}

/** As its author wrote it, where the name that it is stored under lacks letters: of "日报", only a number is left there. */
export function titleOf({ name, content }: AgentSkillRecord): string {
  const { name: written = '' } = readHeader(splitHeader(content)?.header ?? '')
  return STORED_WITH_NUMBER.test(name) && /[\p{L}--[A-Za-z]]/v.test(written) ? written : name
}

/** Agents change their skills under the names that they are stored under. */
export function titleOfChange({ skill, storedName }: ListedSkillChange, skills: AgentSkillRecord[] = []): string {
  const stored = skills.find(({ name }) => name === storedName)
  return skill === storedName && stored ? titleOf(stored) : skill
}

/** What the user changes of a stored skill. One that has no description or procedure of its own is read once more. */
export function editableFields(skill: AgentSkillRecord): SkillFields {
  const { content, ...stored } = skill
  const parts = stored.description && stored.body ? null : splitHeader(content)
  const description = stored.description || (parts && readHeader(parts.header).description) || firstLineOf(content)
  const body = stored.body || parts?.body || content
  return { name: titleOf(skill), description, body: body.replace(/^\s*\n/, '') } // the header ends with an empty line
}

function splitHeader(text: string): { header: string; body: string } | null {
  const end = text.startsWith('---') ? text.indexOf('\n---', 3) : -1
  if (end < 0) return null
  return { header: text.slice(3, end).trim(), body: text.slice(end + 4).replace(/^\r?\n/, '') }
}

/** Some programs write a header above the one that is there. */
function withoutHeader(body: string): string {
  return splitHeader(body)?.body ?? body
}

function readHeader(header: string): Partial<Record<string, string>> {
  const entries = header.split(/\r?\n/).flatMap((line) => {
    const [, key, value] = HEADER_LINE.exec(line) ?? []
    return key === undefined ? [] : [[key, unquote(value!.trim())] as const]
  })
  const hasBlock = entries.some(([, value]) => BLOCK_MARK.test(value))
  return hasBlock ? readYaml(header) : Object.fromEntries(entries)
}

/** Empty when it is none. */
function readYaml(header: string): Partial<Record<string, string>> {
  try {
    const fields: unknown = parse(header)
    const entries = Object.entries(fields ?? {}).filter(([, value]) => typeof value !== 'object')
    return Object.fromEntries(entries.map(([key, value]) => [key, String(value).trim()]))
  } catch {
    return {}
  }
}

function unquote(value: string): string {
  return QUOTED.exec(value)?.[2] ?? value
}

function firstLineOf(content: string): string {
  const lines = content.split('\n').map((line) => line.trim())
  const first = lines.find((line) => line && !line.startsWith('#')) ?? ''
  return first.length > MAX_FIRST_LINE ? `${cutText(first, MAX_FIRST_LINE - 3)}...` : first
}
