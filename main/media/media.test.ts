/*
 * Runs the media services from the tool call down to the files on disk, against a fake outside
 * that answers for the real services. openStudio builds what most tests need: a temporary home
 * folder, a clock that moves without real waiting, an account that can be switched, and the tools.
 * A test lays down which route gets which answers, in order, then calls a tool and checks its
 * result, the requests that went out and the files that were written. In the long film test the
 * number of paid orders is carried from step to step, so its blocks can't be moved or left out one
 * by one.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import promises from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { PassThrough } from 'node:stream'
import { type TestContext, test } from 'node:test'
import sharp from 'sharp'
import { type Answer, json, startOutside } from '../../test/fakes/outside.ts'
import type { ProviderEntry } from '../providers/provider-entry.ts'
import { runTarvioCapabilitiesMcpServer } from './capabilities-mcp-server.ts'
import { findMediaProvider } from './media-providers.ts'
import { createMediaServices } from './media-services.ts'
import { createMediaTools } from './media-tools.ts'

const OPENAI = 'api.openai.com/v1'
const GOOGLE = 'generativelanguage.googleapis.com/v1beta'
/**
 * Not a real picture: the tests read a saved file back as text and expect the word again, which
 * shows that the bytes arrived unchanged.
 */
const PNG = Buffer.from('picture').toString('base64')

/**
 * Fills just the fields that these tests need, hence the cast through unknown. Whatever stands in
 * "more" wins over the defaults.
 */
const provider = (id: string, baseURL: string, more: Partial<ProviderEntry> = {}) =>
  ({ id, name: id, baseURL, apiKey: 'key', models: [], isActive: true, ...more }) as unknown as ProviderEntry
const openAi = provider('user-openai', `https://${OPENAI}`)
/**
 * The address ends in the path for OpenAI's form, yet the routes below expect Google's own form
 * without that ending, so the services have to take it off.
 */
const google = provider('user-google', `https://${GOOGLE}/openai/`)

/**
 * The address of the fake goes into a process-wide variable. A test that opens two studios
 * therefore has the second one's address there, and should be done with the first by then.
 */
async function openStudio(t: TestContext, providers: ProviderEntry[]) {
  const outside = await startOutside()
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  const homeFolder = mkdtempSync(join(tmpdir(), 'tarvio-media-'))
  t.after(() => {
    outside.stop()
    delete process.env.TARVIO_OUTSIDE_BASE
    rmSync(homeFolder, { recursive: true })
  })
  let time = Date.UTC(2026, 0, 31, 5, 6, 7, 89)
  // Waiting returns at once and moves the time instead, so minutes of polling pass in a moment. As
  // nothing but wait and sleep moves the time, file names and time limits come out the same on
  // each run.
  const clock = {
    now: () => time,
    async wait(milliseconds: number) {
      time += milliseconds
    },
  }
  let account = 'data'
  // The real host becomes the first part of a path below the fake's base, which is why routes are
  // written with the host in front. Entries made by the outer "own" start with http and stay as
  // they are; their ownAddress is left alone, too.
  const own = providers.map((entry) => ({ ...entry, baseURL: entry.baseURL.replace('https://', `${outside.base}/`) }))
  // New services over the same home folder, clock and account. What was kept in memory is gone, so
  // whatever a restarted set still knows must come from the disk.
  const start = () =>
    createMediaServices({
      providerManager: { listProviders: () => own },
      homeFolder,
      // Asked anew at each call, so that a sign-in in the middle of an order is noticed.
      userDataRoot: () => join(homeFolder, account),
      isPicked: (path) => path.includes('chosen'),
      fetch,
      clock,
    })
  const media = start()
  const recorded: object[] = []
  const record = (entry: object) => recorded.push(entry)
  const createTools = (services = media) => {
    const made = createMediaTools({ media: services, creditTracker: { beginCall: () => record }, log: () => {} })
    // Stands in for the chat that asks. Without a second argument each call gets a chat of its own
    // that stays open; a test that passes a controller can close the chat halfway.
    const film = (args: object, closed = new AbortController()) =>
      made.video_generate({ ...args }, { session: { closed } } as never)
    return { ...made, video_generate: film }
  }
  const tools = createTools()
  const restart = () => createTools(start())
  const write = (path: string, text = 'file') => {
    mkdirSync(dirname(join(homeFolder, path)), { recursive: true })
    writeFileSync(join(homeFolder, path), text)
    return join(homeFolder, path)
  }
  const signInAs = (name: string) => {
    account = name
  }
  // Eight hours, 28,800,000 ms, far longer than polling may take. They must not use up that time:
  // polls counts at most the delay plus one short timeout for a round.
  const sleep = () => {
    time += 8 * 3_600_000
  }
  return { outside, media, tools, restart, recorded, homeFolder, write, signInAs, sleep }
}

