import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, type ChatStep, chat, json, startOutside } from '../fakes/outside.ts'
import { findWindow } from './app-window.ts'
import { Device, TARVIO } from './device.ts'
import { openApp } from './open-app.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const OPENAI = 'api.openai.com/v1'
const GOOGLE = 'generativelanguage.googleapis.com/v1beta'

/** What the model does when it is asked so. `file` is the latest that a tool has made. */
const WISHES: [asked: string, step: (file: string) => ChatStep][] = [
  ['Draw a fox', () => ({ name: 'image_generate', args: { prompt: 'A fox' } })],
  ['Make it winter', (file) => ({ name: 'image_edit', args: { image_path: file, prompt: 'Winter' } })],
  ['Say good morning', () => ({ name: 'tts_speak', args: { text: 'Good morning', voice: 'onyx', format: 'opus' } })],
  ['What does it say?', (file) => ({ name: 'audio_transcribe', args: { audio_path: file } })],
  ['Film it', () => ({ name: 'video_generate', args: { prompt: 'A fox runs' } })],
]
/**
 * Keeps nothing between calls: it finds the latest wish in the history it is sent. If a tool has
 * answered since, it reports that result; otherwise it asks for the wish's tool. A request without
 * a wish gets a plain `Done`, too.
 */
const model: Answer = (call, response) => {
  const messages = (call.body as { messages: object[] }).messages.map((message) => JSON.stringify(message))
  // Tool results are JSON inside JSON, so their quotes may have backslashes before them. The
  // pattern skips these and takes all from the first slash to the next quote or backslash:
  // `\"file\":\"/tmp/a.png\"` gives `/tmp/a.png`.
  const files = messages
    .join()
    .matchAll(/files?\\*":[^/]*([^"\\]+)/g)
    .toArray()
  const [askedAt, wish] = messages.reduce<[number, (typeof WISHES)[number] | undefined]>(
    (latest, message, at) => {
      // Relies on `role` being the first key of each message, as does the search for the tool's
      // result below.
      const found = message.startsWith('{"role":"user"') && WISHES.find(([text]) => message.includes(text))
      return found ? [at, found] : latest
    },
    [0, undefined],
  )
  // Starts at the question, or the result of an earlier wish would count as the answer to this
  // one.
  const result = messages.slice(askedAt).find((message) => message.startsWith('{"role":"tool"'))
  return chat([result || !wish ? `Done: ${result}` : wish[1](files.at(-1)?.[1] ?? '')])(call, response)
}

test('pictures, speech and a film are made in the chat, seen and heard there, and lie as files', async (t) => {
  const { app, device, launch, outside, page } = await openApp(t)
  await page.evaluate(() => tarvio.addProviderKey('user-google', 'AIza-test'))
  const picture = (background: string) =>
    sharp({ create: { width: 300, height: 200, channels: 3, background } })
      .png()
      .toBuffer()
  const drawn = async (background: string) =>
    json({ data: [{ b64_json: (await picture(background)).toString('base64') }] })
  outside.on(`POST ${OPENAI}/chat/completions`, model)
  outside.on(`POST ${GOOGLE}/openai/chat/completions`, model)
  // The first request for a picture fails with this, and the second gets the orange one. The app
  // therefore has to try another model, and the page must name `gpt-image-2` from the list below.
  const gone = json({ error: { message: 'No such model', code: 'model_not_found' } }, 404)
  outside.on(`POST ${OPENAI}/images/generations`, gone, await drawn('orange'))
  outside.on(`GET ${OPENAI}/models`, json({ data: [{ id: 'gpt-5.4' }, { id: 'gpt-image-2' }] }))
  outside.on(`POST ${OPENAI}/images/edits`, await drawn('white'))
  outside.on(`POST ${OPENAI}/audio/speech`, (_call, response) => void response.end(oneSecondOfSilence()))
  outside.on(`POST ${OPENAI}/audio/transcriptions`, json({ text: 'Good morning', duration: 1 }))
  const film = { mimeType: 'video/webm', bytesBase64Encoded: await recordFilm(page) }
  // A film takes two steps: this request gives only the name `operations/1`, and asking for that
  // name gives the film itself.
  outside.on(`POST ${GOOGLE}/models/veo-3.0-fast-generate-001:predictLongRunning`, json({ name: 'operations/1' }))
  const made = { generateVideoResponse: { generatedSamples: [{ video: film }] } }
  outside.on(`GET ${GOOGLE}/operations/1`, json({ done: true, response: made }))

  const ask = async (text: string) => {
    await page.getByRole('textbox', { name: 'Message' }).fill(text)
    await page.keyboard.press('Enter')
  }
  await ask('Draw a fox')
  await page.getByRole('img', { name: /-a-fox\.png$/ }).waitFor()
  await page.getByText('gpt-image-2').waitFor()
  await ask('Make it winter')
  await page.getByRole('img', { name: /-winter\.png$/ }).waitFor()
  // The upload must bear the name of the drawn fox, which shows that the path from the first
  // result reached the edit.
  const edit = outside.calls.find(({ route }) => route === `POST ${OPENAI}/images/edits`)
  assert.match(`${edit?.body}`, /filename="[^"]+-a-fox\.png"/)
  await ask('Say good morning')
  await play(page, 'audio')
  await ask('What does it say?')
  await page.getByText(/Done: .*Good morning/).waitFor()
  await ask('Film it')
  await play(page, 'video')

  const entries = await page.evaluate(() => tarvio.getUsageEntries(30))
  // Chat entries are dropped, as only the media are compared here. Rounding to four places makes
  // texts that small floating-point differences do not change.
  const costs = entries.flatMap(({ feature, costUsd }) => (feature === 'chat' ? [] : [[feature, costUsd.toFixed(4)]]))
  assert.deepEqual(costs, [
    ['image-gen', '0.0400'],
    ['image-edit', '0.0400'],
    ['tts', '0.0002'],
    ['stt', '0.0001'],
    ['video-gen', '2.0000'],
  ])

  await app.terminate()
  launch()
  const reopened = await findWindow(t, '/')
  await reopened.getByRole('button', { name: 'Resume a previous session' }).click()
  await reopened.getByText('Draw a fox').first().click()
  // It is enough that the elements are in the page; they need not be in view.
  await reopened.getByRole('img', { name: /-a-fox\.png$/ }).waitFor({ state: 'attached' })
  await reopened.getByRole('button', { name: /-a-fox-runs\.mp4|-a-fox-runs\.webm/ }).waitFor({ state: 'attached' })

  const files = join(device.home, '.config/Tarvio/profiles/user_1/tarvio')
  const counts = ['images', 'audio', 'videos'].map((name) => readdirSync(join(files, name)).length)
  // The drawn and the edited picture, one speech, one film: the refused first request has left no
  // file.
  assert.deepEqual(counts, [2, 1, 1])
  assert.deepEqual(outside.unexpected, [])
})

