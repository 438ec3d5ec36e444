import { randomUUID } from 'node:crypto'
import {
  chmodSync,
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writevSync,
} from 'node:fs'
import { rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { removeLeftovers } from './remove-leftovers.ts'

const TEMPORARY_NAME = /\.(\d+)-[0-9a-f-]{36}\.tmp$/
const tidiedFolders = new Set<string>()

/**
 * Writes a file whole or not at all: after a crash or on a full disk the earlier content still stands. Creates missing
 * folders. Without a `mode` an existing file keeps its own. Many pieces need not be joined before, which takes longer than
 * writing them.
 */
export function writeFileAtomically(path: string, content: string | Uint8Array | Uint8Array[], mode?: number): void {
  const { target, temporary, options, keepMode } = prepareWrite(path, mode)
  try {
    if (Array.isArray(content)) writePieces(temporary, content, options.mode)
    else writeFileSync(temporary, content, options)
    keepMode()
    renameSync(temporary, target)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

function writePieces(path: string, pieces: Uint8Array[], mode: number) {
  const file = openSync(path, 'w', mode)
  try {
    const written = pieces.length > 0 ? writevSync(file, pieces) : 0
    if (written < pieces.reduce((size, piece) => size + piece.length, 0)) throw new Error('The disk is full')
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

/** The same for files of any size: the app goes on meanwhile. */
export async function writeLargeFileAtomically(path: string, content: string | Uint8Array): Promise<void> {
  const { target, temporary, options, keepMode } = prepareWrite(path)
  try {
    await writeFile(temporary, content, options)
    keepMode()
    await rename(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

function prepareWrite(path: string, mode?: number) {
  const existing = statSync(path, { throwIfNoEntry: false })
  const target = existing ? realpathSync(path) : path // a file that the user linked elsewhere stays a link
  const name = basename(target).slice(0, 60) // a name may have 255 bytes, and some letters take three
  const temporary = join(dirname(target), `${name}.${process.pid}-${randomUUID()}.tmp`)
  mkdirSync(dirname(target), { recursive: true })
  tidyOnce(dirname(target))
  const existingMode = existing && mode === undefined ? existing.mode & 0o777 : undefined
  // A new file gets no more than the umask allows, but others of a project may have been allowed to write the old one.
  const keepMode = () => {
    if (existingMode === undefined) return
    try {
      chmodSync(temporary, existingMode)
    } catch {
      // Some network drives take no modes. Nobody gets more access than before.
    }
  }
  return { target, temporary, options: { mode: mode ?? existingMode ?? 0o666, flush: true }, keepMode }
}

/** Whether a file of this name is only there until it takes the place of another. */
export function isTemporaryFile(name: string): boolean {
  return TEMPORARY_NAME.test(name)
}

/** Of the file whose place this one takes. */
export function finalName(name: string): string {
  return name.replace(TEMPORARY_NAME, '')
}

function tidyOnce(folder: string) {
  if (tidiedFolders.has(folder)) return
  tidiedFolders.add(folder)
  removeLeftovers(folder, TEMPORARY_NAME)
}
