/** The notes of one chat or agent, as those who remember and recall use them: they give texts and get file names. */
import { cutText } from '../../cut-text.ts'
import { redactMemorySecrets } from '../../redact-secrets.ts'
import { stripFrontmatter } from './front-matter.ts'
import {
  type MemoryNote,
  type MemoryNoteHeader,
  type MemoryNoteHit,
  type MemoryNoteType,
  type NotesFolder,
  StructuredMemory,
} from './structured-memory.ts'

const MAX_NAME_LENGTH = 60
const MAX_NAMING_LENGTH = 20_000
const MAX_SLUG_LENGTH = 40

type NoteOptions = { description?: string; type?: MemoryNoteType }

export type MemoryNoteEntry = {
  key: string
  content: string
  createdAt: number
  description: string
  filename: string
  score: number
}

export class FileMemory {
  readonly #notes: StructuredMemory

  constructor(folder: NotesFolder) {
    this.#notes = new StructuredMemory(folder)
  }

  // ---- notes by their file name

  save(note: MemoryNote): void {
    this.#notes.save(note)
  }

  delete(filename: string): void {
    this.#notes.delete(filename)
  }

  /** Somebody has changed or removed its file. */
  noteEdited(filename: string): void {
    this.#notes.noteEdited(filename)
  }

  read(filename: string): string | null {
    return this.#notes.read(filename)
  }

  list(): MemoryNoteHeader[] {
    return this.#notes.list()
  }

  /** Whether a note may be saved under it. */
  isNoteName(filename: string): boolean {
    return this.#notes.isNoteName(filename)
  }

  /** The body with what the header says about it. */
  readMemoryFile(filename: string): Pick<MemoryNote, 'content' | 'description' | 'type'> | null {
    const text = this.#notes.read(filename)
    if (text === null) return null
    const header = this.list().find((note) => note.filename === filename)
    const { description, type } = header ?? { description: '', type: 'reference' as const }
    return { content: stripFrontmatter(text), description, type }
  }

  forget(id: string): { deleted: boolean; source: 'structured' | 'none' } {
    const filename = id.trim()
    if (!filename.endsWith('.md') || !this.isNoteName(filename) || this.read(filename) === null)
      return { deleted: false, source: 'none' }
    this.delete(filename)
    return { deleted: true, source: 'structured' }
  }

  // ---- remembering; each answers the file name of the note

  /** What is known word for word becomes the newest note: an agent that notes it in each run would soon see nothing else. */
  remember(text: string, tags?: string): string {
    const note: Omit<MemoryNote, 'filename'> = {
      name: nameFor(text) || 'Memory note',
      description: tags ? `Remembered note [${tags}]` : 'Remembered note',
      type: 'reference',
      content: text,
    }
    const known = this.list().find(
      ({ filename, name }) => name === note.name && stripFrontmatter(this.read(filename) ?? '') === text.trim(),
    )
    if (!known) return this.#saveNew(text, note)
    this.save({ ...note, filename: known.filename })
    return known.filename
  }

  /** The note says something else from now on, also by its name. */
  correct(filename: string, text: string): void {
    const header = this.list().find((note) => note.filename === filename)
    if (header) this.save({ ...header, name: nameFor(text) || header.name, content: text })
  }

