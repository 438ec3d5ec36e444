/** What the main chat remembered before it kept notes: one file of entries, the newest first. */
import { randomUUID } from 'node:crypto'
import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { isText, isTime, recordOf } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

/**
 * When there are more, the oldest are dropped.
 */
const MAX_ENTRIES = 500
const MAX_KEY_LENGTH = 120
const MAX_HITS = 8

export type LegacyMemoryEntry = { id: string; key: string; content: string; createdAt: number }
type Memory = Omit<LegacyMemoryEntry, 'id'>

export class LegacyMemoryFile {
  readonly #path: string
  readonly #now: () => number

  constructor({ root, now }: { root: string; now: () => number }) {
    this.#path = join(root, 'memory.json')
    this.#now = now
  }

  /**
   * The key becomes a single line before it is cut, so spaces that fall away do not count towards
   * its length. The new entry goes to the front, which keeps the file newest first.
   */
  appendMemory(key: string, content: string): Memory {
    const name = cutText(oneLine(key), MAX_KEY_LENGTH)
    const entry = { id: randomUUID(), key: name, content: content.trim(), createdAt: this.#now() }
    const entries = [entry, ...this.readMemoryEntries()].slice(0, MAX_ENTRIES)
    writeFileAtomically(this.#path, JSON.stringify(entries, null, 2))
    return withoutId(entry)
  }

  searchMemory(query: string): Memory[] {
    const wanted = oneLine(query).toLowerCase()
    // Every text includes '', so a blank query would otherwise match all entries.
    if (!wanted) return []
    // The line break keeps a match from running from the key into the content, since `wanted`
    // holds none.
    const hits = this.readMemoryEntries().filter(({ key, content }) =>
      `${key}\n${content}`.toLowerCase().includes(wanted),
    )
    return hits.slice(0, MAX_HITS).map(withoutId)
  }

  /** Oldest first. */
  listLegacyMemoryEntries(): Memory[] {
    return this.readMemoryEntries().map(withoutId).reverse()
  }

  /** False when there was no file to put away. */
  archiveLegacyMemoryEntries(): boolean {
    if (!existsSync(this.#path)) return false
    try {
      // `memory.json` becomes `memory.legacy-migrated.json`, and from then on the entries read as
      // empty. If renaming fails, the result is false too, and the entries stay where they were.
      renameSync(this.#path, this.#path.replace(/\.json$/, '.legacy-migrated.json'))
      return true
    } catch {
      return false
    }
  }

  /** Empty when the file is missing or damaged. */
  readMemoryEntries(): LegacyMemoryEntry[] {
    const file = readJsonFile(this.#path)
    // Entries are checked one by one, so a malformed one is left out without costing the others.
    return file.ok && Array.isArray(file.value) ? file.value.filter(isEntry) : []
  }
}

const isEntry = recordOf<LegacyMemoryEntry>({ id: isText, key: isText, content: isText, createdAt: isTime })

function withoutId({ key, content, createdAt }: LegacyMemoryEntry): Memory {
  return { key, content, createdAt }
}

function oneLine(text: string): string {
  // Turns each run of control characters and white space into one space: ' Dog\n' becomes 'Dog'.
  return text.replace(/[\p{Cc}\s]+/gu, ' ').trim()
}
