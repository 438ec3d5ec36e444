import { constants, existsSync, type Stats } from 'node:fs'
import { access, stat } from 'node:fs/promises'

/** Refuses folders, devices and named pipes. The latter two can keep a reader waiting for ever. */
export async function requireRegularFile(path: string): Promise<Stats> {
  const file = await stat(path)
  if (!file.isFile()) throw new Error(`${path} is not a regular file`)
  return file
}

/** For a file that is written as a whole, which would get past its protection. It need not be there yet. */
export async function requireReplaceable(path: string): Promise<void> {
  if (!existsSync(path)) return
  await requireRegularFile(path)
  await access(path, constants.W_OK)
}