  /** Always a new note, also when another has the name. */
  saveNamedNote(name: string, content: string, options: NoteOptions = {}): string {
    const noteName = nameOfNote(name)
    return this.#saveNew(noteName, {
      name: noteName,
      description: options.description || `Remembered note: ${cutText(redactMemorySecrets(name), 80)}`,
      type: options.type ?? 'reference',
      content: content.trim(),
    })
  }

  /** Adds those lines that the note of that name does not hold yet. An empty answer means that there was nothing to add. */
  appendNamedNote(name: string, content: string, options: NoteOptions = {}): string {
    const lines = linesOf(content)
    if (lines.length === 0) return ''
    const wanted = nameOfNote(name).toLowerCase()
    const header = this.list().find((note) => note.name.toLowerCase() === wanted)
    if (!header) return this.saveNamedNote(name, content, options)

    const body = stripFrontmatter(this.read(header.filename) ?? '')
    const known = new Set(linesOf(body))
    const added = lines.filter((line) => !known.has(line))
    if (added.length > 0) {
      const description = options.description || header.description
      const type = options.type ?? header.type
      this.save({ ...header, description, type, content: [body, ...added].join('\n') })
    }
    return header.filename
  }

  saveConversationExchange(
    userText: string,
    assistantText: string,
    { title, description, type = 'user' }: NoteOptions & { title?: string } = {},
  ): string {
    return this.#saveNew(userText || assistantText || 'conversation', {
      name: nameFor(title || userText || assistantText || 'Conversation exchange'),
      description: description ?? 'Conversation exchange',
      type,
      content: `## User\n\n${userText || '[empty]'}\n\n## Assistant\n\n${assistantText || '[empty]'}`,
    })
  }

  // ---- recalling

  /** Makes the first search as fast as the others. */
  readAhead(): Promise<void> {
    return this.#notes.readAhead()
  }

  /** Models ask with key words, which seldom stand in a note as they ask them. For a "dog name", "Rex, the dog" has to do. */
  search(query: string, limit?: number): { structured: MemoryNoteHit[] } {
    let structured = this.#notes.search(query, limit)
    if (structured.length === 0) structured = this.#notes.searchWords(query, limit)
    if (structured.length === 0) structured = this.#notes.searchAnyWord(query, limit)
    return { structured }
  }

  searchEntries(query: string, limit?: number): MemoryNoteEntry[] {
    return this.search(query, limit).structured.map(({ header, excerpt, score }) => ({
      key: header.name,
      content: excerpt,
      createdAt: header.modifiedAt,
      description: header.description,
      filename: header.filename,
      score,
    }))
  }

  /**
   * Notes that speak of the same as the query, for a model to read; empty without any. What it has before it already is left
   * out: the notes of these names, and the exchanges that began with these messages.
   */
  buildRecallContext(query: string, limit = 3, known: readonly string[] = []): string {
    const hits = this.#notes.recall(query, limit, new Set(known.map(nameFor)))
    if (hits.length === 0) return ''
    const blocks = hits.map(({ header: { filename, description, modifiedAt }, excerpt }) => {
      const day = new Date(modifiedAt).toDateString() // or "tomorrow" in it would be ours
      return `- ${filename} | ${description} | ${day}\n${excerpt}`
    })
    return `[Structured memory]\n${blocks.join('\n\n')}`
  }

  buildContextBlock(): string {
    return this.#notes.buildContextBlock()
  }

  #saveNew(text: string, note: Omit<MemoryNote, 'filename'>): string {
    const filename = this.#buildUniqueFilename(text, note.type)
    this.save({ ...note, filename })
    return filename
  }

  /** File names go to the cloud with the notes, so they must not spell a key that somebody asked to remember. */
  #buildUniqueFilename(text: string, type: MemoryNoteType): string {
    const slug = maskedBeginning(text)
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '')
      .slice(0, MAX_SLUG_LENGTH)
    const name = slug || `${type}-memory`
    let filename = `${name}.md`
    for (let number = 2; this.#notes.has(filename); number++) filename = `${name}-${number}.md`
    return filename
  }
}

/** Notes are found again by the name as it is stored. */
function nameOfNote(name: string): string {
  return nameFor(name.trim()) || 'Memory note'
}

/** The body keeps the key. */
function nameFor(text: string): string {
  return cutText(maskedBeginning(text), MAX_NAME_LENGTH)
}

/** Far more than any name takes, since half a key no longer looks like one. A picture pasted as text would take seconds. */
function maskedBeginning(text: string): string {
  return redactMemorySecrets(cutText(text, MAX_NAMING_LENGTH))
}

function linesOf(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
}
