/*
 * Reads a file that an answer names into the bytes a connector sends, once its path and size have
 * passed the checks.
 */
import { readFile } from 'node:fs/promises'
import { basename, isAbsolute } from 'node:path'
import type { MarkedAttachment } from '../../window-bridge/attachment-markers.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { findWrittenName } from '../files/find-written-name.ts'
import { MAX_FILE_BYTES } from '../files/read-file-bytes.ts'
import { requireRegularFile } from '../files/regular-file.ts'
import { FinalError, type OutgoingFile } from './connector.ts'

/** Models may name files that they have never written. */
export async function readOutgoingFile(attachment: MarkedAttachment): Promise<OutgoingFile> {
  const { kind, caption = '' } = attachment
  const path = findWrittenName(attachment.path)
  try {
    if (!isAbsolute(path)) throw new Error(`${path} is not an absolute path`)
    const { size } = await requireRegularFile(path)
    if (size > MAX_FILE_BYTES) throw new Error(`${path} is larger than 50 MB`)
    return { kind, caption, name: nameOfFile(attachment), bytes: await readFile(path) }
  } catch (error) {
    // Every failure here becomes final, so the conversation gets a notice in place of the file; a
    // plain error would make #send try the same path again and again.
    throw new FinalError(errorMessage(error))
  }
}

/**
 * An empty filename also falls back to the path as the marker gives it: /tmp/a.pdf becomes a.pdf.
 */
export function nameOfFile({ path, filename }: MarkedAttachment): string {
  return filename || basename(path)
}
