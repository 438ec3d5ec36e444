import { threadAnswer } from '../thread-answer.ts'
import { requireRegularFile } from './regular-file.ts'

const TIMEOUT_MS = 15_000
const MAX_BYTES = 300_000_000
const MAX_MEMORY_MB = 2_000

export type Document = { kind: 'pdf' | 'docx'; path: string }

/** The text of the first 20 pages; empty for a file that holds only pictures. */
export function extractPdfText(path: string): Promise<string> {
  return extractText({ kind: 'pdf', path })
}

export function extractDocxText(path: string): Promise<string> {
  return extractText({ kind: 'docx', path })
}

/** Reads in a thread of its own, which can be stopped: a broken file may keep the reader busy for ever. */
async function extractText(document: Document): Promise<string> {
  const { size } = await requireRegularFile(document.path)
  if (size > MAX_BYTES) throw new Error(`${document.path} is too large to be read`)
  const signal = AbortSignal.timeout(TIMEOUT_MS)
  const options = { workerData: document, resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB } }
  try {
    return await threadAnswer(new URL('./document-text-thread.ts', import.meta.url), options, signal)
  } catch (error) {
    throw signal.aborted ? new Error(`Reading took longer than ${TIMEOUT_MS / 1000} seconds`) : error
  }
}
