import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'

const CHUNK_BYTES = 65_536
const LINE_BREAK = 0x0a

/** The lines of a file, the last one first. Reads no more of it than is asked for. */
export function* readLinesFromEnd(path: string): Generator<string, void> {
  const file = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK) // a named pipe would keep the app waiting
  try {
    const stats = fstatSync(file)
    let unfinished: Buffer[] = [] // of a line whose start has not come
    let position = stats.isFile() ? stats.size : 0
    while (position > 0) {
      const length = Math.min(CHUNK_BYTES, position)
      position -= length
      const chunk = Buffer.alloc(length)
      readSync(file, chunk, 0, length, position)
      let end = length
      for (
        let at = chunk.lastIndexOf(LINE_BREAK);
        at !== -1;
        at = at > 0 ? chunk.lastIndexOf(LINE_BREAK, at - 1) : -1
      ) {
        yield Buffer.concat([chunk.subarray(at + 1, end), ...unfinished]).toString()
        unfinished = []
        end = at
      }
      unfinished.unshift(chunk.subarray(0, end))
    }
    if (unfinished.length > 0) yield Buffer.concat(unfinished).toString()
  } finally {
    closeSync(file)
  }
}
