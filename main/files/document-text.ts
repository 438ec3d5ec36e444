import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { threadAnswer } from '../thread-answer.ts'
import type { Reading } from './document-text-thread.ts'
import { requireRegularFile } from './regular-file.ts'
import type { ScannedPages } from './scanned-pages.ts'

const TIMEOUT_MS = 15_000
const MAX_BYTES = 300_000_000
const MAX_MEMORY_MB = 2_000

export function isDocument(path: string): boolean {
  return /\.(pdf|docx)$/i.test(path)
}

/** Empty for a PDF file that holds only pictures; of a long one, pages are read until there are `enough` characters. */
export function extractDocumentText(path: string, enough = Infinity): Promise<string> {
  return read({ path, wanted: 'text', enough })
}

/** For a PDF file without text, with what to tell a model of them. Empty for any other file. */
export async function readScannedPages(path: string): Promise<{ note?: string; pages: string[] }> {
  if (!/\.pdf$/i.test(path)) return { pages: [] }
  const { pages, pageCount } = await read<ScannedPages>({ path, wanted: 'pictures' })
  if (pages.length === 0) return { pages }
  return { note: `It holds only pictures. You are shown ${pages.length} of ${pageCount} pages, from the first.`, pages }
}

/** In a thread of its own, which can be stopped: a broken file may keep the reader busy for ever. */
async function read<Answer>(reading: Reading): Promise<Answer> {
  const { path } = reading
  const { size } = await requireRegularFile(path)
  if (size > MAX_BYTES) throw new Error(`${path} is too large to be read`)
  const signal = AbortSignal.timeout(TIMEOUT_MS)
  const options = { workerData: reading, resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB } }
  try {
    return await threadAnswer(new URL('./document-text-thread.ts', import.meta.url), options, signal)
  } catch (error) {
    throw signal.aborted ? new Error(`Reading took longer than ${TIMEOUT_MS / 1000} seconds`) : error
  }
}

/** Of a file that has just come, such as one of a mail; null for one that is neither PDF nor Word. */
export async function extractTextOfBytes(bytes: Buffer, enough?: number): Promise<string | null> {
  const type = { '%PDF': 'pdf', 'PK\x03\x04': 'docx' }[bytes.toString('latin1', 0, 4)]
  if (!type) return null
  const folder = await mkdtemp(join(tmpdir(), 'tarvio-document-'))
  try {
    const path = join(folder, `file.${type}`)
    await writeFile(path, bytes)
    return await extractDocumentText(path, enough)
  } finally {
    await rm(folder, { recursive: true })
  }
}
