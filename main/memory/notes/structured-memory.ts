/**
 * A folder of markdown notes for models to read, each with a short header, listed in `MEMORY.md`. The user may edit the
 * files, so every reading starts from what the folder holds.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  type Stats,
  statSync,
} from 'node:fs'
import { basename, join, sep } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { oneOf } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { splitFrontmatter, stripFrontmatter, yamlScalar } from './front-matter.ts'
import type { MemorySync } from './memory-sync.ts'
import { findSharedWords, missingWordsOf, traceWords, type WordTrace } from './shared-words.ts'
import { TextTrace } from './text-trace.ts'

const INDEX_FILE = 'MEMORY.md'
/** File systems take no longer ones. */
const MAX_FILENAME_BYTES = 255
const MAX_INDEX_LINE_LENGTH = 150
/** Each call of an agent's model pays for them. */
const MAX_WARNINGS = 20
const MAX_INDEX_LINES_READ = 200
const MAX_TIMES_COUNTED = 5
const WORDS_OF_SAME_SUBJECT = 2
/** Shorter ones are a part of words that have nothing to do with them. */
const MIN_PART_LENGTH = 4
const DAY_MS = 86_400_000

const NOTE_TYPES = ['user', 'feedback', 'project', 'reference'] as const
export type MemoryNoteType = (typeof NOTE_TYPES)[number]

export type MemoryNote = { filename: string; name: string; description: string; type: MemoryNoteType; content: string }
export type MemoryNoteHeader = Omit<MemoryNote, 'content'> & { modifiedAt: number }
export type MemoryNoteHit = { header: MemoryNoteHeader; excerpt: string; score: number }

/** A note is read again when one of the three numbers has changed. */
type KnownFile = Pick<Stats, 'mtimeMs' | 'size' | 'ino'> & { note: ReadNote | null }
type ReadNote = { header: MemoryNoteHeader; trace: TextTrace; words: WordTrace }

export type NotesFolder = { dir: string; memorySync: MemorySync; now: () => number }

const isNoteType = oneOf(...NOTE_TYPES)

export class StructuredMemory {
  readonly #dir: string
  readonly #memorySync: MemorySync
  readonly #now: () => number
  /** A main chat collects thousands of notes and searches them at every prompt, so only those that changed are read. */
  readonly #known = new Map<string, KnownFile>()

  constructor({ dir, memorySync, now }: NotesFolder) {
    this.#dir = dir
    this.#memorySync = memorySync
    this.#now = now
    mkdirSync(dir, { recursive: true })
  }

  /** Replaces a note of the same file name. */
  save(note: MemoryNote): void {
    const file = this.#locateNote(note.filename)
    if (!file) throw new Error(`"${note.filename}" cannot name a note`)
    writeFileAtomically(file.path, noteText(note))
    this.#rewriteIndex(note.filename, indexLine(note))
    this.#memorySync.noteSaved(this.#dir, note)
  }

