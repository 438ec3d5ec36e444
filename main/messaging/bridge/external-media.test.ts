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
  // Joined as plain text, because `join` would fold the `..` away. The second path begins with the
  // download folder, yet resolves to `key.png` beside it.
  const media = [`${downloads}/cat.png`, `${downloads}/../key.png`, `${folder}/key.png`].map((filePath) => ({
    kind: 'image' as const,
    filePath,
  }))
  const { imageAttachments } = await prepareExternalMedia(media, {
    media: { canMake: () => false, transcription: { transcribeAudio: async () => assert.fail() } },
    creditTracker: { beginCall: () => assert.fail() },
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

test('a voice note is written down, and its price is among the costs', async () => {
  const downloads = mkdtempSync(join(tmpdir(), 'external-media-'))
  // No such file is written: the audio branch hands the path on without opening it, and the
  // transcriber here ignores it.
  const filePath = join(downloads, 'note.ogg')
  const transcript = { text: ' See you at six ', model: 'whisper-1', providerId: 'user-openai', costUsd: 0.006 }
  const booked: object[] = []
  const { transcripts } = await prepareExternalMedia([{ kind: 'audio', filePath }], {
    media: { canMake: () => true, transcription: { transcribeAudio: async () => transcript } },
    creditTracker: { beginCall: () => (entry) => booked.push(entry) },
    documentTexts: { extractFileText: async () => assert.fail() },
    pickedPaths: { grantPickedPath: () => {} },
    locateDownloads: () => downloads,
    log: () => {},
  })
  assert.deepEqual([...transcripts.values()], ['See you at six'])
  // A partial comparison, so the model and provider that are booked too need not be repeated.
  assert.partialDeepStrictEqual(booked, [{ feature: 'stt', costUsdOverride: 0.006 }])
})
