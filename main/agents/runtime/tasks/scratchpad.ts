import { createHash } from 'node:crypto'
import { lstatSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isFileName } from '../../../files/is-file-name.ts'

const PRIVATE_FOLDER = 0o700
const MAX_NAME_BYTES = 255

/** A folder that those share who work on a task. An id from outside may name no other one: then a hash of it does. */
export function createScratchpad(taskId: string): string {
  const isName = isFileName(taskId) && Buffer.byteLength(taskId) <= MAX_NAME_BYTES
  const path = join(ensureRoot(), isName ? taskId : createHash('sha256').update(taskId).digest('hex'))
  restoreScratchpad(path)
  return path
}

/** The system empties its folder for temporary files, and other users of the computer must not read the new one either. */
export function restoreScratchpad(path: string): void {
  mkdirSync(path, { recursive: true, mode: PRIVATE_FOLDER })
}

/** Where all users of a computer share the temporary folder, somebody else may have been first. */
function ensureRoot(): string {
  const shared = join(tmpdir(), 'tarvio-scratchpad')
  const root = [shared, `${shared}-${process.getuid?.()}`].find(isOwnFolder)
  if (!root) throw new Error(`The folder ${shared} belongs to another user of this computer`)
  return root
}

function isOwnFolder(path: string): boolean {
  const existing = lstatSync(path, { throwIfNoEntry: false })
  if (!existing) mkdirSync(path, { recursive: true, mode: PRIVATE_FOLDER })
  return !existing || !process.getuid || existing.uid === process.getuid()
}
