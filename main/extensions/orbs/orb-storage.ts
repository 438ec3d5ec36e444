/** Values that orbs keep under a key, each in a file. */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join, sep } from 'node:path'
import { isFileName } from '../../files/is-file-name.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

const ENDING = '.json'
/** A file name may have 255 bytes, and a Japanese letter takes nine. What is longer goes on in a folder. */
const NAME_PIECES = /.{1,250}/g
/**
 * An encoded key can hold "~" but no path separator, so "~" followed by a separator occurs only
 * where a long key was split. That lets list() join the pieces again.
 */
const FOLDER_ENDING = '~'

export class OrbStorage {
  readonly #getUserDataRoot: () => string

  constructor(getUserDataRoot: () => string) {
    this.#getUserDataRoot = getUserDataRoot
  }

  // ---- what an orb keeps through its own API

  get(orbId: string, key: unknown): unknown {
    const path = this.#pathOf(orbId, key)
    // A key that is absent and a stored null both read as null.
    return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : null
  }

  set(orbId: string, key: unknown, value: unknown): { success: true } {
    // JSON.stringify gives undefined for undefined or a function; the text null keeps the file
    // readable for get().
    writeFileAtomically(this.#pathOf(orbId, key), JSON.stringify(value) ?? 'null')
    return { success: true }
  }

  delete(orbId: string, key: unknown): { success: true } {
    rmSync(this.#pathOf(orbId, key), { force: true })
    return { success: true }
  }

  list(orbId: string): { keys: string[] } {
    if (!this.has(orbId)) return { keys: [] }
    const paths = readdirSync(this.#folderOf(orbId), { recursive: true, encoding: 'utf8' })
    // Folders of long keys are listed as well, but end in "~" and drop out here.
    const names = paths.filter((path) => path.endsWith(ENDING)).map((path) => path.replaceAll(FOLDER_ENDING + sep, ''))
    return { keys: names.flatMap((name) => decode(name.slice(0, -ENDING.length)) ?? []) }
  }

  has(orbId: string): boolean {
    return existsSync(this.#folderOf(orbId))
  }

  #folderOf(orbId: string): string {
    // Encoding turns "a/b" into "a%2Fb" but leaves ".." as it is, hence the check after it.
    const name = encodeURIComponent(orbId)
    if (!isFileName(name)) throw new Error('Invalid orb path')
    return join(this.#getUserDataRoot(), 'orb-storage', name)
  }

  #pathOf(orbId: string, key: unknown): string {
    if (typeof key !== 'string' || !key) throw new Error('Storage key is required')
    // 250 characters and ".json" make the 255 that a name may have. A key of 90 Japanese letters
    // encodes to 810 characters: three folders of 250 and a file of 60.
    const pieces = encodeURIComponent(key).match(NAME_PIECES)!
    const last = pieces.pop()!
    return join(this.#folderOf(orbId), ...pieces.map((piece) => piece + FOLDER_ENDING), last + ENDING)
  }

  // ---- texts that a panel sends without the API

  getText(orbId: string, key: string): string | null {
    const path = this.#textPathOf(orbId, key)
    return existsSync(path) ? readFileSync(path, 'utf8') : null
  }

  setText(orbId: string, key: string, text: string): { success: true } {
    writeFileAtomically(this.#textPathOf(orbId, key), text)
    return { success: true }
  }

  #textPathOf(orbId: string, key: string): string {
    // The id clock and the key "last tab" give clock_last_tab.json, beside the folders of the orbs
    // and not in one, so list() and has() do not see these texts.
    const name = `${orbId}_${key}`.replace(/[^a-zA-Z0-9._-]/g, '_')
    return join(this.#getUserDataRoot(), 'orb-storage', name + ENDING)
  }
}

function decode(name: string): string | undefined {
  try {
    return decodeURIComponent(name)
  } catch {
    return undefined // somebody has put it there
  }
}