/**
 * The service has to be recognised by ownAddress or by the look of the key, since baseURL is the
 * same local address for all of these.
 */
const own = (address: string, models: string[] = [], apiKey = 'key') =>
  provider(`custom-api:${address}`, 'http://127.0.0.1/', { ownAddress: address, models, apiKey })
/**
 * The arguments are those of findMediaProvider: the kind, the providers and perhaps a named model.
 * Undefined as the expected model means that no provider is found at all.
 */
const choices: [about: string, Parameters<typeof findMediaProvider>, expected: string | undefined][] = [
  [
    'Google goes before an endpoint',
    ['image', [own('https://openrouter.ai/api/v1', ['dall-e-3']), google]],
    'imagen-4.0-generate-001',
  ],
  ['an endpoint without a fitting model', ['image', [own('https://openrouter.ai/api/v1', ['gpt-4'])]], undefined],
  ['a named model goes as it is', ['image', [own('https://openrouter.ai/api/v1')], ' x/y '], 'x/y'],
  ['a host that only ends alike', ['image', [own('https://notopenrouter.ai', ['dall-e-3'])]], undefined],
  ['a key of Replicate', ['image', [own('https://example.com', [], 'r8_abc')]], 'black-forest-labs/flux-1.1-pro'],
  [
    'a model from Google’s own list',
    ['transcription', [own(`https://${GOOGLE}/x`, ['models/gemini-2.5-flash'])]],
    'gemini-2.5-flash',
  ],
  [
    'a model that can’t hear leaves it to another of its key',
    ['transcription', [own(`https://${GOOGLE}`, ['gemini-2.5-flash-image'])]],
    'gemini-2.5-flash',
  ],
  [
    'a model that only changes voices leaves it to another of its key',
    ['speech', [own('https://api.elevenlabs.io/v1', ['eleven_english_sts_v2'])]],
    'eleven_multilingual_v2',
  ],
  ['a key that was added for chats', ['image', [own('https://api.openai.com/v1', ['gpt-5.4'])]], 'gpt-image-1'],
  [
    'moderation needs no model',
    ['moderation', [own('https://api.openai.com/v1', ['gpt-4'])]],
    'omni-moderation-latest',
  ],
]
test('each medium finds the key that can make it', () => {
  // A missing provider is null and has no model, so the optional access turns it into the
  // undefined of the table. The label tells which row failed.
  for (const [about, args, expected] of choices) assert.equal(findMediaProvider(...args)?.model, expected, about)
})

