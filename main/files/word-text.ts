import { readFile } from 'node:fs/promises'
import { inflateRawSync } from 'node:zlib'
import mammoth from 'mammoth'

const MAX_FILE_LENGTH = 100_000_000

export async function readWord(path: string): Promise<string> {
  const archive = await readFile(path)
  requireModestFiles(archive)
  let text = ''
  const transformDocument = (document: WordDocument) => {
    text = textOf(document, document)
    return { ...document, children: [] }
  }
  await mammoth.convertToHtml({ buffer: archive }, { transformDocument })
  return text
}

/** A small archive may unpack to more than the memory holds, whatever sizes it tells. */
function requireModestFiles(archive: Buffer) {
  let entry = archive.readUInt32LE(archive.lastIndexOf('PK\x05\x06') + 16)
  while (archive.toString('latin1', entry, entry + 4) === 'PK\x01\x02') {
    const [isPacked, length] = [archive.readUInt16LE(entry + 10) !== 0, archive.readUInt32LE(entry + 20)]
    const file = archive.readUInt32LE(entry + 42)
    const content = file + 30 + archive.readUInt16LE(file + 26) + archive.readUInt16LE(file + 28)
    if (isPacked) inflateRawSync(archive.subarray(content, content + length), { maxOutputLength: MAX_FILE_LENGTH })
    entry += 46 + [28, 30, 32].reduce((sum, field) => sum + archive.readUInt16LE(entry + field), 0)
  }
}

/** What the library makes of the parts of a document. */
type WordElement = { type: string; value?: string; checked?: boolean; commentId?: string; children?: WordElement[] }
type WordNote = { body: WordElement[] }
type WordDocument = WordElement & {
  notes: { resolve(reference: WordElement): WordNote | undefined }
  comments: (WordNote & { commentId: string; authorName?: string })[]
}

/**
 * The library's own text joins the words around a line break, so that a house number runs into the postcode below it. It also
 * leaves out which boxes are ticked, notes and comments, and which cells of a table stand in one row.
 */
function textOf(element: WordElement, document: WordDocument): string {
  const inside = (element.children ?? []).map((child) => textOf(child, document))
  const textIn = (note: WordNote | undefined) =>
    (note?.body ?? [])
      .map((part) => textOf(part, document))
      .join('')
      .trim()
  switch (element.type) {
    case 'text':
      return element.value ?? ''
    case 'tab':
      return '\t'
    case 'break':
      return '\n'
    case 'checkbox':
      return element.checked ? '☒' : '☐'
    case 'noteReference':
      return ` [${textIn(document.notes.resolve(element))}]`
    case 'commentReference': {
      const comment = document.comments.find(({ commentId }) => commentId === element.commentId)
      return ` [Comment by ${comment?.authorName || 'somebody'}: ${textIn(comment)}]`
    }
    case 'paragraph':
      return `${inside.join('')}\n\n`
    case 'tableRow':
      return `${inside.map((cell) => cell.trim().replace(/\n+/g, '\n')).join(' | ')}\n`
    case 'table':
      return `${inside.join('')}\n`
    default:
      return inside.join('')
  }
}
