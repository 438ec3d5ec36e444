/** The beginning of what a service or a file holds: nobody knows how long that is. */
import { markCut } from './cut-text.ts'
import { extractTextOfBytes } from './files/document-text.ts'
import { readFileBytes } from './files/read-file-bytes.ts'
import { pageDecoder } from './page-decoder.ts'

const DOCUMENT = /^application\/(?:pdf|vnd\.openxmlformats-officedocument\.wordprocessingml)/i
const NO_TEXT = 'The answer is a file without plain text, which this tool cannot read.'

/** Of an answer that may be a film, or never end. Of a PDF or Word file it is the text. */
export async function readAnswerStart(response: Response, length: number, skip = 0): Promise<string> {
  const { body, headers, ok, status } = response
  const type = headers.get('content-type') ?? ''
  if (DOCUMENT.test(type)) {
    const text = (await extractTextOfBytes(await readFileBytes(response), skip + length))?.trim()
    if (!text) throw new Error(NO_TEXT)
    return readStart([text], length, skip)
  }
  const text = await readStart(decode(body ?? [], type), length, skip)
  if (!ok && !text.trim()) throw new Error(`HTTP ${status}`) // many services answer nothing, too, when all went well
  return text
}

/** A picture or a film, read as text, is rubbish that costs as much as a book. */
export function requireText(answer: string): string {
  if (answer.includes('\0')) throw new Error(NO_TEXT)
  return answer
}

async function* decode(chunks: AsyncIterable<Uint8Array> | Iterable<Uint8Array>, type: string) {
  let decoder: ReturnType<typeof pageDecoder> | undefined
  for await (const chunk of chunks) {
    decoder ??= pageDecoder(chunk, type)
    yield requireText(decoder.decode(chunk, { stream: true })) // or most of a film would be fetched first
  }
}

/** What follows, perhaps without an end, is not waited for. The first `skip` characters are left out. */
export async function readStart(
  chunks: AsyncIterable<string> | Iterable<string>,
  length: number,
  skip = 0,
): Promise<string> {
  let text = ''
  let skipped = 0
  for await (const chunk of chunks) {
    text += chunk.slice(skip - skipped)
    skipped = Math.min(skipped + chunk.length, skip)
    if (text.length > length) break
  }
  return markCut(text, length)
}
