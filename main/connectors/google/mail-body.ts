/** Finds the text of a mail in the tree of parts that Gmail answers. */
import { isUtf8 } from 'node:buffer'
import { isText } from '../../../window-bridge/shapes.ts'
import { mailToText } from '../../model-text/html-text.ts'
import { pageDecoder } from '../../page-decoder.ts'
import { recordOf, recordsOf, textOf } from './tool-arguments.ts'

type Part = Record<string, unknown>

/** Of a text that stands there in several forms, the plain one. */
export function readMailBody(part: Part): string {
  if (part.mimeType === 'multipart/mixed') {
    // One piece after another, as around a picture or before the footer of a mailing list.
    return recordsOf(part.parts)
      .filter((piece) => !isAttachment(piece))
      .map(readMailBody)
      .filter((text) => text.trim())
      .join('\n\n')
  }
  const parts = [...listParts(part)]
  const findText = (mimeType: string) =>
    parts
      .filter((inner) => inner.mimeType === mimeType)
      .map(readData)
      .find((text) => text.trim()) // newsletters often leave the plain form empty
  const html = findText('text/html')
  return findText('text/plain') ?? (html === undefined ? readData(part) : mailToText(html))
}

export function listAttachments(part: Part): Part[] {
  return isAttachment(part) ? [part] : recordsOf(part.parts).flatMap(listAttachments)
}

/** A mail that is attached has a text of its own. */
function isAttachment({ filename, mimeType }: Part): boolean {
  return textOf(filename) !== '' || mimeType === 'message/rfc822'
}

function* listParts(part: Part): Generator<Part> {
  yield part
  for (const inner of recordsOf(part.parts)) if (!isAttachment(inner)) yield* listParts(inner)
}

function readData(part: Part): string {
  const { data } = recordOf(part.body)
  if (!isText(data)) return ''
  const bytes = Buffer.from(data, 'base64url')
  const type = recordsOf(part.headers).find(({ name }) => textOf(name).toLowerCase() === 'content-type')
  const isJapanese = bytes.includes('\x1b$') // written in ASCII alone, like UTF-8 at first sight
  return isUtf8(bytes) && !isJapanese ? bytes.toString() : pageDecoder(bytes, textOf(type?.value)).decode(bytes)
}
