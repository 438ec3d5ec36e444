import assert from 'node:assert/strict'
import { afterEach, beforeEach, test } from 'node:test'
import { json, startOutside } from '../../test/fakes/outside.ts'
import { findSpeechLanguage } from './speech-language.ts'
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
/**
 * The key comes in as an argument, so keys in the environment of whoever runs the tests make no
 * difference.
 */
const speak = (text: string, environment = { GEMINI_API_KEY: 'a key' }) => textToSpeech(text, { environment, fetch })

test('an answer is read without its marks, code and pictures', async () => {
  outside.on(ROUTE, json({ audioContent: 'bXAz' }))
  // The four line breaks shrink to two, the link leaves its text, and what stays around the
  // removed code and picture is trimmed off the end.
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

test('a long answer is read to its end, in parts that the service takes', async () => {
  outside.on(ROUTE, json({ audioContent: 'bXAz' }))
  // In UTF-8 a sentence takes 300 × 9 + 4 + 2 = 2,706 bytes, so two do not fit into 5,000.
  const sentence = `${'жаба '.repeat(300)}😀. `
  const text = sentence.repeat(4) + 'ж'.repeat(4_000)
  // Four sentences make four parts, and the 8,000 bytes without a space are cut into 5,000 and
  // 3,000: six in all. Each answer is 4 base64 characters without padding, so the joined bytes
  // encode to the same characters six times.
  assert.equal(await speak(text), `data:audio/mp3;base64,${'bXAz'.repeat(6)}`)
  const parts = outside.calls.map(({ body }) => (body as { input: { text: string } }).input.text)
  // The parts are requested at once and may arrive in any order, so they are sorted by their place
  // in the text.
  assert.equal(parts.toSorted((one, other) => text.indexOf(one) - text.indexOf(other)).join(''), text)
  assert.ok(parts.every((part) => Buffer.byteLength(part) <= 5_000))
  assert.ok(parts.includes(sentence))
})

/**
 * The first case is a tie, three known words each in English and German, which English wins by
 * standing first. "42" has no letters and scores 0 everywhere.
 */
const languages: [text: string, language: string][] = [
  ['Is this the one? Ja, das ist es.', 'en-US'],
  ['Die Tulpen sind rot, und der Garten ist schön.', 'de-DE'],
  ['Les tulipes sont rouges et le jardin est beau.', 'fr-FR'],
  ['Los tulipanes son rojos y el jardín es bonito.', 'es-ES'],
  ['I tulipani sono rossi e il giardino è bello.', 'it-IT'],
  ['As tulipas são vermelhas e o jardim não é grande.', 'pt-BR'],
  ['De tulpen zijn rood en het is een mooie tuin.', 'nl-NL'],
  ['チューリップは赤いです。Tulip', 'ja-JP'],
  ['郁金香是红色的', 'cmn-CN'],
  ['Тюльпаны красные, says Ann', 'ru-RU'],
  ['42', 'en-US'],
  ['No new mails.', 'en-US'],
  ['Was ist los in Berlin?', 'de-DE'],
  ['No tengo correos nuevos', 'es-ES'],
]
for (const [text, language] of languages) {
  test(`"${text}" is read as ${language}`, () => assert.equal(findSpeechLanguage(text), language))
}

test('whoever cannot hear it reads why', async () => {
  await assert.rejects(speak('Hello', { GEMINI_API_KEY: '' }), /^Error: No Google API key configured/)
  await assert.rejects(speak('```\ncode\n```'), /^Error: No speakable text$/)
  // In turn: a refusal known by its status, one whose body is quoted, and a success without audio.
  for (const [answer, error] of [
    [json({ error: 'denied' }, 403), /requires Google Cloud Text-to-Speech API to be enabled/],
    [json({ error: 'quota' }, 429), /^Error: TTS API error: 429 {"error":"quota"}$/],
    [json({}), /no audio/],
  ] as const) {
    outside.on(ROUTE, answer)
    await assert.rejects(speak('Hello'), error)
  }
})
