/*
 * Checks that an address in an answer finds a picture by its whole path or the end of it, and that
 * a picture found this way is not listed a second time.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ToolMedia } from '../../state/session-tab.ts'
import { findNamedMedia, withoutNamedMedia } from './named-media.ts'

const chart: ToolMedia = {
  id: '1',
  type: 'image',
  name: 'grün.png',
  path: '/home/ada/My charts (1)/grün.png',
  mimeType: 'image/png',
}

/**
 * Only whole segments of the path count, so "n.png" does not match "grün.png". "/" leaves an empty
 * name, and "100%.png" cannot be decoded and is compared as written.
 */
const addresses = {
  '/home/ada/My charts (1)/grün.png': true,
  'file:///home/ada/My%20charts%20(1)/gr%C3%BCn.png': true,
  'sandbox:/home/ada/My charts (1)/grün.png': true,
  './grün.png': true,
  '~/grün.png': true,
  'https://example.com/grün.png': false,
  'n.png': false,
  '/': false,
  '100%.png': false,
}
for (const [address, isShown] of Object.entries(addresses)) {
  test(`an answer with the picture ${address} shows ${isShown ? 'the one that was made, once' : 'another one'}`, () => {
    assert.equal(findNamedMedia([chart], address), isShown ? chart : undefined)
    // The Markdown picture and the attachment marker have to lead to the same result.
    for (const answer of [`So:\n\n![A chart](${address})`, `So: [tarvio-attach: "${address}" caption="A chart"]`]) {
      assert.deepEqual(withoutNamedMedia([chart], answer), isShown ? [] : [chart])
    }
  })
}
