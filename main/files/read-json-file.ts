import { readFileSync, statSync } from 'node:fs'
import { withoutMark } from './without-mark.ts'

/** What a JSON file holds. It comes from outside, so the caller checks `value`. */
export type JsonFile =
  | { ok: true; value: unknown }
  | { ok: false; reason: 'missing' }
  /** A file that is not damaged may be readable a moment later. */
  | { ok: false; reason: 'unreadable'; isDamaged: boolean; error: string }

/** The parser quotes what stands around a fault. That may be part of a key, and errors are logged. */
const QUOTED_PLACE = /, (\.{3})?".*"(\.{3})?(?= is not valid JSON$)/s

export function readJsonFile(path: string): JsonFile {
  try {
    // A named pipe or an endless file would stop the app, and a downloaded folder may hold a link to one.
    if (!statSync(path).isFile()) throw new Error('not a regular file')
    return { ok: true, value: JSON.parse(withoutMark(readFileSync(path, 'utf8'))) }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { ok: false, reason: 'missing' }
    const message = (error as Error).message.replace(QUOTED_PLACE, '')
    return { ok: false, reason: 'unreadable', isDamaged: error instanceof SyntaxError, error: message }
  }
}
