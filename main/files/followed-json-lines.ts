/**
 * Files that grow by a line of JSON for whatever happens, such as the transcripts of agents. The pages ask for them again every
 * few seconds, and they may be very long, so of one that was read before only what was added is read.
 */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { isRecord } from '../../window-bridge/shapes.ts'
import { ByteLines } from '../byte-lines.ts'
import { parseJson } from '../parse-json.ts'

type Line = Record<string, unknown>
/** Only the lines that have these very values. */
type Fields = { [name: string]: string | undefined }
type Followed = {
  lines: Line[]
  /** The file, and how many bytes of it are in `lines`. */
  file: number
  end: number
  /** Ends with the latest look. */
  reading: Promise<void>
}

/** Those that nobody has asked for in the longest time are forgotten. */
const MAX_FOLLOWED = 8

export class FollowedJsonLines {
  /** The one that was asked for last is the last. */
  readonly #followed = new Map<string, Followed>()

  /** Rejects when there is none. */
  async read(path: string, fields: Fields = {}): Promise<Line[]> {
    const key = JSON.stringify([path, Object.entries(fields).sort()])
    const followed = this.#followed.get(key) ?? { lines: [], file: 0, end: 0, reading: Promise.resolve() }
    this.#followed.delete(key)
    this.#followed.set(key, followed)
    const [oldest] = this.#followed.keys()
    if (this.#followed.size > MAX_FOLLOWED) this.#followed.delete(oldest!)
    // One look after the other, whatever became of the one before.
    followed.reading = followed.reading.catch(() => {}).then(() => readOn(path, fields, followed))
    await followed.reading
    return followed.lines
  }
}

async function readOn(path: string, fields: Fields, followed: Followed): Promise<void> {
  const { ino: file, size } = await stat(path)
  if (file !== followed.file || size < followed.end) Object.assign(followed, { lines: [], file, end: 0 })
  if (size === followed.end) return
  const wanted = Object.entries(fields)
  // Most lines are tool calls, and reading one takes long.
  const marks = wanted.map(([, value]) => JSON.stringify(value))
  const lines = new ByteLines()
  const added: Line[] = []
  for await (const bytes of createReadStream(path, { start: followed.end, end: size - 1 }) as AsyncIterable<Buffer>) {
    for (const text of lines.add(bytes)) {
      if (!marks.every((mark) => text.includes(mark))) continue
      const line = parseJson(text)
      if (isRecord(line) && wanted.every(([field, value]) => line[field] === value)) added.push(line)
    }
  }
  followed.end = size - lines.unfinishedLength
  followed.lines = [...followed.lines, ...added]
}
