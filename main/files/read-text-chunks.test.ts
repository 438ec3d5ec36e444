/*
 * Writes short texts in UTF-8 or Latin-1 and checks that the chunks of readTextChunks, joined,
 * give back the same text.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { readTextChunks } from './read-text-chunks.ts'

test('a text reads as it was written, wherever it is cut on the way', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-text-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'text.txt')
  const texts: [text: string, encoding: BufferEncoding][] = [
    ['Price: 5 €', 'utf8'],
    ['Price: 5 € 🌷 for Zoë', 'utf8'],
    ['Voilà', 'latin1'],
    ['Zoë met Chloë', 'latin1'],
    ['Price', 'utf8'],
  ]
  for (const [text, encoding] of texts) {
    writeFileSync(path, text, encoding)
    // At 1 each byte is read alone: the three bytes of € come in three reads and decode rightly
    // only if they are held back until they are together.
    for (let highWaterMark = 1; highWaterMark <= text.length; highWaterMark++) {
      assert.equal((await Array.fromAsync(readTextChunks(path, { highWaterMark }))).join(''), text)
    }
  }
})
