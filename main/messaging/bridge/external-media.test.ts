import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { prepareExternalMedia } from './external-media.ts'

test('reads only what lies in the folder of downloads', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'external-media-'))
  const downloads = join(folder, 'downloads')
  mkdirSync(downloads)
  writeFileSync(join(downloads, 'cat.png'), 'cat')
  writeFileSync(join(folder, 'key.png'), 'key')
  const media = [`${downloads}/cat.png`, `${downloads}/../key.png`, `${folder}/key.png`].map((filePath) => ({
    kind: 'image' as const,
    filePath,
  }))
  const { imageAttachments } = await prepareExternalMedia(media, {
    media: { canMake: () => false, transcription: { transcribeAudio: async () => assert.fail() } },
    documentTexts: { extractFileText: async () => assert.fail() },
    pickedPaths: { grantPickedPath: () => {} },
    locateDownloads: () => downloads,
    log: () => {},
  })
  assert.deepEqual(
    imageAttachments.map(({ name }) => name),
    ['cat.png'],
  )
})
