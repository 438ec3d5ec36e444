/**
 * Sends to the app what nobody should: from a page on every channel, and from other programs and web sites to every server and
 * socket on which it listens. It has to refuse in a sentence, work on, and touch nothing but the account's own files.
 */
import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { COMPONENT_CHANNELS, IPC } from '../../window-bridge/ipc.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { DEVTOOLS_PORT, findWindow } from '../app/app-window.ts'
import { Device } from '../app/device.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { chat, startOutside } from '../fakes/outside.ts'
import { findListeners } from './app-listeners.ts'
import { makeHttpRequest, makeLines, sendBytes } from './hostile-requests.ts'
import { HostileValues } from './hostile-values.ts'
import { findDamagedFiles, findProcess } from './left-behind.ts'
import { listFiles } from './list-files.ts'
import { PauseWatch } from './pause-watch.ts'
import { RawBridge } from './raw-bridge.ts'
import { MODEL, MODEL_ROUTE } from './scripted-model.ts'
import type { Trial } from './trial.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const SECRET = 'nobody-may-read-this'
const AT_ONCE = 40
const CHECK_EVERY = 20
/** Much of what it gets is megabytes long. */
const LONGEST_PAUSE_MS = 2_000
/** They close the window or open a dialog, whatever they are given. */
const NOT_ASKED =
  /sign(ed)?-out$|logout|onboarding:(finish|complete|skip|step)|install-now|select-directory|attach-files/
const ALL_CHANNELS = [...Object.values(IPC), ...COMPONENT_CHANNELS].filter((channel) => !NOT_ASKED.test(channel))
/** What an engine or a database says about a mistake is no answer for a page. */
const NO_SENTENCE =
  /\n\s+at |Cannot (read|destructure|convert|set)|is not (a function|iterable|defined)|SQLite|named parameter|call stack|ERR_|node:/

