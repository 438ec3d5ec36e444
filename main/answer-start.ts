/** The beginning of what a service or a file holds: nobody knows how long that is. */
import { markCut } from './cut-text.ts'
import { pageDecoder } from './page-decoder.ts'

/** Of an answer that may be a film, or never end. */
export async function readAnswerStart({ body, headers, ok, status }: Response, length: number): Promise<string> {
  const text = await readStart(decode(body ?? [], headers.get('content-type') ?? ''), length)
  if (!ok && !text.trim()) throw new Error(`HTTP ${status}`) // many services answer nothing, too, when all went well
  return requireText(text)
}

/** A picture or a PDF file, read as text, is rubbish that costs as much as a book. */
export function requireText(answer: string): string {
  if (answer.includes('\0')) throw new Error('The answer is a file without plain text, which this tool cannot read.')
  return answer
}

async function* decode(chunks: AsyncIterable<Uint8Array> | Iterable<Uint8Array>, type: string) {
  let decoder: ReturnType<typeof pageDecoder> | undefined
  for await (const chunk of chunks) {
    decoder ??= pageDecoder(chunk, type)
    yield decoder.decode(chunk, { stream: true })
  }
}

/** What follows, perhaps without an end, is not waited for. */
export async function readStart(chunks: AsyncIterable<string> | Iterable<string>, length: number): Promise<string> {
  let text = ''
  for await (const chunk of chunks) {
    text += chunk
    if (text.length > length) break
  }
  return markCut(text, length)
}
