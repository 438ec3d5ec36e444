import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'

/** Refuses folders, devices and named pipes. The latter two can keep a reader waiting for ever. */
export async function requireRegularFile(path: string): Promise<Stats> {
  const file = await stat(path)
  if (!file.isFile()) throw new Error(`${path} is not a regular file`)
  return file
}
