import { open, stat } from 'node:fs/promises'
import { BINARY_FILE_ERROR, looksBinary, PROBE_BYTES } from '../../../window-bridge/binary-text.ts'
import type { ChannelFileText } from '../../../window-bridge/channel-files.ts'
import { cutText } from '../../cut-text.ts'
import { extractDocumentText } from '../../files/document-text.ts'
import { requireRegularFile } from './file-facts.ts'

const DEFAULT_READ_BYTES = 65_536
const MAX_READ_BYTES = 1_048_576

/** Reads no more of the file than is asked for. Throws what to tell the member. */
export async function readFileText(path: string, maxBytes: unknown): Promise<ChannelFileText> {
  const size = await requireFileSize(path)
  const length = lengthToRead(maxBytes)
  const bytes = await readStart(path, Math.max(length, PROBE_BYTES))
  if (looksBinary(bytes.subarray(0, PROBE_BYTES))) throw new Error(BINARY_FILE_ERROR)
  const truncated = size > length
  return { content: decode(bytes.subarray(0, length), truncated), truncated, size }
}

/** The text of a PDF or Word file, for those who can't open it. */
export async function readDocument(path: string, maxBytes: unknown): Promise<ChannelFileText> {
  await requireFileSize(path)
  const text = await extractDocumentText(path)
  const content = cutText(text, lengthToRead(maxBytes))
  return { content: content || '(no text extracted)', truncated: content.length < text.length, size: text.length }
}

function lengthToRead(maxBytes: unknown): number {
  const readBytes = Number.isFinite(maxBytes) ? Math.floor(maxBytes as number) : DEFAULT_READ_BYTES
  return Math.min(Math.max(readBytes, 1), MAX_READ_BYTES)
}

async function requireFileSize(path: string): Promise<number> {
  const stats = await stat(path).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ENOENT' ? new Error('File is missing on disk.') : error
  })
  requireRegularFile(stats)
  return stats.size
}

async function readStart(path: string, length: number): Promise<Buffer> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/** Whoever reads a text may write it back, so nothing in it is replaced. A character that was cut is left out. */
function decode(bytes: Uint8Array, isCut: boolean): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes, { stream: isCut })
  } catch {
    throw new Error('File could not be decoded as UTF-8.')
  }
}
