/*
 * Decodes sample bytes with the encoding chosen for them and compares the text.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { encodingOf } from './text-encoding.ts'

/**
 * The long row has 20,001 bytes, so the sample of 16,384 ends in the middle of a two-byte
 * character, which must not count as damage.
 */
const texts: [bytes: string, locale: string, text: string][] = [
  ['4dc3bc6c6c6572', 'ja-JP', 'Müller'],
  ['4dfc6c6c6572', 'de-DE', 'Müller'],
  ['4dfc6c6c6572', 'ja-JP', 'Müller'],
  ['436166e9', 'ja-JP', 'Café'],
  ['93fa967b', 'ja-JP', '日本'],
  [`b1${'93fa'.repeat(10_000)}`, 'ja-JP', `ｱ${'日'.repeat(10_000)}`],
  ['c3bcc3bcff', 'de-DE', 'üü\ufffd'],
  ['fffee900', 'de-DE', 'é'],
  ['efbbbf4e616d65', 'de-DE', 'Name'],
]
test('texts are read in what they are written in', () => {
  for (const [hex, locale, text] of texts) {
    const bytes = Buffer.from(hex, 'hex')
    assert.equal(new TextDecoder(encodingOf(bytes, locale)).decode(bytes), text)
  }
})
