/**
 * Reads which tabs a running Chrome has open from the file that it keeps for its next start: after a mark and a version, one
 * record for each change, made of its length, its kind and its content.
 */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import type { PageTab } from '../observation/observation.ts'

const MARK = 'SNSS'
const HEADER_BYTES = 8
/** Length, kind and one number. */
const MIN_RECORD_BYTES = 7
const MAX_FILE_BYTES = 50_000_000

type OpenTab = { window: number; place: number; pages: Map<number, PageTab>; shown: number }
export type OpenTabs = { active: PageTab | null; tabs: PageTab[] }

/** null while no Chrome uses the profile. */
export function readChromeSession(profilePath: string): OpenTabs | null {
  if (!isInUse(profilePath)) return null
  const folder = join(profilePath, findLastUsedProfile(profilePath), 'Sessions')
  const files = readdirSync(folder).filter((name) => name.startsWith('Session_'))
  const latest = files.toSorted().at(-1)
  const content = latest ? readFileSync(join(folder, latest)) : null
  return content && content.length <= MAX_FILE_BYTES ? readOpenTabs(content) : null
}

function isInUse(profilePath: string): boolean {
  try {
    const owner = Number(/-(\d+)$/.exec(readlinkSync(join(profilePath, 'SingletonLock')))?.[1])
    return process.kill(owner, 0)
  } catch {
    return false
  }
}

function findLastUsedProfile(profilePath: string): string {
  try {
    const name: unknown = JSON.parse(readFileSync(join(profilePath, 'Local State'), 'utf8')).profile.last_used
    if (typeof name === 'string' && /^[\w ]+$/.test(name)) return name
  } catch {
    // Only those with several profiles have one.
  }
  return 'Default'
}

export function readOpenTabs(file: Buffer): OpenTabs {
  const session = new Session()
  if (file.toString('latin1', 0, MARK.length) === MARK) {
    for (let at = HEADER_BYTES; at + 2 < file.length; ) {
      const end = at + 2 + file.readUInt16LE(at)
      if (end === at + 2 || end > file.length) break // Chrome is just writing it
      if (end - at >= MIN_RECORD_BYTES) session.change(file[at + 2]!, file.subarray(at + 3, end))
      at = end
    }
  }
  return session.listTabs()
}

class Session {
  readonly #tabs = new Map<number, OpenTab>()
  /** By the number of the window. */
  readonly #shownTabs = new Map<number, number>()
  #activeWindow: number | undefined

  /** Most records begin with the number of a tab or window. */
  change(kind: number, content: Buffer) {
    const id = content.readInt32LE(0)
    const field = (position: number) => content.readInt32LE(position * 4)
    switch (kind) {
      case 0:
        this.#tab(field(1)).window = id
        break
      case 2:
        this.#tab(id).place = field(1)
        break
      case 5:
        forgetPages(this.#tab(id), field(1), Number.POSITIVE_INFINITY)
        break
      case 6: {
        const { tab, place, ...page } = readPage(content)
        this.#tab(tab).pages.set(place, page)
        break
      }
      case 7:
        this.#tab(id).shown = field(1)
        break
      case 8:
        this.#shownTabs.set(id, field(1))
        break
      case 11:
        forgetPages(this.#tab(id), 0, field(1))
        break
      case 16:
        this.#tabs.delete(id)
        break
      case 17:
        for (const [tabId, { window }] of this.#tabs) if (window === id) this.#tabs.delete(tabId)
        break
      case 20:
        this.#activeWindow = id
        break
      case 24:
        forgetPages(this.#tab(id), field(1), field(2))
        break
    }
  }

  listTabs(): OpenTabs {
    const open = [...this.#tabs.values()]
      .toSorted((one, other) => one.window - other.window || one.place - other.place)
      .flatMap(({ pages, shown, window, place }) => {
        const page = pages.get(shown) ?? [...pages.values()].at(-1)
        return page ? [{ page, window, isShown: this.#shownTabs.get(window) === place }] : []
      })
    const shown = open.filter(({ isShown }) => isShown)
    const active = shown.find(({ window }) => window === this.#activeWindow) ?? shown[0]
    return { active: active?.page ?? null, tabs: open.map(({ page }) => page) }
  }

  #tab(id: number): OpenTab {
    const tab = this.#tabs.get(id) ?? { window: 0, place: 0, pages: new Map(), shown: 0 }
    this.#tabs.set(id, tab)
    return tab
  }
}

/** Those after them move up. */
function forgetPages(tab: OpenTab, from: number, count: number) {
  const kept = [...tab.pages].filter(([place]) => place < from || place >= from + count)
  tab.pages = new Map(kept.map(([place, page]) => [place < from ? place : place - count, page]))
}

/** Each field begins at a multiple of four bytes. */
function readPage(content: Buffer) {
  let at = 4 // its own length
  const readNumber = () => {
    at += 4
    return content.readInt32LE(at - 4)
  }
  const readText = (encoding: 'utf8' | 'utf16le', bytesPerUnit: number) => {
    const length = readNumber() * bytesPerUnit
    const text = content.toString(encoding, at, at + length)
    at += Math.ceil(length / 4) * 4
    return text
  }
  const [tab, place] = [readNumber(), readNumber()]
  return { tab, place, url: readText('utf8', 1), title: readText('utf16le', 2) }
}
