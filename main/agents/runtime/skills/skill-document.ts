/** A skill as it is written: a header, which is optional, and the procedure. */
import type { AgentSkillRecord, SkillOrigin } from '../../../../window-bridge/agent-skills.ts'
import { oneOf } from '../../../../window-bridge/shapes.ts'
import { splitFrontmatter } from '../../../memory/index.ts'
import { describeMarkdown, type MarkdownFile } from '../markdown-files.ts'
import { splitPlainHeader } from '../plain-header.ts'

const isOrigin = oneOf<SkillOrigin>('user', 'imported', 'evolved')

/** null when its header cannot be read. */
export function readSkill(file: MarkdownFile): AgentSkillRecord | null {
  const parts = splitSkill(file.content)
  if (!parts) return null
  const { fields, body } = parts
  const { version, origin, parent } = fields
  const evolvedAt = Number(fields.evolvedAt || Number.NaN)
  return {
    ...file,
    description: describeMarkdown(fields.description, body),
    body,
    ...(version && { version }),
    ...(isOrigin(origin) && { origin }),
    ...(Number.isFinite(evolvedAt) && { evolvedAt }),
    ...(parent && { parent }),
  }
}

/** People forget to quote: "description: Deploy: build and test" is no YAML, but says what it means. */
export function splitSkill(text: string): { fields: Partial<Record<string, string>>; body: string } | null {
  try {
    const { frontmatter, body } = splitFrontmatter(text)
    const fields = Object.entries(frontmatter).map(([name, value]) => [name, textOf(value)])
    const { description = '', ...others } = Object.fromEntries(fields)
    return { fields: { ...others, description: withHashes(description, text) }, body }
  } catch {
    const { fields, isPlain, body } = splitPlainHeader(text)
    return isPlain ? { fields, body } : null
  }
}

/** To YAML, what follows " #" is a comment. Here it is mostly a channel: "Posts the figures to #sales every Friday". */
function withHashes(description: string, text: string): string {
  const { description: written = '' } = splitPlainHeader(text).fields
  return written.startsWith(description) && /^\s*#/.test(written.slice(description.length)) ? written : description
}

function textOf(value: unknown): string {
  if (value === null || value === undefined) return ''
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

const HEADER = /^(---[ \t]*(\r?\n))([\s\S]*?)(?<=\n)(?=---[ \t]*(?:\r?\n|$))/

/** Sets one field of the header and leaves all else as it is written. */
export function setSkillFrontmatterField(text: string, key: string, value: string | number): string {
  const [whole, opening, lineBreak, fields] = HEADER.exec(text) ?? []
  if (whole === undefined) return `---\n${key}: ${value}\n---\n\n${text}`
  const lines = fields!.split(/(?<=\n)/).filter(Boolean)
  const line = `${key}: ${value}`
  const index = lines.findIndex(
    (existing) => existing.startsWith(`${key}:`) && /\s/.test(existing.charAt(key.length + 1)),
  )
  if (index < 0) lines.push(`${line}${lineBreak}`)
  else lines[index] = `${line}${/\r?\n$/.exec(lines[index]!)?.[0] ?? ''}`
  return opening + lines.join('') + text.slice(whole.length)
}
