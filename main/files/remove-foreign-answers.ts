import { closeSync, openSync, readdirSync, readFileSync, readSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { parseJson } from '../parse-json.ts'

/**
 * A proxy may have answered in place of the host of the models, with a page of its own. The runtime keeps whatever comes, and the
 * model would never load again.
 */
export function removeForeignAnswers(modelsFolder: string): void {
  try {
    for (const entry of readdirSync(modelsFolder, { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath, entry.name)
      if (entry.isFile() && isForeign(path)) rmSync(path)
    }
  } catch {
    // Nothing has been fetched yet, or another thread is at it.
  }
}

function isForeign(path: string): boolean {
  if (path.endsWith('.json')) return parseJson(readFileSync(path, 'utf8')) === undefined
  return path.endsWith('.onnx') && readFirstByte(path) === '<'
}

function readFirstByte(path: string): string {
  const file = openSync(path, 'r')
  const byte = Buffer.alloc(1)
  try {
    return byte.toString('latin1', 0, readSync(file, byte))
  } finally {
    closeSync(file)
  }
}
