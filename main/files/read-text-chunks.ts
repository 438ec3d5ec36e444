import { createReadStream } from 'node:fs'
import { TextDecoder } from 'node:util'
import { countPlainBytes, encodingOf } from '../../window-bridge/text-encoding.ts'

type Options = { end?: number; highWaterMark?: number; signal?: AbortSignal }

const MAX_CHARACTER_BYTES = 4

/** The text of a file, whatever it is written in. */
export async function* readTextChunks(path: string, options: Options = {}): AsyncGenerator<string, void> {
  let decoder: TextDecoder | undefined
  const decode = (bytes: Uint8Array) => {
    const encoding = decoder ? undefined : encodingOf(bytes)
    if (encoding) decoder = new TextDecoder(encoding)
    return decoder?.decode(bytes, { stream: true }) ?? Buffer.from(bytes).toString('latin1') // as long as all characters are plain
  }
  let cut: Uint8Array = Buffer.alloc(0)
  for await (const read of createReadStream(path, options) as AsyncIterable<Buffer>) {
    const chunk = Buffer.concat([cut, read])
    // A part of the first character that is not plain would tell a wrong encoding.
    const plain = decoder ? 0 : countPlainBytes(chunk)
    const end = !decoder && chunk.length - plain < MAX_CHARACTER_BYTES ? plain : chunk.length
    cut = chunk.subarray(end)
    yield decode(chunk.subarray(0, end))
  }
  yield decode(cut)
  if (decoder) yield decoder.decode()
}
