/** What pictures and films cost the app while they are made, and how soon the coding CLIs can ask for them. */
import { execFileSync, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { type Cleanup, Device, TARVIO } from '../test/app/device.ts'
import { type Answer, type ChatStep, chat, json, startOutside } from '../test/fakes/outside.ts'
import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'
import { MODEL } from './chat-page.ts'
import { type Figure, medianOf, timeInTurns } from './figure.ts'
import { withCleanup } from './with-cleanup.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
/**
 * Declares just what the callback of waitForFunction uses. That callback is written here but runs
 * in the page.
 */
declare const document: { querySelectorAll(selector: string): ArrayLike<unknown> }

const STARTS = 5
const FILM_BYTES = 25_000_000
const PICTURE_BYTES = 1_000_000
const GOOGLE = 'generativelanguage.googleapis.com/v1beta'
const FILM: ChatStep = { name: 'video_generate', args: { prompt: 'A fox' } }
/**
 * One step asks for four pictures, so five such steps give the 20 that the measurement waits for.
 */
const PICTURES: ChatStep = { name: 'image_generate', args: { prompt: 'A fox', n: 4 } }

/**
 * The starts are measured to their end before the app for the films is launched, so the two do not
 * compete.
 */
export async function measure(): Promise<Figure[]> {
  setUp()
  return withCleanup(async (context) => {
    return [...(await measureStarts(new Device(context))), ...(await measureFilms(context))]
  })
}

/**
 * The tasks lie in pairs: initialize for capabilities and vault, then tools/list for both. Hence
 * method 1 finds its time at index 2 and its yardstick at index 3.
 */
async function measureStarts(device: Device): Promise<Figure[]> {
  const start = (flag: string, method: string) => () => askServer(device, flag, method)
  const methods = ['initialize', 'tools/list']
  const tasks = methods.flatMap((method) =>
    ['capabilities', 'vault'].map((name) => start(`--tarvio-${name}-mcp`, method)),
  )
  const times = await timeInTurns(STARTS, ...tasks)
  return methods.map((method, index) => ({
    figure: `the media server for coding CLIs, from its start to the answer of ${method}`,
    measured: times[2 * index]!,
    yardstick: 'that of the memories',
    yardstickMeasured: times[2 * index + 1]!,
  }))
}

/**
 * A new process for each call, with no more of the environment than HOME and PATH. It gets a
 * single request, so the time covers the start and one answer.
 */
async function askServer({ home }: Device, flag: string, method: string) {
  const env = { HOME: home, PATH: process.env.PATH }
  const server = spawn(TARVIO, [flag, '--tarvio-user-data', join(home, 'account')], {
    env,
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  server.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id: 1, method, params: {} })}\n`)
  // The first line on standard output counts as the answer. Leaving the loop closes the reader,
  // and the process, which might otherwise go on waiting for input, is then killed.
  for await (const _answer of createInterface(server.stdout)) break
  server.kill()
}

/**
 * Local answers replace the services, so the figures show the app's own work with the data and not
 * the time a model takes.
 */
async function measureFilms(context: Cleanup): Promise<Figure[]> {
  const outside = await startOutside()
  context.after(() => outside.stop())
  const film = randomBytes(FILM_BYTES)
  const video = { uri: 'https://files.example/film' }
  const made = { generateVideoResponse: { generatedSamples: [{ video }] } }
  const picture = { b64_json: randomBytes(PICTURE_BYTES).toString('base64') }
  // A film takes three requests: this one names an operation, the next reports it as done at once
  // with an address, and the last delivers the bytes.
  outside.on(`POST ${GOOGLE}/models/veo-3.0-fast-generate-001:predictLongRunning`, json({ name: 'operations/1' }))
  outside.on(`GET ${GOOGLE}/operations/1`, json({ done: true, response: made }))
  outside.on('GET files.example/film', (_call, response) => void response.end(film))
  // The four entries match the n of 4 in PICTURES.
  outside.on('POST api.openai.com/v1/images/generations', json({ data: Array(4).fill(picture) }))

  const device = new Device(context)
  device.signIn()
  const standstill = join(device.home, 'standstill')
  // NODE_OPTIONS is split at spaces, so the module is encoded to survive as one argument. Child
  // processes can inherit it, which is why the module checks where it runs.
  const { pid } = device.launch([], {
    TARVIO_OUTSIDE_BASE: outside.base,
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
    NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(noteStandstills(standstill))}`,
  })
  const page = await findWindow(context, '/')
  await page.evaluate(async () => {
    await tarvio.addProviderKey('user-google', 'AIza-test')
    await tarvio.addProviderKey('user-openai', 'sk-test')
  })
  // The first answer calls the tools, and the second ends the turn once their results are in.
  const model = (...steps: ChatStep[]): Answer[] => [chat(steps), chat(['Done'])]
  // The same answers lie on both routes, so the turn works whichever of them the app asks. The
  // wanted counts travel as an argument, because a function that runs in the page cannot see the
  // variables around it.
  const ask = async (steps: ChatStep[], films: number, pictures: number) => {
    for (const route of [MODEL, `POST ${GOOGLE}/openai/chat/completions`]) outside.on(route, ...model(...steps))
    await page.getByRole('textbox', { name: 'Message' }).fill('Make it')
    await page.keyboard.press('Enter')
    await page.waitForFunction(
      ([wantedFilms, wantedPictures]) =>
        document.querySelectorAll('video').length >= wantedFilms! &&
        document.querySelectorAll('.generated-images img').length >= wantedPictures!,
      [films, pictures],
    )
  }

  // ps gives the resident memory in kilobytes, so 512,000 becomes 500. It is that of the launched
  // process alone, without its children.
  const memory = () => Number(execFileSync('ps', ['-o', 'rss=', '-p', `${pid}`])) / 1024
  const before = memory()
  rmSync(standstill, { force: true }) // that of the start
  // In one turn: what a film costs ends the budget for further ones.
  await ask([FILM, FILM, FILM, ...Array(5).fill(PICTURES)], 3, 20)
  // The file is back by now: after its deletion the next look starts from 0, and whatever time has
  // passed is longer than that.
  const longest = Number(readFileSync(standstill, 'utf8'))
  const file = join(device.home, 'film')
  writeFileSync(file, film)
  // Plain reading and base64 of the same number of bytes, done synchronously like a standstill.
  const [alone] = await timeInTurns(STARTS, () => readFileSync(file).toString('base64'))
  return [
    {
      figure: 'the longest stop of the main process while films of 25 MB arrive, are saved and shown',
      measured: medianOf([longest]),
      yardstick: 'reading and encoding one alone',
      yardstickMeasured: alone!,
    },
    {
      figure: 'memory of the app after 20 pictures and 3 films in one chat',
      measured: `${memory().toFixed(0)} MB`,
      yardstick: 'before',
      yardstickMeasured: `${before.toFixed(0)} MB`,
    },
  ]
}

/** A module for the main process that writes down how long it has stood still at most since the file was deleted. */
function noteStandstills(file: string): string {
  // A timer looks every 5 ms and takes the gap since the last look as the standstill. If that look
  // ended at 1,000 and this one begins at 1,045, then 45 is written, provided it exceeds the
  // longest so far. A missing file sets the record back to 0, which is how the bench starts a new
  // measurement from outside. The clock is read again at the end, so writing the file does not
  // count, and unref keeps the timer from holding the process open.
  return `import { existsSync, writeFileSync } from 'node:fs'
    const file = ${JSON.stringify(file)}
    let longest = 0
    let last = performance.now()
    const look = () => {
      const now = performance.now()
      if (!existsSync(file)) longest = 0
      if (now - last > longest) writeFileSync(file, String((longest = now - last)))
      last = performance.now()
    }
    if (process.argv[1]?.endsWith('main/index.js')) setInterval(look, 5).unref()`
}
