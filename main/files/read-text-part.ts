import { closeSync, openSync, readSync, statSync } from 'node:fs'

/** Of one UTF-16 unit in UTF-8. */
const MAX_BYTES = 3

/** How the text of a file begins, without reading more of it. Empty for what cannot be read. */
export function readTextStart(path: string, length: number): string {
  return readPart(path, () => 0, length).slice(0, length)
}

/** How the text of a file ends, without reading more of it. Empty for what cannot be read. */
export function readTextEnd(path: string, length: number): string {
  return readPart(path, (size) => Math.max(0, size - length * MAX_BYTES), length).slice(-length)
}

function readPart(path: string, startIn: (size: number) => number, length: number): string {
  let file: number | undefined
  try {
    const stats = statSync(path)
    if (!stats.isFile()) return '' // a named pipe would keep the app waiting
    file = openSync(path, 'r')
    const start = startIn(stats.size)
    const bytes = Buffer.alloc(Math.min(length * MAX_BYTES, stats.size - start))
    return bytes.toString('utf8', 0, readSync(file, bytes, 0, bytes.length, start))
  } catch {
    return ''
  } finally {
    if (file !== undefined) closeSync(file)
  }
}
