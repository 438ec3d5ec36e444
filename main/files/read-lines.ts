/*
 * Yields a file's lines while it is still being read; what remains after the last chunk comes
 * last, unless empty.
 */
import { createReadStream } from 'node:fs'
import { ByteLines } from '../byte-lines.ts'

export async function* readLines(path: string): AsyncGenerator<string, void> {
  const lines = new ByteLines()
  for await (const chunk of createReadStream(path) as AsyncIterable<Buffer>) yield* lines.add(chunk)
  const rest = lines.takeRest()
  if (rest) yield rest
}