test('a coding CLI is offered what one key can do, and makes a picture with it', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  const account = join(device.home, '.config/Tarvio/profiles/user_1')
  mkdirSync(account, { recursive: true })
  // Stored as plain text and marked so, since the test writes the file without the app.
  const key = { id: 'user-google', apiKey: 'AIza-test', encrypted: false, models: [] }
  writeFileSync(join(account, 'preferences.json'), JSON.stringify({ providers: [key] }))
  const bytesBase64Encoded = Buffer.from('picture').toString('base64')
  outside.on(`POST ${GOOGLE}/models/imagen-4.0-generate-001:predict`, json({ predictions: [{ bytesBase64Encoded }] }))
  const client = new Client({ name: 'coding-cli', version: '1' })
  t.after(() => client.close())
  const env = { HOME: device.home, PATH: process.env.PATH!, TARVIO_OUTSIDE_BASE: outside.base }
  const args = ['--tarvio-capabilities-mcp', '--tarvio-user-data', account]
  await client.connect(
    new StdioClientTransport({ command: TARVIO, args, env: { ...env, TARVIO_USER_DATA_PATH: account } }),
  )
  const { tools } = await client.listTools()
  assert.equal(tools.length, 7)
  const drawn = await client.callTool({ name: 'image_generate', arguments: { prompt: 'A fox' } })
  const { files } = drawn.structuredContent as { files: string[] }
  assert.equal(existsSync(files[0]!) && files[0]!.startsWith(join(account, 'tarvio/images/')), true)
  // The refusal comes as the content of a normal result, so the coding CLI can read the reason.
  const refused = await client.callTool({ name: 'moderate_content', arguments: { text: 'Roses' } })
  assert.match(JSON.stringify(refused.content), /No moderation-capable API key is connected/)
})

/**
 * The promise of `play` is handed back, so the test waits for it and fails if the browser cannot
 * play the file. Muted, because browsers may refuse to start sound that no user has asked for.
 */
async function play(page: Page, element: 'audio' | 'video') {
  const player = page.locator(element)
  await player.waitFor({ state: 'attached' })
  await player.evaluate((player: { muted: boolean; play(): Promise<void> }) => {
    player.muted = true
    return player.play()
  })
}

/** A short film that the page's browser can show. */
function recordFilm(page: Page): Promise<string> {
  // Draws 26 pictures, 20 ms apart, so the film lasts about half a second; the colours alternate
  // so that each differs from the last. `start` is given no interval, so the data comes in one
  // piece after `stop`, and that resolves the promise with the whole film in base64.
  return page.evaluate(`new Promise((resolve) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 180 })
    const pen = canvas.getContext('2d')
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm' })
    recorder.ondataavailable = async ({ data }) => resolve((await new Response(data).bytes()).toBase64())
    recorder.start()
    let frames = 0
    const draw = () => {
      pen.fillStyle = frames % 2 ? 'orange' : 'white'
      pen.fillRect(0, 0, 320, 180)
      if (frames++ < 25) setTimeout(draw, 20)
      else recorder.stop()
    }
    draw()
  })`)
}

/**
 * Builds a WAV file: a header of 44 bytes, then 8,000 samples of one byte each, which at 8,000 a
 * second last one second.
 */
function oneSecondOfSilence(): Buffer {
  const rate = 8_000
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.writeUInt32LE(36 + rate, 4)
  header.write('WAVEfmt ', 8)
  // In order: the length of the format block, samples per second, bytes per second and the length
  // of the data. The last three are equal only because a sample is one byte on one channel. The
  // size at offset 4 leaves out the first 8 bytes, hence 36 + 8,000.
  for (const [at, value] of [
    [16, 16],
    [24, rate],
    [28, rate],
    [40, rate],
  ])
    header.writeUInt32LE(value!, at)
  // Uncompressed samples, one channel, one byte per step in time, 8 bits per sample. These fields
  // are two bytes wide, so they need a loop of their own.
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 1],
    [34, 8],
  ])
    header.writeUInt16LE(value!, at)
  header.write('data', 36)
  // Samples of 8 bits are unsigned in WAV, so silence is the middle value 128, not 0.
  return Buffer.concat([header, Buffer.alloc(rate, 128)])
}
