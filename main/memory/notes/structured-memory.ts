/**
 * A folder of markdown notes for models to read, each with a short header, listed in `MEMORY.md`. The user may edit the
 * files, so every reading starts from what the folder holds.
 */
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, realpathSync, rmSync, statSync } from 'node:fs'
import { basename, join, sep } from 'node:path'
import { oneOf } from '../../../window-bridge/shapes.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { cutText } from '../cut-text.ts'
import { splitFrontmatter, stripFrontmatter, yamlScalar } from './front-matter.ts'
import type { MemorySync } from './memory-sync.ts'

const INDEX_FILE = 'MEMORY.md'
const LONGEST_INDEX_LINE = 150
const INDEX_LINES_READ = 200
const DAY_MS = 86_400_000

export const NOTE_TYPES = ['user', 'feedback', 'project', 'reference'] as const
export type MemoryNoteType = (typeof NOTE_TYPES)[number]

export type MemoryNote = { filename: string; name: string; description: string; type: MemoryNoteType; content: string }
export type MemoryNoteHeader = Omit<MemoryNote, 'content'> & { modifiedAt: number }
export type MemoryNoteHit = { header: MemoryNoteHeader; excerpt: string; score: number }

export type NotesFolder = { dir: string; memorySync: MemorySync; now: () => number }

const isNoteType = oneOf(...NOTE_TYPES)

export class StructuredMemory {
  readonly #dir: string
  readonly #memorySync: MemorySync
  readonly #now: () => number
  /** A main chat collects thousands of notes, and most headers stay as they are. `stamp` tells when one does not. */
  readonly #headers = new Map<string, { stamp: string; header: MemoryNoteHeader | null }>()

  constructor({ dir, memorySync, now }: NotesFolder) {
    this.#dir = dir
    this.#memorySync = memorySync
    this.#now = now
    mkdirSync(dir, { recursive: true })
  }

  /** Replaces a note of the same file name. */
  save(note: MemoryNote): void {
    const path = this.#pathOf(note.filename)
    if (!path) throw new Error(`"${note.filename}" cannot name a note`)
    writeFileAtomically(path, noteText(note))
    this.#rewriteIndex(note.filename, indexLine(note))
    this.#memorySync.noteSaved(this.#dir, note)
  }

