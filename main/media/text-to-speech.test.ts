import assert from 'node:assert/strict'
import { afterEach, beforeEach, test } from 'node:test'
import { json, startOutside } from '../../test/fakes/outside.ts'
import { textToSpeech } from './text-to-speech.ts'

const ROUTE = 'POST texttospeech.googleapis.com/v1/text:synthesize'
let outside: Awaited<ReturnType<typeof startOutside>>
beforeEach(async () => {
  outside = await startOutside()
  process.env.TARVIO_OUTSIDE_BASE = outside.base
})
afterEach(() => {
  outside.stop()
  delete process.env.TARVIO_OUTSIDE_BASE
})
const speak = (text: string, environment = { GEMINI_API_KEY: 'a key' }) => textToSpeech(text, { environment, fetch })

test('an answer is read without its marks, code and pictures', async () => {
  outside.on(ROUTE, json({ audioContent: 'bXAz' }))
  const text = '# Tulips\n\n\n\n**Red** ones, see [the list](http://x.y/z).\n```js\ncode\n```\n![photo](a.png) `run`'
  assert.equal(await speak(text), 'data:audio/mp3;base64,bXAz')
  const { url, body } = outside.calls[0]!
  assert.deepEqual(
    [url.split('?')[1], body],
    [
      'key=a%20key',
      {
        input: { text: 'Tulips\n\nRed ones, see the list.' },
        voice: { languageCode: 'en-US', name: 'en-US-Wavenet-D' },
        audioConfig: { audioEncoding: 'MP3', speakingRate: 1, pitch: 0 },
      },
    ],
  )
})

test('of a long answer as much is read as the service takes, whatever its language', async () => {
  outside.on(ROUTE, json({ audioContent: 'bXAz' }))
  await speak(`a${'ж'.repeat(5_000)}`)
  assert.partialDeepStrictEqual(outside.calls[0]!.body, { input: { text: `a${'ж'.repeat(2_499)}` } })
})

test('whoever cannot hear it reads why', async () => {
  await assert.rejects(speak('Hello', { GEMINI_API_KEY: '' }), /^Error: No Google API key configured/)
  await assert.rejects(speak('```\ncode\n```'), /^Error: No speakable text$/)
  for (const [answer, error] of [
    [json({ error: 'denied' }, 403), /requires Google Cloud Text-to-Speech API to be enabled/],
    [json({ error: 'quota' }, 429), /^Error: TTS API error: 429 {"error":"quota"}$/],
    [json({}), /no audio/],
  ] as const) {
    outside.on(ROUTE, answer)
    await assert.rejects(speak('Hello'), error)
  }
})
