/** The files and memories that tools have saved, as the model was told. */
import { existsSync, globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

/** Stands at the end of each file, and shows that all of it was written. */
export const END_OF_FILE = 'The end.'

type ToolResult = { success?: boolean; path?: string; saved?: boolean; entry?: { key: string; content: string } }

export class KeptByTools {
  readonly #home: string
  readonly #files = new Set<string>()
  readonly #memories = new Map<string, string>()

  constructor(home: string) {
    this.#home = home
  }

  hear(toolResult: string): void {
    const { success, path, saved, entry } = readResult(toolResult)
    if (success && path) this.#files.add(path)
    if (saved && entry) this.#memories.set(entry.key, entry.content)
  }

  /** What is missing among the latest. */
  findFaults(count: number): string[] {
    const files = [...this.#files].slice(-count).filter((path) => !isWhole(path))
    const kept = readMemories(this.#home)
    const memories = [...this.#memories].slice(-count).filter(([key, content]) => !kept.has(`${key}: ${content}`))
    return [
      ...files.map((path) => `a tool wrote ${path}, and it is not there, or not whole`),
      ...memories.map(([key]) => `a tool saved the memory ${key}, and it is not there`),
    ]
  }
}

/** The chat's own, of all accounts. No page can ask for one of them by its key. */
function readMemories(home: string): Set<string> {
  const memories = globSync(join(home, '.tarvio/users/*/memory/user.db')).flatMap((path) => {
    const db = new DatabaseSync(path, { readOnly: true })
    // The app may have been killed between making the file and making its tables. Then it has saved nothing there.
    const isBegun = db.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'memories'").get() !== undefined
    const rows = isBegun ? db.prepare('SELECT key, value FROM memories').all() : []
    db.close()
    return rows.map(({ key, value }) => `${key}: ${value}`)
  })
  return new Set(memories)
}

function isWhole(path: string): boolean {
  return existsSync(path) && readFileSync(path, 'utf8').endsWith(END_OF_FILE)
}

/** A long result is cut, and so is its JSON. */
function readResult(text: string): ToolResult {
  try {
    return JSON.parse(text) ?? {}
  } catch {
    return {}
  }
}