test('a picture is drawn, changed and paid for, also when the default model has gone', async (t) => {
  const { outside, tools, recorded } = await openStudio(t, [openAi])
  // Ten free blocks of 4,096 bytes are 40,960 bytes, too little for an order. Modules that import
  // statfs by name see the mock only after the exports are synced, and see the real one again only
  // after the second sync.
  t.mock.method(promises, 'statfs', async () => ({ blocks: 1_000, bavail: 10, bsize: 4_096 }))
  syncBuiltinESMExports()
  assert.match(`${(await tools.image_generate({ prompt: 'x' }))['error']}`, /^The disk is full, so nothing was ordered/)
  t.mock.restoreAll()
  syncBuiltinESMExports()
  // The first answer says that the default model is unknown, which sends MediaWork.run to the
  // service's list and then back here. The second holds two pictures, one behind an address that
  // fails and one in the answer itself.
  outside.on(
    `POST ${OPENAI}/images/generations`,
    json({ error: { code: 'model_not_found', message: 'gone' } }, 404),
    json({ data: [{ url: 'https://files.example/gone' }, { b64_json: PNG }] }),
  )
  // The default, gpt-image-1, is still on the list but has just been refused, so it is left out;
  // gpt-4 doesn't draw. That leaves gpt-image-2.
  outside.on(`GET ${OPENAI}/models`, json({ data: [{ id: 'gpt-4' }, { id: 'gpt-image-1' }, { id: 'gpt-image-2' }] }))
  outside.on('GET files.example/gone', json({}, 404))
  const drawn = await tools.image_generate({ prompt: ' A fox, in 雪! ' })
  assert.partialDeepStrictEqual(drawn, { generated: 1, model: 'gpt-image-2', prompt: 'A fox, in 雪!' })
  const [file = ''] = drawn['files'] as string[]
  // The time is ten seconds after the clock's start, which is what the waits came to before the
  // file was written. The 2 is the picture's place in the answer: the first could not be fetched,
  // and the second keeps its number.
  assert.match(file, /data\/tarvio\/images\/2026-01-31T05-06-17-089Z-a-fox-in-2\.png$/)
  assert.equal(readFileSync(file, 'utf8'), 'picture')
  // This time the base64 text comes as a data address. Its head has to be cut off before decoding,
  // or the file would not read "picture".
  outside.on(`POST ${OPENAI}/images/edits`, json({ data: [{ b64_json: `data:image/png;base64,${PNG}` }] }))
  const edited = await tools.image_edit({ image_path: file, prompt: 'Make it winter', n: 7 })
  // The list has one path, so turning it into a string gives that path. With two it would be
  // joined by a comma and the reading would fail.
  assert.equal(readFileSync(`${edited['files']}`, 'utf8'), 'picture')
  // Seven pictures were asked for, but the form that goes out says four.
  assert.match(String(outside.calls.at(-1)!.body), /name="n"\r\n\r\n4\r\n/)
  assert.partialDeepStrictEqual(recorded, [
    { feature: 'image-gen', costUsdOverride: 0.04 },
    { feature: 'image-edit', costUsdOverride: 0.04 },
  ])
})

test('a key that was added for chats finds the models that are there now, too', async (t) => {
  const address = `https://${GOOGLE}/openai`
  // The user's only model is one for chats, so the default for pictures is asked. As it isn't
  // among the user's models, its 404 may lead on to the list, where the "models/" in front of the
  // name is cut off.
  const { outside, tools } = await openStudio(t, [own(address, ['models/gemini-3-pro'])])
  outside.on(`POST ${GOOGLE}/models/imagen-4.0-generate-001:predict`, json({}, 404))
  outside.on(`GET ${GOOGLE}/models`, json({ models: [{ name: 'models/imagen-5' }] }))
  outside.on(`POST ${GOOGLE}/models/imagen-5:predict`, json({ predictions: [{ bytesBase64Encoded: PNG }] }))
  assert.partialDeepStrictEqual(await tools.image_generate({ prompt: 'A fox' }), { generated: 1, model: 'imagen-5' })

  // Here the user has added the very model that is gone. It counts as chosen although it is listed
  // with "models/" in front, so no other takes its place and the failure is told, without the
  // inner mark for unknown models.
  const chosen = await openStudio(t, [own(address, ['models/imagen-4.0-generate-001'])])
  chosen.outside.on(`POST ${GOOGLE}/models/imagen-4.0-generate-001:predict`, json({}, 404))
  assert.deepEqual(await chosen.tools.image_generate({ prompt: 'A fox' }), { error: 'Imagen call failed (404).' })
})