  delete(filename: string): void {
    const path = this.#pathOf(filename)
    if (!path) return
    rmSync(path, { force: true })
    this.#headers.delete(filename)
    if (existsSync(this.#indexPath)) this.#rewriteIndex(filename)
    this.#memorySync.noteDeleted(this.#dir, filename)
  }

  /** The whole text; null when there is no such note. */
  read(filename: string): string | null {
    const path = this.#pathOf(filename)
    try {
      return path && readFileSync(path, 'utf8')
    } catch {
      return null
    }
  }

  /** Whether a new note of that name would take the place of a file. */
  has(filename: string): boolean {
    // On some systems the index has this name too.
    return filename.toLowerCase() === INDEX_FILE.toLowerCase() || existsSync(join(this.#dir, filename))
  }

  /** The notes with a valid header, the newest first. */
  list(): MemoryNoteHeader[] {
    const files = existsSync(this.#dir) ? readdirSync(this.#dir) : []
    const names = files.filter((name) => name.endsWith('.md') && name !== INDEX_FILE)
    return names.flatMap((name) => this.#readHeader(name) ?? []).sort((a, b) => b.modifiedAt - a.modifiedAt)
  }

  search(query: string, limit = 8): MemoryNoteHit[] {
    const wanted = query.trim().toLowerCase()
    if (!wanted) return []
    const hits = this.list().flatMap((header): MemoryNoteHit[] => {
      const body = stripFrontmatter(this.read(header.filename) ?? '')
      const [name, description, text] = [header.name, header.description, body].map((part) => part.toLowerCase())
      if (!`${name}\n${description}\n${text}`.includes(wanted)) return []
      const inName = name!.includes(wanted) ? 4 : 0
      const inDescription = description!.includes(wanted) ? 2 : 0
      const score = 1 + inName + inDescription + Math.min(5, text!.split(wanted).length - 1)
      return [{ header, excerpt: buildExcerpt(body, wanted), score }]
    })
    return hits
      .sort((a, b) => b.score - a.score || b.header.modifiedAt - a.header.modifiedAt)
      .slice(0, Math.max(1, limit))
  }

  /** For a model's instructions; empty while there are no notes. */
  buildContextBlock(): string {
    const index = this.#readIndex().slice(0, INDEX_LINES_READ).join('\n').trimEnd()
    if (!index.trim()) return ''
    // Only of notes that the model sees listed.
    const stale = this.list().filter(
      ({ filename, modifiedAt }) => this.#now() - modifiedAt > DAY_MS && index.includes(`(${filename})`),
    )
    const warnings = stale.map(({ filename, modifiedAt }) => {
      const days = Math.round((this.#now() - modifiedAt) / DAY_MS)
      return `- ${filename} is ${days}d old — verify before acting on it`
    })
    const staleness = warnings.length > 0 ? `\n### Staleness Warnings\n\n${warnings.join('\n')}\n` : ''
    return `## Memory\n\n${index}\n${staleness}\n${VERIFY_BEFORE_ACTING}`
  }

  #readHeader(filename: string): MemoryNoteHeader | null {
    const path = this.#pathOf(filename)
    const file = path && statSync(path, { throwIfNoEntry: false })
    if (!file) return null
    const stamp = `${file.mtimeMs} ${file.size} ${file.ino}`
    const known = this.#headers.get(filename)
    if (known?.stamp === stamp) return known.header
    const header = parseHeader(filename, this.read(filename) ?? '', file.mtimeMs)
    this.#headers.set(filename, { stamp, header })
    return header
  }

  get #indexPath(): string {
    return join(this.#dir, INDEX_FILE)
  }

  #readIndex(): string[] {
    return existsSync(this.#indexPath) ? readFileSync(this.#indexPath, 'utf8').split('\n') : []
  }

  /** The note's line moves to the end, or goes. */
  #rewriteIndex(filename: string, line?: string) {
    const others = this.#readIndex().filter((other) => !other.includes(`(${filename})`))
    if (line === undefined) return writeFileAtomically(this.#indexPath, others.join('\n'))
    while (others.at(-1)?.trim() === '') others.pop()
    writeFileAtomically(this.#indexPath, `${[...others, line].join('\n')}\n`)
  }

  /** null for a name that is none, and for a link that leads out of the folder. */
  #pathOf(filename: string): string | null {
    const isPlainName = filename !== '' && filename === basename(filename) && !/^\.|\.\.|[\\\0]/.test(filename)
    if (!isPlainName) return null
    const path = join(this.#dir, filename)
    if (!lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) return path
    return existsSync(path) && realpathSync(path).startsWith(realpathSync(this.#dir) + sep) ? path : null
  }
}

function parseHeader(filename: string, text: string, modifiedAt: number): MemoryNoteHeader | null {
  try {
    const { frontmatter } = splitFrontmatter(text)
    const { type } = frontmatter
    const [name, description] = [frontmatter.name, frontmatter.description].map(plainText)
    return name && description && isNoteType(type) ? { filename, name, description, type, modifiedAt } : null
  } catch {
    return null // somebody's own file, or a header that was edited by hand
  }
}

/** To YAML, a name such as 2024 is a number. */
function plainText(value: unknown): string {
  return value === undefined || value === null || typeof value === 'object' ? '' : String(value)
}

function noteText({ name, description, type, content }: MemoryNote): string {
  const header = [`name: ${yamlScalar(name)}`, `description: ${yamlScalar(description)}`, `type: ${type}`]
  return ['---', ...header, '---', '', content].join('\n')
}

function indexLine({ filename, name, description }: MemoryNote): string {
  return cutText(`- [${name}](${filename}) — ${description}`.replace(/\s*[\r\n]+\s*/g, ' '), LONGEST_INDEX_LINE)
}

/** The text around the first place where `wanted`, which is in lower case, occurs. */
function buildExcerpt(body: string, wanted: string): string {
  const place = body.toLowerCase().indexOf(wanted)
  if (place < 0) return cutText(body, 240)
  const start = Math.max(0, place - 80)
  const end = Math.min(body.length, place + wanted.length + 160)
  const excerpt = `${start > 0 ? '…' : ''}${body.slice(start, end).trim()}${end < body.length ? '…' : ''}`
  return cutText(excerpt, 260)
}

const VERIFY_BEFORE_ACTING = `### Verify Before Acting

Memory records are point-in-time observations, not live state. Before recommending from memory:
- If a memory names a file path: check the file exists.
- If a memory names a function or flag: grep for it.
- If the user is about to act on your recommendation: verify first.

"The memory says X exists" is not the same as "X exists now."

If a recalled memory conflicts with what you observe in the codebase, trust what you see now — and update or remove the stale memory.`
