/*
 * Calls the media tools through a test toolbox in which the provider's answers are faked. The
 * tests pin down which files an agent may hand over: those of its working folder, and recordings
 * from the user even where the tool is denied.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { json } from '../../../../test/fakes/outside.ts'
import { createTestToolbox } from '../toolbox-fixture.ts'
import { createMediaTools } from './media-tools.ts'

test('an agent edits the pictures of its own folder, named as its other files', async (t) => {
  const { caller, services, outside, getSetting } = await createTestToolbox(t)
  // Nothing counts as sent, so access to the picture rests on its folder alone.
  const call = caller(createMediaTools({ ...services, wasSent: () => false }))
  outside.on('POST api.openai.com/v1/images/edits', json({ data: [{ b64_json: 'AAAA' }] }))
  writeFileSync(join(getSetting().currentCwd, 'rose.png'), 'a rose')
  const edit = (image_path: string) => call('image_edit', { image_path, prompt: 'Blue' })
  assert.match(await edit('rose.png'), /^Edited 1 image via \S+\nFiles:\n\/.*-blue\.png$/)
  assert.equal(await edit('/etc/rose.png'), 'Error: Image path is outside the allowed directories.')
  assert.equal(await edit(''), 'Error: Missing image path.')
})

test('an agent that may hear no recordings hears those that the user has sent it', async (t) => {
  const { caller, services, outside, getSetting } = await createTestToolbox(t)
  const { currentCwd, parts } = getSetting()
  // Only the full path counts as sent, while the call names the bare file, so the tool must
  // resolve the name before it asks.
  const call = caller(createMediaTools({ ...services, wasSent: (path) => path === join(currentCwd, 'sent.mp3') }))
  outside.on('POST api.openai.com/v1/audio/transcriptions', json({ text: 'Hello' }))
  for (const name of ['sent.mp3', 'own.mp3']) writeFileSync(join(currentCwd, name), 'a voice')
  // Both recordings lie in the same folder; only having been sent tells them apart.
  parts.agent.config.tools.deny = ['audio_transcribe']
  assert.equal(await call('audio_transcribe', { audio_path: 'sent.mp3' }), 'Hello')
  assert.match(await call('audio_transcribe', { audio_path: 'own.mp3' }), /only the files that the user has sent/)
})