test('a recording is heard by a later model when those that were known have gone', async (t) => {
  const { outside, tools, write } = await openStudio(t, [google])
  outside.on(`POST ${GOOGLE}/models/gemini-2.5-flash:generateContent`, json({}, 404))
  // The pattern for newer models lets through gemini-3-flash-preview and gemini-3.5-flash. The
  // names ending in image and pro and the one for films fail it, and of the two that are left the
  // later one is expected.
  const names = ['gemini-3-flash-preview', 'gemini-3.5-flash', 'gemini-3.5-flash-image', 'gemini-3.5-pro', 'veo-4']
  outside.on(`GET ${GOOGLE}/models`, json({ models: names.map((name) => ({ name: `models/${name}` })) }))
  const candidates = [{ content: { parts: [{ text: 'Good morning' }] } }]
  outside.on(`POST ${GOOGLE}/models/gemini-3.5-flash:generateContent`, json({ candidates }))
  const heard = await tools.audio_transcribe({ audio_path: write('Music/a.wav') })
  assert.partialDeepStrictEqual(heard, { text: 'Good morning', model: 'gemini-3.5-flash' })
})

test('Google draws upright and wide pictures with its newer models, too', async (t) => {
  const { outside, tools } = await openStudio(t, [google])
  const candidates = [{ content: { parts: [{ inlineData: { data: PNG } }] } }]
  outside.on(`POST ${GOOGLE}/models/nano-banana:generateContent`, json({ candidates }))
  // This model is reached through generateContent instead of predict, and takes a ratio instead of
  // a size. 1024 by 1536 is sent as 3:4, though the exact ratio would be 2:3.
  const drawn = await tools.image_generate({ prompt: 'A tower', model: 'nano-banana', size: '1024x1536' })
  assert.partialDeepStrictEqual(drawn, { generated: 1 })
  assert.partialDeepStrictEqual(outside.calls[0]!.body, {
    generationConfig: { imageConfig: { aspectRatio: '3:4' } },
  })
})

test('a service that draws in one size alone is asked without any', async (t) => {
  const { outside, tools } = await openStudio(t, [own('https://api.x.ai/v1', ['grok-2-image'])])
  const refused = json({ code: 'Client specified an invalid argument', error: 'Argument not supported: size' }, 400)
  outside.on('POST api.x.ai/v1/images/generations', refused, json({ data: [{ b64_json: PNG }] }))
  assert.partialDeepStrictEqual(await tools.image_generate({ prompt: 'A fox' }), { generated: 1 })
  // An exact comparison, so the second request has neither a size nor anything else that the
  // service could refuse.
  assert.deepEqual(outside.calls.at(-1)!.body, { model: 'grok-2-image', prompt: 'A fox', n: 1 })
})

test('a refusal tells its reason, no key stands in it, and no model’s name leads elsewhere', async (t) => {
  // The line break belongs to the key. The user gets the plain message about a rejected key, and
  // nothing of the key is quoted.
  const { tools } = await openStudio(t, [{ ...openAi, apiKey: 'sk-secret\n' }])
  assert.deepEqual(await tools.image_generate({ prompt: 'x' }), {
    error: 'API key was rejected by the image endpoint.',
  })
  const refused = await openStudio(t, [{ ...openAi, apiKey: 'sk-secret' }])
  refused.outside.on(`POST ${OPENAI}/images/generations`, json({ error: { message: 'Denied for sk-secret' } }, 400))
  assert.deepEqual(await refused.tools.image_generate({ prompt: 'x' }), { error: 'Denied for <redacted>' })
  const verify = 'Your organization must be verified to use the model `gpt-image-1`.'
  const spent = 'You exceeded your current quota, please check your plan and billing details.'
  // The service's reason is added to the general wording, except for a spent quota: that is a 429
  // as well, but trying again in a moment would not help, so the reason stands alone.
  const reasons: [status: number, message: string, error: string][] = [
    [403, verify, `API key was rejected by the image endpoint. ${verify}`],
    [429, 'Try again in 12s.', 'Rate-limited by the image endpoint. Try again in a moment. Try again in 12s.'],
    [429, spent, spent],
  ]
  for (const [status, message, error] of reasons) {
    refused.outside.on(`POST ${OPENAI}/images/generations`, json({ error: { message } }, status))
    assert.deepEqual(await refused.tools.image_generate({ prompt: 'x' }), { error })
  }
  const other = await openStudio(t, [google])
  // The name asked for below starts with a step up and holds a question mark. The step is dropped
  // and the rest is escaped, so the request stays below the models. Both ways of drawing are laid
  // down, so either may be taken.
  other.outside.on(`POST ${GOOGLE}/models/files%3Fx%3D:predict`, json({}, 500))
  other.outside.on(`POST ${GOOGLE}/models/files%3Fx%3D:generateContent`, json({}, 500))
  assert.match(
    `${(await other.tools.image_generate({ prompt: 'x', model: '../files?x=' }))['error']}`,
    /failed \(500\)/,
  )
  assert.deepEqual(other.outside.unexpected, [])
})