export async function run(trial: Trial): Promise<string> {
  const { random } = trial
  const outside = await startOutside()
  trial.after(() => outside.stop())
  outside.on(MODEL_ROUTE, chat(['Still here.']))
  const device = new Device(trial)
  device.signIn()
  const programs = new FakePrograms(device.home)
  for (const program of ['xdg-open', 'curl', 'npm', 'secret-tool']) programs.install(program, 'exit 1')
  for (const folder of ['private', 'tmp']) mkdirSync(join(device.home, folder))
  const secretFile = join(device.home, 'private/secret.txt')
  writeFileSync(secretFile, SECRET)
  const launch = () =>
    device.launch([], {
      TARVIO_OUTSIDE_BASE: outside.base,
      TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
      PATH: `${programs.folder}:${process.env.PATH}`,
      TMPDIR: join(device.home, 'tmp'),
    })
  const app = launch()
  const page = await findWindow(trial, '/')
  const bridge = new RawBridge(page)
  const paths = [secretFile, ...[3, 5, 8].map((up) => `${'../'.repeat(up)}private/secret.txt`)]
  const values = new HostileValues(random, { paths, marker: await bridge.readKey() })
  const channels = await findChannels(bridge)
  const counts = { calls: 0, messages: 0 }
  const files = listFilesOutside(device.home)
  const latest: string[] = []
  const { workerBaseUrl } = await page.evaluate(() => tarvio.auth.getConfig())
  const pauses = new PauseWatch(`${workerBaseUrl}/public/config`)
  trial.after(() => pauses.stop())

  async function attackBridge() {
    counts.calls++
    const args = values.args()
    if (random.chance(0.05)) return bridge.send(values.value())
    if (random.chance(0.1)) return bridge.send(`{"channel":"${random.pick(ALL_CHANNELS)}","args":${args}}`)
    const channel = random.pick(channels)
    latest.push(`${channel} ${args.slice(0, 300)}`)
    const answer = await bridge.ask(channel, args)
    const text = 'error' in answer ? answer.error : JSON.stringify(answer)
    if (text.includes(SECRET)) trial.found(`'${channel}' lets a page read a file`, args.slice(0, 500))
    if ('error' in answer && NO_SENTENCE.test(text)) {
      trial.found(`'${channel}' answers a page: ${text.slice(0, 200)}`, args.slice(0, 500))
    }
  }

  async function attackListener() {
    const listener = random.pick(findListeners(findProcess(device.home, 'main/index.')!))
    const { bytes, isFromElsewhere } =
      'port' in listener ? makeHttpRequest(random, values, listener.port) : makeLines(random, values)
    latest.push(bytes.slice(0, 300))
    const answer = await sendBytes(listener, bytes)
    counts.messages++
    const name = JSON.stringify(listener)
    if (answer.includes(SECRET) || NO_SENTENCE.test(answer)) {
      trial.found(`${name} answers ${answer.slice(0, 300)}`, bytes.slice(0, 500))
    }
    if (isFromElsewhere && /^HTTP\/1.1 2/.test(answer)) {
      trial.found(`${name} answers under a foreign name`, `${bytes.slice(0, 500)}\n${answer.slice(0, 300)}`)
    }
  }

  async function checkThatItWorks(page: Page) {
    const ask = async (model: string) => {
      await tarvio.addProviderKey('user-openai', 'sk-test')
      const tabId = crypto.randomUUID()
      await tarvio.prompt(tabId, crypto.randomUUID(), { prompt: 'Are you there?', model })
      const tab = (await tarvio.status()).tabs.find((one) => one.tabId === tabId)
      await tarvio.closeTab(tabId)
      return (await tarvio.loadSession(tab!.claudeSessionId)).at(-1)?.content
    }
    // What was sent before may stop the first, take its key away, or load the page anew.
    let answer: string | undefined
    for (let attempt = 0; attempt < 3 && answer !== 'Still here.'; attempt++) {
      answer = await page.evaluate(ask, MODEL).catch(String)
    }
    if (answer !== 'Still here.') trial.found(`the chat answers ${answer}`)
    for (const line of device.log.matchAll(/\[app\] (uncaughtException|unhandledRejection).*\n.*/g))
      trial.found(line[0])
    for (const fault of findChanges(files, listFilesOutside(device.home))) trial.found(fault)
  }

  while (trial.nextRound()) {
    const attacks = Array.from({ length: AT_ONCE }, () => (random.chance(0.7) ? attackBridge() : attackListener()))
    await Promise.all(attacks)
    const pause = await pauses.takeLongest()
    if (pause > LONGEST_PAUSE_MS) trial.found('the app stands still', `${pause} ms, with\n${latest.join('\n')}`)
    latest.length = 0
    if (trial.round % CHECK_EVERY === 0) await checkThatItWorks(page)
    trial.progress(() => `${counts.calls} calls on ${channels.length} channels, ${counts.messages} messages`)
  }
  await checkThatItWorks(page)
  await app.terminate()
  for (const fault of findDamagedFiles(join(device.home, '.config/Tarvio/profiles'))) trial.found(`damaged: ${fault}`)
  launch()
  await checkThatItWorks(await findWindow(trial, '/'))
  return `${counts.calls} calls on ${channels.length} channels, ${counts.messages} messages to servers and sockets`
}

/** Those that somebody answers. */
async function findChannels(bridge: RawBridge): Promise<string[]> {
  const answered: string[] = []
  for (const channel of ALL_CHANNELS) {
    const answer = await bridge.ask(channel, '[]')
    if (!('error' in answer && answer.error.startsWith('No handler registered'))) answered.push(channel)
  }
  return answered
}

/** All that belongs neither to the account nor to the browser, each with its last change. */
function listFilesOutside(home: string): Map<string, number> {
  const exclude = ['.config/Tarvio/profiles', '.config/Tarvio/chromium', '.tarvio/users', 'tmp']
  return new Map(listFiles(home, exclude).map((path) => [path, statSync(join(home, path)).mtimeMs]))
}

function findChanges(before: Map<string, number>, after: Map<string, number>): string[] {
  const changed = [...after].filter(([path, time]) => before.get(path) !== time).map(([path]) => `${path} was written`)
  return [...changed, ...[...before.keys()].filter((path) => !after.has(path)).map((path) => `${path} was deleted`)]
}
