import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'

/** What a chooser shows of a folder. */
export type FolderView = {
  folder: string
  /** The folder and all above it, outermost first. */
  trail: { name: string; folder: string }[]
  entries: (Entry & { size: number; modifiedAt: number })[]
  /** How many more there are than shown. */
  more: number
  /** Why the folder could not be read; its trail still leads out of it. */
  error: string | null
}
type Entry = { name: string; path: string; isFolder: boolean }

export type Wanted = {
  /** A part of the name, in any letter case. */
  name: string
  hidden: boolean
  /** Only files with one of these; folders always show. null: only folders. */
  extensions: string[] | null
}

const MAX_ENTRIES = 1_000
const ANY_EXTENSION = '*'
const ERRORS: Record<string, string> = {
  EACCES: 'You do not have permission to open this folder.',
  EPERM: 'The system does not let Tarvio open this folder.',
  ENOENT: 'This folder no longer exists.',
  ENOTDIR: 'This is not a folder.',
}

export async function viewFolder(folder: string, wanted: Wanted): Promise<FolderView> {
  const view: FolderView = { folder, trail: trailTo(folder), entries: [], more: 0, error: null }
  try {
    const named = (await readdir(folder, { withFileTypes: true })).filter(({ name }) => hasWantedName(name, wanted))
    const entries = (await Promise.all(named.map(toEntry))).filter((entry) => entry !== null)
    const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
    const sorted = entries
      .filter((entry) => entry.isFolder || hasWantedExtension(entry.name, wanted))
      .sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || names.compare(one.name, other.name))
    view.entries = await Promise.all(sorted.slice(0, MAX_ENTRIES).map(addDetails))
    view.more = sorted.length - view.entries.length
  } catch (error) {
    const { code = '', message } = error as NodeJS.ErrnoException
    view.error = ERRORS[code] ?? `This folder cannot be opened: ${message}`
  }
  return view
}

function trailTo(folder: string): FolderView['trail'] {
  const above = dirname(folder)
  return [...(above === folder ? [] : trailTo(above)), { name: basename(folder) || folder, folder }]
}

function hasWantedName(name: string, wanted: Wanted): boolean {
  return (wanted.hidden || !name.startsWith('.')) && comparable(name).includes(comparable(wanted.name))
}

/** A Mac writes "ü" as two characters, and names keep them when they are copied. */
function comparable(name: string): string {
  return name.normalize().toLowerCase()
}

function hasWantedExtension(name: string, { extensions }: Wanted): boolean {
  return (extensions ?? []).some(
    (extension) => extension === ANY_EXTENSION || name.toLowerCase().endsWith(`.${extension.toLowerCase()}`),
  )
}

/** null: neither a file nor a folder, such as a device. A link counts as what it leads to. */
async function toEntry(found: Dirent): Promise<Entry | null> {
  const path = join(found.parentPath, found.name)
  const kind = found.isSymbolicLink() ? await stat(path).catch(() => null) : found
  return kind?.isFile() || kind?.isDirectory() ? { name: found.name, path, isFolder: kind.isDirectory() } : null
}

async function addDetails(entry: Entry) {
  const details = await stat(entry.path).catch(() => null) // removed meanwhile
  return { ...entry, size: details?.size ?? 0, modifiedAt: details?.mtimeMs ?? 0 }
}
