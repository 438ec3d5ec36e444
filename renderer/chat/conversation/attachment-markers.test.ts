import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseAttachmentMarkers } from '../../../window-bridge/attachment-markers.ts'
import { repairModelText } from '../../kit/markdown/repair-model-text.ts'

const markers = [
  {
    marker: '/tmp/shot.png caption="Your screen"',
    read: { kind: 'image', path: '/tmp/shot.png', caption: 'Your screen' },
  },
  {
    marker: '"/Users/x/My Report.pdf" filename="Report 1.pdf"',
    read: { kind: 'document', path: '/Users/x/My Report.pdf', filename: 'Report 1.pdf' },
  },
  { marker: '/a.png kind=Video caption=short', read: { kind: 'video', path: '/a.png', caption: 'short' } },
  { marker: '/a.MP3 kind=picture', read: { kind: 'audio', path: '/a.MP3' } },
]
for (const { marker, read } of markers) {
  test(`an attachment is read from ${marker}`, () => {
    const { cleanText, attachments } = parseAttachmentMarkers(
      repairModelText(`One\n\n[tarvio-attach: ${marker}]\n\nTwo`),
    )
    assert.equal(cleanText, 'One\n\nTwo')
    assert.partialDeepStrictEqual(attachments, [read])
  })
}

test('a marker without a path leaves nothing', () => {
  assert.deepEqual(parseAttachmentMarkers('a [tarvio-attach: "/x] b'), { cleanText: 'a  b', attachments: [] })
})
