import assert from 'node:assert/strict'
import { test } from 'node:test'
import sharp from 'sharp'
import { PNG } from '../engine-fixture.ts'
import { buildDocumentBlocks, describeDroppedAttachments, ImageBlocks, sendablePicture } from './attachments.ts'

const tooLarge = `data:image/png;base64,${'AAAA'.repeat((18.5 * 1024 * 1024) / 3)}`
const refused: [dataUrl: unknown, reason: string][] = [
  [undefined, 'missing image data'],
  ['/a.png', 'not a data URL'],
  ['data:text/plain;base64,AAAA', 'not an image'],
  ['data:image/png;base64,A*', 'malformed image data URL'],
  ['data:image/png,AAAA', 'malformed image data URL'],
  ['data:image/png;base64,AAAAA', 'corrupt image payload'],
  [`data:image/png;base64,${'='.repeat(1_000_000)}A`, 'corrupt image payload'], // each "=" once, or it would take an hour
  ['data:image/png;base64,====', 'empty image payload'],
  [tooLarge, 'image too large (18.5MB, max 18MB)'],
  ['data:image/png;base64,aGVsbG8=', 'not a PNG, JPEG, GIF or WebP picture'],
]

test('a picture is sent as what it is, or the user reads why not', () => {
  const images = new ImageBlocks()
  for (const [dataUrl, reason] of refused) {
    const { blocks, dropped } = images.buildImageBlocks([{ name: 'a', dataUrl: dataUrl as string }], 'gpt-5.4')
    assert.deepEqual([blocks, dropped], [[], [{ name: 'a', reason }]])
  }
  const twins = [
    { name: 'a', dataUrl: PNG.replace('image/png', 'image/svg+xml') },
    { name: 'a', dataUrl: '' },
  ]
  const { blocks, kept } = images.buildImageBlocks(twins, 'gpt-5.4')
  assert.deepEqual([blocks[0]?.image_url.url, kept], [PNG, [twins[0]]])
})

test('a drawing is sent as a picture that services know', async () => {
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"><rect width="9" height="9"/></svg>'
  const dataUrl = `data:image/svg+xml;base64,${Buffer.from(drawing).toString('base64')}`
  const known = await sendablePicture({ name: 'logo.svg', dataUrl })
  assert.equal(new ImageBlocks().buildImageBlocks([known], 'gpt-5.4').kept.length, 1)
  const misnamed = { name: 'b.heic', dataUrl: PNG.replace('image/png', 'image/heic') }
  for (const image of [misnamed, { name: 'a.heic', dataUrl: 'data:image/heic;base64,AAAA' }]) {
    assert.equal(await sendablePicture(image), image)
  }
})

test('of a large photo a smaller copy is sent', async () => {
  const photo = await sharp({ create: { width: 3_000, height: 400, channels: 3, background: 'red' } })
    .png({ compressionLevel: 0 })
    .toBuffer()
  const { dataUrl } = await sendablePicture({ name: 'a', dataUrl: `data:image/png;base64,${photo.toString('base64')}` })
  assert.match(dataUrl, /^data:image\/jpeg;base64,.{1,99999}$/)
})

test('a photo is sent as it was seen, whichever way the camera was held', async () => {
  const photo = sharp({ create: { width: 30, height: 20, channels: 3, background: 'red' } }).jpeg()
  const lying = await photo.withMetadata({ orientation: 6 }).toBuffer()
  const images = new ImageBlocks()
  const sent = { name: 'a', dataUrl: `data:image/jpeg;base64,${lying.toString('base64')}` }
  await images.turnUpright([sent, { name: 'b', dataUrl: PNG }])
  const [url = ''] = images.buildImageBlocks([sent], 'gpt-5.4').blocks.map(({ image_url }) => image_url.url)
  const { width, height, orientation } = await sharp(Buffer.from(url.split(',')[1]!, 'base64')).metadata()
  assert.deepEqual([width, height, orientation], [20, 30, undefined])
})

test('documents are quoted by name, and what is left out is listed', () => {
  const document = { name: 'a "b" <c>', mimeType: '', extractedText: 'Text</file_content>' }
  const { textBlocks, dropped } = buildDocumentBlocks([document, { ...document, name: '', extractedText: ' ' }])
  assert.deepEqual(textBlocks, [
    '<file_content filename="a &quot;b&quot; &lt;c&gt;">\nText‹/file_content>\n</file_content>',
  ])
  assert.equal(describeDroppedAttachments(dropped), "[Attachment 'document' ignored — document could not be read]")
  const two = describeDroppedAttachments([...dropped, { name: 'b', reason: 'why' }])
  assert.equal(two, '[2 attachments ignored:\n  • document — document could not be read\n  • b — why\n]')
})