test('a film that is paid for arrives with its user, though the computer sleeps and has no network for a while', async (t) => {
  const { outside, tools, signInAs, sleep, restart, homeFolder } = await openStudio(t, [google])
  // Closes the connection without an answer, which a request sees as a network failure and not as
  // a refusal by the service.
  const breakOff: Answer = (_call, response) => void response.destroy()
  outside.on(`POST ${GOOGLE}/models/veo-3.0-fast-generate-001:predictLongRunning`, json({ name: 'operations/1' }))
  const video = { uri: 'https://files.example/film?alt=media' }
  // Four polls of one order: the computer sleeps and the connection breaks, the service limits the
  // rate, the user changes while the film is still being made, and then it is done. None of the
  // first three may end the waiting.
  outside.on(
    `GET ${GOOGLE}/operations/1`,
    (...call) => {
      sleep()
      return breakOff(...call)
    },
    json({}, 429),
    (...call) => {
      signInAs('somebody-else')
      return json({ done: false })(...call)
    },
    json({ done: true, response: { generateVideoResponse: { generatedSamples: [{ video }] } } }),
  )
  // The first download breaks off too and has to be tried again within the same call.
  outside.on('GET files.example/film', breakOff, (_call, response) => void response.end('film'))
  const made = await tools.video_generate({ prompt: 'A fox', duration_seconds: 5, aspect_ratio: '4:3' })
  assert.partialDeepStrictEqual(made, { generated: 1, duration_sec: 8 })
  // The film goes to the account that ordered it, although somebody else is signed in by now: the
  // folder was settled when the order began. That the key follows an ampersand comes from the
  // address, which already has a query.
  assert.match(`${made['files']}`, /\/data\/tarvio\/videos\//)
  assert.equal(outside.calls.at(-1)!.url.endsWith('&key=key'), true)
  // Order number two, by the second account. Polling fails until the time is up, but the order is
  // remembered and is fetched further down.
  outside.on(`GET ${GOOGLE}/operations/1`, breakOff)
  assert.match(`${(await tools.video_generate({ prompt: 'x' }))['error']}`, /^Could not poll Veo operation: /)

  // It was paid for with the order, and comes with the next one, also after a restart.
  const done = json({ done: true, response: { generateVideoResponse: { generatedSamples: [{ video }] } } })
  outside.on(`GET ${GOOGLE}/operations/1`, done)
  outside.on('GET files.example/film', (_call, response) => void response.end('film'))
  const countOrders = () => outside.calls.filter(({ route }) => route.endsWith(':predictLongRunning')).length
  const chat = new AbortController()
  // The chat closes during the first poll of "z", the third order. The next call for "z" has to
  // bring that film without ordering again.
  const closeTab: Answer = (...call) => {
    chat.abort()
    return json({ done: false })(...call)
  }
  outside.on(`GET ${GOOGLE}/operations/1`, closeTab, done)
  await tools.video_generate({ prompt: 'z' }, chat)
  assert.partialDeepStrictEqual(await tools.video_generate({ prompt: 'z' }), { generated: 1 })
  assert.equal(countOrders(), 3)

  signInAs('data')
  // The same request from the first account. Its user had signed out before the film arrived, so
  // the film is still owed to them and comes without a fourth order, even from new services.
  const again = await restart().video_generate({ prompt: 'A fox', duration_seconds: 5, aspect_ratio: '4:3' })
  assert.partialDeepStrictEqual(again, { generated: 1 })
  assert.equal(countOrders(), 3, 'its chat was gone with the sign-out')
  signInAs('somebody-else')
  const orders: number[] = []
  // The first "x" brings the film of order two, so the count stays at three. That film is then
  // handed over, so the second "x" is a new order, and "y" is another.
  for (const prompt of ['x', 'x', 'y']) {
    assert.partialDeepStrictEqual(await restart().video_generate({ prompt }), { generated: 1 })
    orders.push(countOrders())
  }
  assert.deepEqual(orders, [3, 4, 5])

  // Whatever fails, and however often: it is fetched, not ordered, until it has arrived.
  const fetched = (_call: unknown, response: ServerResponse) => void response.end('film')
  // One order for "w" lives through six calls: four that fail at polling or downloading, one that
  // can't save, and one that succeeds. The count goes from five to six.
  outside.on(`GET ${GOOGLE}/operations/1`, ...Array.from({ length: 60 }, () => breakOff), done)
  outside.on('GET files.example/film', breakOff, breakOff, breakOff, fetched)
  for (const _ of [1, 2, 3, 4]) {
    assert.match(`${(await tools.video_generate({ prompt: 'w' }))['error']}`, /\. It is paid for .* Order it again/)
  }
  const folder = join(homeFolder, 'somebody-else/tarvio/videos')
  renameSync(folder, `${folder}-full`)
  // A file now stands where the folder was, so saving fails whatever rights the test runs with.
  // Once it is removed, the folder has to be made anew, as the old one keeps its other name.
  writeFileSync(folder, '')
  assert.match(`${(await tools.video_generate({ prompt: 'w' }))['error']}`, /could not be saved: .* Order it again/)
  rmSync(folder)
  assert.partialDeepStrictEqual(await tools.video_generate({ prompt: 'w' }), { generated: 1 })
  assert.equal(countOrders(), 6)

  const refused = { generateVideoResponse: { raiMediaFilteredCount: 1, raiMediaFilteredReasons: ['No real people.'] } }
  outside.on(`GET ${GOOGLE}/operations/1`, json({ done: true, response: refused }))
  // A refused film leaves nothing to fetch, so both calls order: six becomes eight.
  for (const _ of [1, 2]) assert.deepEqual(await tools.video_generate({ prompt: 'v' }), { error: 'No real people.' })
  assert.equal(countOrders(), 8, 'there is nothing to fetch')

  outside.on(`GET ${GOOGLE}/operations/1`, json({ done: false }))
  const isKept = async () => /Order it again/.test(`${(await tools.video_generate({ prompt: 'u' }))['error']}`)
  // Asks until the answer no longer offers to fetch the film later. The call that gives up orders
  // nothing, so the count is still nine; the one after it starts afresh and makes ten. If a stuck
  // order were kept for good, this loop would not end.
  while (await isKept());
  assert.equal(countOrders(), 9)
  assert.ok(await isKept())
  assert.equal(countOrders(), 10, 'it would never have been done')
})

test('only recordings and pictures from the user’s own folders are sent', async (t) => {
  // Without any provider, a recording that passes the checks ends at the missing key. That message
  // therefore means the path was accepted, and nothing is sent.
  const { media, write, homeFolder } = await openStudio(t, [])
  // The music folder has a name in the user's language. The entry for pictures points at the home
  // folder itself, which in this format means that there is no such folder.
  write('.config/user-dirs.dirs', 'XDG_MUSIC_DIR="$HOME/Musik"\nXDG_PICTURES_DIR="$HOME/"\n')
  const nobody = /^No transcription-capable API key/
  // The files are written while the table is built; Music/b.mp3 is not, so it is missing. The one
  // on the memory card lies in none of the usual folders and passes because isPicked accepts its
  // name.
  const files: [path: string, error: RegExp][] = [
    [write('Musik/a.MP3'), nobody],
    [write('Downloads/a.aac'), /^Unsupported audio format: \.aac/],
    ['/etc/a.mp3', /outside the allowed directories/],
    [write('memory-card/chosen.mp3'), nobody],
    [`${homeFolder}/Music/b.mp3`, /^File not found/],
    ['~/Music/a.mp3', /^Audio path must be absolute/],
    [' ', /^Missing audio path/],
  ]
  for (const [audioPath, error] of files) {
    const result = await media.transcription.transcribeAudio({ audioPath })
    // A result without an error becomes an empty text, which matches none of the patterns, so an
    // unexpected success fails as well.
    assert.match('error' in result ? result.error : '', error, audioPath)
  }
})

test('a picture that Google refuses is not asked for again in other words: its reason is told', async (t) => {
  const { outside, tools } = await openStudio(t, [google])
  const candidates = [{ finishReason: 'IMAGE_SAFETY', finishMessage: 'It shows a real person.' }]
  outside.on(`POST ${GOOGLE}/models/nano-banana:generateContent`, json({ candidates }))
  const drawn = await tools.image_generate({ prompt: 'Ada', model: 'nano-banana' })
  assert.deepEqual(drawn, { error: 'It shows a real person.' })
})

test('speech and transcripts cross the services’ own forms', async (t) => {
  const { outside, tools, write } = await openStudio(t, [google])
  const speak = `POST ${GOOGLE}/models/gemini-2.5-flash-preview-tts:generateContent`
  const answer = (part: object) => json({ candidates: [{ content: { parts: [part] } }] })
  // Raw sound without a head: 48,000 bytes come in and 48,044 are saved, the difference being the
  // 44 bytes of a WAV header. The voice is a name from OpenAI in capitals and has to become one
  // that Google knows.
  outside.on(speak, answer({ inlineData: { data: Buffer.alloc(48_000).toString('base64') } }))
  const spoken = await tools.tts_speak({ text: 'Good morning', voice: 'ONYX' })
  assert.equal(readFileSync(spoken['file'] as string).length, 48_044)
  assert.match(JSON.stringify(outside.calls[0]!.body), /Aoede/)
  outside.on(`POST ${GOOGLE}/models/gemini-2.5-flash:generateContent`, answer({ text: ' Good morning ' }))
  assert.partialDeepStrictEqual(await tools.audio_transcribe({ audio_path: write('Music/a.wav') }), {
    text: 'Good morning',
  })

  const openAiStudio = await openStudio(t, [openAi])
  openAiStudio.outside.on(`POST ${OPENAI}/audio/transcriptions`, json({ text: 'See you at six' }))
  const voiceNote = openAiStudio.write('Music/PTT-1.opus')
  assert.partialDeepStrictEqual(await openAiStudio.tools.audio_transcribe({ audio_path: voiceNote }), {
    text: 'See you at six',
  })
  // The voice note is sent under the ending ogg, though its own name ends in opus.
  assert.match(String(openAiStudio.outside.calls[0]!.body), /filename="PTT-1\.ogg"/)

  // Nineteen characters a thousand times make 19,000. The answer then has a note and a file, and
  // the file must hold the whole text, including the last space.
  const meeting = 'First, the budget. '.repeat(1_000) // more than the answer of a tool takes
  openAiStudio.outside.on(`POST ${OPENAI}/audio/transcriptions`, json({ text: meeting }))
  const { note, file } = await openAiStudio.tools.audio_transcribe({ audio_path: voiceNote })
  assert.match(String(note), /Read the rest in the file/)
  assert.equal(readFileSync(String(file), 'utf8'), meeting)
})

test('the coding CLIs are offered what the user’s keys can do', async (t) => {
  const { outside, media, write } = await openStudio(t, [google])
  const red = (width: number) => sharp({ create: { width, height: 20, channels: 3, background: 'red' } })
  const small = (await red(20).jpeg().toBuffer()).toString('base64')
  const wide = (await red(4_000).png().toBuffer()).toString('base64')
  // Both are declared as PNG, but the small one is a JPEG. The type that is passed on has to come
  // from the bytes.
  const predictions = [small, wide].map((data) => ({ bytesBase64Encoded: data, mimeType: 'image/png' }))
  outside.on(`POST ${GOOGLE}/models/imagen-4.0-generate-001:predict`, json({ predictions }))
  const input = new PassThrough()
  const output = new PassThrough()
  const served = runTarvioCapabilitiesMcpServer({ media, ensureMediaProviders() {}, serverVersion: '1', input, output })
  const call = (id: number, name: string, args: object) => ({
    id,
    method: 'tools/call',
    params: { name, arguments: args },
  })
  // Number 5 is missing here because it is sent later, from within the poll of number 4.
  const messages = [
    { id: 1, method: 'tools/list' },
    call(2, 'moderate_content', { text: 'x' }),
    call(3, 'image_generate', { prompt: 'A fox' }),
    call(4, 'video_generate', { prompt: 'A fox' }),
    call(6, 'audio_transcribe', { audio_path: write('Music/a.wav') }),
  ]
  // Trimmed, because spaces around Google's transcripts are cut off; with the last space the
  // comparison with the file would fail.
  const meeting = 'First, the budget. '.repeat(1_000).trim()
  const candidates = [{ content: { parts: [{ text: meeting }] } }]
  outside.on(`POST ${GOOGLE}/models/gemini-2.5-flash:generateContent`, json({ candidates }))
  const send = (message: object) => input.write(`${JSON.stringify(message)}\n`)
  outside.on(`POST ${GOOGLE}/models/veo-3.0-fast-generate-001:predictLongRunning`, json({ name: 'operations/1' }))
  const video = { bytesBase64Encoded: PNG }
  const response = { generateVideoResponse: { generatedSamples: [{ video }] } }
  outside.on(
    `GET ${GOOGLE}/operations/1`,
    (...request) => {
      // While the film is being made, its call is taken back and the same film is asked for again.
      // The input then ends, so the server has to finish what is still open before it stops.
      send({ method: 'notifications/cancelled', params: { requestId: 4 } })
      send(call(5, 'video_generate', { prompt: 'A fox' }))
      input.end()
      return json({ done: false })(...request)
    },
    json({ done: true, response }),
  )
  // Comes after the routes, since the server starts working as soon as it reads a line.
  messages.forEach(send)
  await served
  const lines = (await output.end().setEncoding('utf8').toArray()).join('').trim().split('\n')
  // Answers come in the order in which the work ends, so they are looked up by id.
  const results = new Map(lines.map((line) => JSON.parse(line)).map(({ id, result }) => [id, result]))
  assert.equal(results.get(1).tools.length, 7)
  assert.partialDeepStrictEqual(results.get(2), { isError: true, structuredContent: { code: 'no_provider' } })
  const [, picture, large] = results.get(3).content
  assert.deepEqual(picture, { type: 'image', data: small, mimeType: 'image/jpeg' }, 'Claude refuses other names')
  // The wide picture is 4,000 pixels across and is halved for the answer.
  assert.equal((await sharp(Buffer.from(large.data, 'base64')).metadata()).width, 2_000)
  assert.equal(readFileSync(results.get(6).structuredContent.file, 'utf8'), meeting, 'some CLIs cut long answers')
  assert.partialDeepStrictEqual(results.get(5), { structuredContent: { generated: 1 } })
  const orders = outside.calls.filter(({ route }) => route.endsWith(':predictLongRunning'))
  assert.equal(orders.length, 1, 'a film that was taken back is paid for')
})