  delete(filename: string): void {
    const file = this.#locateNote(filename)
    if (!file) return
    rmSync(file.path, { force: true })
    this.#known.delete(filename)
    if (existsSync(this.#indexPath)) this.#rewriteIndex(filename)
    this.#memorySync.noteDeleted(this.#dir, filename)
  }

  /** Somebody has changed or removed its file. */
  noteEdited(filename: string): void {
    if (this.#locateNote(filename)?.file) {
      const header = this.#readNote(filename)?.header
      const note = header && { ...header, content: stripFrontmatter(this.read(filename) ?? '') }
      this.#rewriteIndex(filename, note && indexLine(note))
      if (note) this.#memorySync.noteSaved(this.#dir, note)
    } else this.delete(filename)
  }

  /** The whole text; null when there is no such note. */
  read(filename: string): string | null {
    const found = this.#locate(filename)
    if (!found?.file?.isFile()) return null // a named pipe would keep the app waiting
    try {
      return readFileSync(found.path, 'utf8')
    } catch {
      return null
    }
  }

  /** Whether a new note of that name would take the place of a file. */
  has(filename: string): boolean {
    return isIndex(filename) || existsSync(join(this.#dir, filename))
  }

  /** False for a name that leads elsewhere or is the index's. */
  isNoteName(filename: string): boolean {
    return this.#locateNote(filename) !== null
  }

  /** Or the first search would read them all at once, and hold up the app for seconds where there are thousands. */
  async readAhead(): Promise<void> {
    for (const name of this.#listFiles()) {
      this.#readNote(name)
      await nextTurn()
    }
  }

  /** The notes with a valid header, the newest first. */
  list(): MemoryNoteHeader[] {
    return this.#notes().map(({ header }) => header)
  }

  /** The notes that say it word for word. */
  search(query: string, limit = 8): MemoryNoteHit[] {
    const wanted = query.trim().toLowerCase()
    return wanted ? this.#find(this.#notes(), [wanted], limit) : []
  }

  /** The notes that hold all of the words, wherever they stand. */
  searchWords(query: string, limit = 8): MemoryNoteHit[] {
    const words = new Set(query.toLowerCase().match(/[\p{L}\p{N}]+/gu))
    return words.size > 0 ? this.#find(this.#notes(), [...words], limit) : []
  }

  /** The notes that hold any of its telling words. */
  searchAnyWord(query: string, limit = 8): MemoryNoteHit[] {
    const message = query.toLowerCase()
    const notes = this.#notes()
    const related = relatedNotes(message, notes, 1)
    if (related.length > 0) return this.#quote(related.slice(0, Math.max(1, limit)))
    // A note of "invoices" holds no word "invoice", but speaks of one.
    const parts = missingWordsOf(message, notes).filter(({ length }) => length >= MIN_PART_LENGTH)
    for (const part of parts) {
      const hits = this.#find(notes, [part], limit)
      if (hits.length > 0) return hits
    }
    return []
  }

  /** The notes that hold the whole message, then those that share its telling words. `leftOut` holds names. */
  recall(message: string, limit: number, leftOut: ReadonlySet<string>): MemoryNoteHit[] {
    const wanted = message.trim().toLowerCase()
    if (!wanted) return []
    const notes = this.#notes().filter(({ header }) => !leftOut.has(header.name))
    const hits = this.#find(notes, [wanted], limit)
    const found = new Set(hits.map(({ header }) => header.filename))
    const related = relatedNotes(wanted, notes, WORDS_OF_SAME_SUBJECT)
      .filter(({ header }) => !found.has(header.filename))
      .slice(0, Math.max(1, limit) - hits.length)
    return [...hits, ...this.#quote(related)]
  }

  #quote(related: RelatedNote[]): MemoryNoteHit[] {
    return related.map(({ header, words, score }) => {
      const body = stripFrontmatter(this.read(header.filename) ?? '')
      return { header, excerpt: buildExcerpt(body, words[0]!), score: Number(score.toFixed(1)) }
    })
  }

  #find(notes: ReadNote[], wanted: string[], limit: number): MemoryNoteHit[] {
    const candidates = notes
      .filter(({ trace }) => wanted.every((part) => trace.mayHold(part)))
      .map(({ header }) => ({ header, score: scoreOfHeader(header, wanted) + MAX_TIMES_COUNTED }))
      .sort(bestFirst)
    const most = Math.max(1, limit)
    const hits: MemoryNoteHit[] = []
    for (const candidate of candidates) {
      const last = hits[most - 1]
      if (last && bestFirst(last, candidate) <= 0) break // no other can be better, whatever its text says
      const { header } = candidate
      const body = stripFrontmatter(this.read(header.filename) ?? '')
      if (!holdsAll(searchedText(header, body), wanted)) continue
      const score = scoreOfHeader(header, wanted) + Math.min(...wanted.map((part) => timesIn(body, part)))
      hits.push({ header, excerpt: buildExcerpt(body, wanted[0]!), score })
      hits.sort(bestFirst).splice(most)
    }
    return hits
  }

  /** For a model's instructions; empty while there are no notes. */
  buildContextBlock(): string {
    const lines = this.#readIndex().join('\n').trimEnd().split('\n')
    const index = lines.slice(-MAX_INDEX_LINES_READ).join('\n') // the newest come last
    if (!index.trim()) return ''
    // Only of notes that the model sees listed.
    const stale = this.list().filter(
      ({ filename, modifiedAt }) => this.#now() - modifiedAt > DAY_MS && index.includes(`(${filename})`),
    )
    const warnings = stale.slice(0, MAX_WARNINGS).map(({ filename, modifiedAt }) => {
      const days = Math.round((this.#now() - modifiedAt) / DAY_MS)
      return `- ${filename} is ${days}d old — verify before acting on it`
    })
    const others = stale.length - warnings.length // the newest came first
    if (others > 0) warnings.push(`- ${others} others are older still — verify before acting on them`)
    const staleness = warnings.length > 0 ? `\n### Staleness Warnings\n\n${warnings.join('\n')}\n` : ''
    return `## Memory\n\n${index}\n${staleness}\n${VERIFY_BEFORE_ACTING}`
  }

  #notes() {
    return this.#listFiles()
      .flatMap((name) => this.#readNote(name) ?? [])
      .sort((a, b) => b.header.modifiedAt - a.header.modifiedAt)
  }

  #listFiles(): string[] {
    const files = existsSync(this.#dir) ? readdirSync(this.#dir) : []
    return files.filter((name) => name.endsWith('.md') && name !== INDEX_FILE)
  }

  #readNote(filename: string): ReadNote | null {
    const file = this.#locate(filename)?.file
    if (!file) return null
    const { mtimeMs, size, ino } = file
    const known = this.#known.get(filename)
    if (known && known.mtimeMs === mtimeMs && known.size === size && known.ino === ino) return known.note
    const text = this.read(filename) ?? ''
    const header = parseHeader(filename, text, mtimeMs)
    const note = header && traceNote(header, searchedText(header, stripFrontmatter(text)))
    this.#known.set(filename, { mtimeMs, size, ino, note })
    return note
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

  #locateNote(filename: string) {
    return isIndex(filename) ? null : this.#locate(filename)
  }

  /** null for a name that is none, and for a link that leads out of the folder. `file` is absent where there is none. */
  #locate(filename: string): { path: string; file?: Stats } | null {
    const isPlainName = filename !== '' && filename === basename(filename) && !/^\.|\.\.|[\\\0]/.test(filename)
    if (!isPlainName || Buffer.byteLength(filename) > MAX_FILENAME_BYTES) return null
    const path = join(this.#dir, filename)
    const file = lstatSync(path, { throwIfNoEntry: false })
    if (!file?.isSymbolicLink()) return { path, file }
    const leadsHere = existsSync(path) && realpathSync(path).startsWith(realpathSync(this.#dir) + sep)
    return leadsHere ? { path, file: statSync(path) } : null
  }
}

/** On some systems other letters name the same file. */
function isIndex(filename: string): boolean {
  return filename.toLowerCase() === INDEX_FILE.toLowerCase()
}

function traceNote(header: MemoryNoteHeader, searched: string): ReadNote {
  return { header, trace: new TextTrace(searched), words: traceWords(searched) }
}

function searchedText({ name, description }: MemoryNoteHeader, body: string): string {
  return `${name}\n${description}\n${body}`.toLowerCase()
}

function scoreOfHeader({ name, description }: MemoryNoteHeader, wanted: string[]): number {
  return 1 + (holdsAll(name, wanted) ? 4 : 0) + (holdsAll(description, wanted) ? 2 : 0)
}

function holdsAll(text: string, wanted: string[]): boolean {
  const searched = text.toLowerCase()
  return wanted.every((part) => searched.includes(part))
}

function timesIn(body: string, wanted: string): number {
  return body.toLowerCase().split(wanted, MAX_TIMES_COUNTED + 1).length - 1
}

type RelatedNote = Scored & { words: string[] }

/** Those that share so many telling words with the message, the nearest first. */
function relatedNotes(message: string, notes: ReadNote[], wordsShared: number): RelatedNote[] {
  return findSharedWords(message, notes, wordsShared)
    .map(({ note: { header }, words, score }) => ({ header, words, score }))
    .sort(bestFirst)
}

type Scored = { header: MemoryNoteHeader; score: number }
function bestFirst(a: Scored, b: Scored): number {
  return b.score - a.score || b.header.modifiedAt - a.header.modifiedAt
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

/** The link stays whole, whatever is cut: the line is recognised by it. */
function indexLine({ filename, name, description }: MemoryNote): string {
  const link = (text: string) => `- [${text}](${filename})`
  const linked = link(cutText(name, Math.max(0, MAX_INDEX_LINE_LENGTH - link('').length)))
  const line = cutText(`${linked} — ${description}`, Math.max(MAX_INDEX_LINE_LENGTH, linked.length))
  return line.replace(/\s*[\r\n]+\s*/g, ' ')
}

/** The text around the first place where `wanted`, which is in lower case, occurs. */
function buildExcerpt(body: string, wanted: string): string {
  const place = body.toLowerCase().indexOf(wanted)
  if (place < 0) return cutText(body, 240)
  const start = Math.max(0, place - 80)
  const end = Math.min(body.length, place + wanted.length + 160)
  const part = body.slice(start, end).replace(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/g, '') // no half emoji at the ends
  const excerpt = `${start > 0 ? '…' : ''}${part.trim()}${end < body.length ? '…' : ''}`
  return cutText(excerpt, 260)
}

const VERIFY_BEFORE_ACTING = `### Verify Before Acting

Memory records are point-in-time observations, not live state. Before recommending from memory:
- If a memory names a file path: check the file exists.
- If a memory names a function or flag: grep for it.
- If the user is about to act on your recommendation: verify first.

"The memory says X exists" is not the same as "X exists now."

If a recalled memory conflicts with what you observe in the codebase, trust what you see now — and update or remove the stale memory.`
