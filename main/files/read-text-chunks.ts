import { createReadStream } from 'node:fs'
import { TextDecoder } from 'node:util'
import { encodingOf } from '../../window-bridge/text-encoding.ts'

type Options = { end?: number; highWaterMark?: number; signal?: AbortSignal }

/** The text of a file, whatever it is written in. */
export async function* readTextChunks(path: string, options: Options = {}): AsyncGenerator<string, void> {
  let decoder: TextDecoder | undefined
  for await (const chunk of createReadStream(path, options) as AsyncIterable<Buffer>) {
    const encoding = decoder ? undefined : encodingOf(chunk)
    if (encoding) decoder = new TextDecoder(encoding)
    yield decoder?.decode(chunk, { stream: true }) ?? chunk.toString('latin1') // as long as all characters are plain
  }
  if (decoder) yield decoder.decode()
}
