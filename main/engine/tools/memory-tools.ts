import { markCut } from '../../cut-text.ts'
import {
  type FileMemory,
  type MemoryNoteEntry,
  type OrganisationMemories,
  splitFrontmatter,
} from '../../memory/index.ts'
import type { ChatMemory } from '../chat-memory.ts'
import { contentOf, textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'

const MAX_ENTRIES = 8
const MAX_PAGES = 4
/** Of all texts: a longer answer would be cut, and the best note with it. */
const MAX_LENGTH = 7_000
const MIN_PAGE_LENGTH = 200

/** Both belong to whichever account is signed in when a tool is called. */
export function createMemoryTools(
  memory: Pick<ChatMemory, 'mainChatMemory' | 'userMemory'>,
  organisationMemories: Pick<OrganisationMemories, 'memoryService'>,
) {
  return {
    async memory_read(args) {
      const query = textOf(args['query']).trim()
      if (!query) return { entries: [], message: 'Missing memory query.' }
      const notes = showWhole(memory.mainChatMemory.searchEntries(query, MAX_ENTRIES), memory.mainChatMemory)
      const room = notes.reduce((rest, { content }) => rest - content.length, MAX_LENGTH)
      const found = [...notes, ...(await findPages(query, organisationMemories, room))]
      // Models misread milliseconds, and of two notes that disagree the newer one holds.
      const entries = found.map((entry) => ({ ...entry, createdAt: new Date(entry.createdAt).toString() }))
      return entries.length > 0 ? { query, entries } : { query, entries, message: 'No matching memories found.' }
    },

    /** Kept twice: as a note, and as a fact about the user. */
    async memory_write(args) {
      const key = textOf(args['key']).trim()
      const content = contentOf(args['content']).trim()
      if (!key || !content) return { saved: false, message: 'Both key and content are required.' }
      const note = { description: 'Saved from main chat memory_write', type: 'reference' as const }
      const filename = memory.mainChatMemory.saveNamedNote(key, content, note)
      memory.userMemory.set('user', 'user', key, content, { createdBy: 'main-chat' })
      return { saved: true, entry: { source: 'structured', key, content, createdAt: Date.now(), filename } }
    },
  } satisfies ToolExecutors
}

/** Of the user's memories as the map shows them. They write and correct them there. */
async function findPages(query: string, { memoryService }: Pick<OrganisationMemories, 'memoryService'>, room: number) {
  const options = { scope: 'user', scopeId: 'user', limit: MAX_PAGES, semantic: true } as const
  const found = await memoryService.search(query, options)
  return found.map(({ entry: { key, value, updatedAt } }) => ({
    key,
    content: markCut(value, Math.max(MIN_PAGE_LENGTH, room / found.length)),
    createdAt: updatedAt,
  }))
}

/** The best notes, as far as there is room. Of the others the words around those that were searched have to do. */
function showWhole(entries: MemoryNoteEntry[], notes: Pick<FileMemory, 'read'>): MemoryNoteEntry[] {
  let room = MAX_LENGTH
  return entries.map((entry, index) => {
    const text = splitFrontmatter(notes.read(entry.filename) ?? '').body.trim()
    if (index > 0 && text.length > room) return entry
    room -= text.length
    return { ...entry, content: markCut(text, MAX_LENGTH) }
  })
}
