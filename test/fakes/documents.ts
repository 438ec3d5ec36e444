/** The smallest documents that real readers accept. */
import { crc32, deflateRawSync } from 'node:zlib'

/**
 * Writes no cross-reference table, so a reader has to find the objects by scanning. The text goes
 * in unescaped: a closing parenthesis would end the string, which scan() makes use of.
 */
export function pdf(text: string, pageCount = 1): string {
  const page = `BT /F 9 Tf (${text}) Tj ET`
  // Objects 1 to 3 are taken, so pages start at 4: two pages give '4 0' and '5 0'. They share
  // object 3 as their content.
  const pages = Array.from({ length: pageCount }, (_, index) => `${index + 4} 0`)
  return `%PDF-1.4
1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj
2 0 obj << /Type /Pages /Kids [${pages.map((id) => `${id} R`).join(' ')}] /Count ${pageCount} >> endobj
3 0 obj << /Length ${page.length} >> stream
${page}
endstream endobj
${pages.map((id) => `${id} ${PAGE}`).join('\n')}
trailer << /Root 1 0 R >>`
}

/** As some scanners write it: no text but their name, and each page in two pictures, the upper one dark. */
export function scan(pageCount: number): string {
  // The matrix stretches a picture of two grey pixels to 99 by 50 at height y. At 8 bits a pixel,
  // the two characters are the pixel data: '!' is 33, dark, and '~' is 126, lighter.
  const strip = (y: number, grey: string) => `q 99 0 0 50 0 ${y} cm BI /W 2 /H 1 /CS /G /BPC 8 ID ${grey} EI Q`
  // The first parenthesis closes the string that pdf() opened, and the final `BT (` opens an empty
  // one for the `) Tj ET` that pdf() appends.
  return pdf(`Scanned with My Scanner) Tj ET ${strip(50, '!!')} ${strip(0, '~~')} BT (`, pageCount)
}

const PAGE = `obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] /Contents 3 0 R
  /Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >> >> endobj`

const OFFICE = 'http://schemas.openxmlformats.org'

/**
 * The text is put into the XML as it is, so it must not contain `&` or `<`.
 */
export function docx(text: string): Buffer {
  const main = `${OFFICE}/officeDocument/2006/relationships/officeDocument`
  const words = `${OFFICE}/wordprocessingml/2006/main`
  return zip({
    '_rels/.rels': `<Relationships xmlns="${OFFICE}/package/2006/relationships"><Relationship Id="r" Type="${main}" Target="document.xml"/></Relationships>`,
    'document.xml': `<w:document xmlns:w="${words}"><w:body><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:body></w:document>`,
  })
}

function zip(files: Record<string, string>): Buffer {
  const entries: Buffer[] = []
  const directory: Buffer[] = []
  let offset = 0
  for (const [path, text] of Object.entries(files)) {
    const [name, content] = [Buffer.from(path), Buffer.from(text)]
    const packed = deflateRawSync(content)
    // These 26 bytes have the same layout in an entry's own header and in the directory, so they
    // are written once and used twice. Fields left at zero include flags, time and extra length.
    const facts = Buffer.alloc(26)
    facts.writeUInt16LE(20) // the version that a reader needs
    facts.writeUInt16LE(8, 4) // deflated
    facts.writeUInt32LE(crc32(content), 10)
    facts.writeUInt32LE(packed.length, 14)
    facts.writeUInt32LE(content.length, 18)
    facts.writeUInt16LE(name.length, 22)
    const place = Buffer.alloc(14)
    place.writeUInt32LE(offset, 10)
    const entry = Buffer.concat([Buffer.from('PK\x03\x04'), facts, name, packed])
    entries.push(entry)
    directory.push(Buffer.from('PK\x01\x02\x14\0'), facts, place, name)
    // Advanced after `place` has stored where this entry starts. When the loop ends it is the
    // directory's own start, which the end record needs.
    offset += entry.length
  }
  const listed = Buffer.concat(directory)
  const end = Buffer.alloc(18)
  // The count appears twice, for this disk and for the whole archive.
  end.writeUInt16LE(entries.length, 4)
  end.writeUInt16LE(entries.length, 6)
  end.writeUInt32LE(listed.length, 8)
  end.writeUInt32LE(offset, 12)
  return Buffer.concat([...entries, listed, Buffer.from('PK\x05\x06'), end])
}
