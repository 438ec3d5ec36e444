import { createReadStream } from 'node:fs'
import { TextDecoder } from 'node:util'

const MARKS: [encoding: string, mark: number[]][] = [
  ['utf-16le', [0xff, 0xfe]],
  ['utf-16be', [0xfe, 0xff]],
]

type Options = { end?: number; highWaterMark?: number; signal?: AbortSignal }

/** The text of a file, in UTF-8 unless a byte order mark says otherwise, as in what Excel calls "Unicode text". */
export async function* readTextChunks(path: string, options: Options = {}): AsyncGenerator<string, void> {
  let decoder: TextDecoder | undefined
  for await (const chunk of createReadStream(path, options) as AsyncIterable<Buffer>) {
    decoder ??= new TextDecoder(MARKS.find(([, mark]) => mark.every((byte, index) => chunk[index] === byte))?.[0])
    yield decoder.decode(chunk, { stream: true })
  }
  if (decoder) yield decoder.decode()
}
