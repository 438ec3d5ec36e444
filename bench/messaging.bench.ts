/*
 * Measures how long a message takes through the daemon, how long many writers wait and what the
 * daemon costs when idle. One folder holds the token, the paired people and the stored messages,
 * and is filled before a daemon starts on it. The daemon runs twice, first with no stored messages
 * and then with 100,000, while the scripted Telegram, the app's server and the open store serve
 * both runs.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ExternalChannelStore } from '../main/channels/external/external-channel-store.ts'
import { createCredStore, credentialFiles, TELEGRAM_TOKEN } from '../main/messaging/credential-store.ts'
import { DAEMON_ENTRY_FILE, EXTERNAL_BRIDGE_PORT } from '../main/messaging/daemon-contract.ts'
import { startOutside } from '../test/fakes/outside.ts'
import { startTelegram } from '../test/fakes/telegram.ts'
import { type Figure, medianOf } from './figure.ts'

const ROUNDS = 30
const PEOPLE = 50
const STORED_MESSAGES = 100_000
const ANSWER_MS = 100
const IDLE_MS = 5_000

/** The messaging daemon as a program of its own, between a scripted Telegram and a stand-in for the app. */
export async function measure(): Promise<Figure[]> {
  const outside = await startOutside()
  const telegram = startTelegram(outside)
  const app = startApp()
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  const people = Array.from({ length: PEOPLE }, (_, index) => `Person ${index}`)
  const store = openStore(folder)
  try {
    await createCredStore({ fileBackend: credentialFiles(() => folder) }).set(TELEGRAM_TOKEN, '123:abc')
    for (const person of people) pair(store, telegram.idOf(person))
    const figures: Figure[] = []
    for (const count of [0, STORED_MESSAGES]) {
      fill(store, count)
      const daemon = startDaemon(folder, outside.base)
      // Without this wait the first message would also be charged with the start of the daemon.
      await telegram.connected()
      const [measured, direct] = await measureWay(app, () => telegram.write('Person 0', 'Hello'))
      figures.push({
        figure: `from a Telegram message to the app, with ${count} stored messages`,
        measured,
        yardstick: 'the same message posted to the app',
        yardstickMeasured: direct,
      })
      // The arguments are worked out in order, so the people have their answers before the idle
      // time is measured.
      if (count === 0) figures.push(await measurePeople(telegram, people), await measureIdle(daemon.pid!))
      // Its end is awaited so that the next daemon does not share the folder with it. Listening
      // after the kill is early enough, as the exit is reported in a later turn of the event loop.
      daemon.kill()
      await once(daemon, 'exit')
    }
    return figures
  } finally {
    store.close()
    // Closing only refuses new connections; those kept alive have to be dropped as well.
    app.server.close()
    app.server.closeAllConnections()
    outside.stop()
    rmSync(folder, { recursive: true })
  }
}

type App = ReturnType<typeof startApp>
type Telegram = ReturnType<typeof startTelegram>

/** Answers each message after a while, as a model does. */
function startApp() {
  // Called when a message arrives and replaced by each nextMessage, so only the latest waiter is
  // told.
  let heard = () => {}
  const server = createServer(async (request, response) => {
    if (request.method === 'GET') return response.writeHead(404).end() // it is only asked whether it is there
    // Told before the pause, so the answering time stays out of the measured way.
    heard()
    request.resume()
    await wait(ANSWER_MS)
    response.end(JSON.stringify({ ok: true, text: 'Yes' }))
  }).listen(EXTERNAL_BRIDGE_PORT, '127.0.0.1')
  const nextMessage = () => new Promise<void>((resolve) => (heard = resolve))
  return { server, nextMessage }
}

async function measureWay(app: App, write: () => void): Promise<[string, string]> {
  const times = { way: [] as number[], direct: [] as number[] }
  // The waiter is set before sending, or a quick arrival would be missed. What send returns is not
  // awaited: the reply to a post comes only after the pause of 100 ms, and the time must end on
  // arrival. The 200 ms afterwards let that answer finish before the next message.
  const time = async (list: number[], send: () => unknown) => {
    const arrived = app.nextMessage()
    const startedAt = performance.now()
    send()
    await arrived
    list.push(performance.now() - startedAt)
    await wait(2 * ANSWER_MS)
  }
  const post = () => fetch(`http://127.0.0.1:${EXTERNAL_BRIDGE_PORT}/process-external`, { method: 'POST', body: '{}' })
  for (let round = 0; round < ROUNDS; round++) {
    await time(times.way, write)
    await time(times.direct, post)
  }
  return [medianOf(times.way), medianOf(times.direct)]
}

async function measurePeople(telegram: Telegram, people: string[]): Promise<Figure> {
  const time = async (writers: string[]) => {
    // Answers are counted, not matched to people: with 60 sent so far and 50 writers it waits for
    // 110. So no earlier answer may still be under way. The time includes the app's pause of 100
    // ms.
    const count = telegram.sent.length + writers.length
    const startedAt = performance.now()
    for (const person of writers) telegram.write(person, 'Hello')
    while (telegram.sent.length < count) await wait(1)
    return `${(performance.now() - startedAt).toFixed(0)} ms`
  }
  // The time of this round is thrown away, so that neither figure pays for what happens only at
  // first.
  await time(people.slice(0, 1))
  return {
    figure: `answers for ${people.length} people who write at once`,
    measured: await time(people),
    yardstick: 'for one of them',
    yardstickMeasured: await time(people.slice(0, 1)),
  }
}

async function measureIdle(daemon: number): Promise<Figure> {
  const bare = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
  await wait(1_000)
  const read = (id: number) => {
    // Empty headings leave just two numbers, kilobytes and seconds of processor time so far.
    // Without the trim, a leading space would yield an empty first part, which becomes 0. ' 51200
    // 3' is 50 MB and 3 s.
    const [kilobytes = 0, seconds = 0] = execFileSync('ps', ['-o', 'rss=,cputimes=', '-p', `${id}`], {
      encoding: 'utf8',
    })
      .trim()
      .split(/\s+/)
      .map(Number)
    return { megabytes: Math.round(kilobytes / 1024), seconds }
  }
  const before = [daemon, bare.pid!].map(read)
  await wait(IDLE_MS)
  // Both lists keep the same order, so the index finds the earlier reading of the same process.
  // The seconds are a difference, the megabytes the later reading alone.
  const [own, other] = [daemon, bare.pid!].map((id, index) => {
    const { megabytes, seconds } = read(id)
    return `${megabytes} MB, ${seconds - before[index]!.seconds} s of processor time in ${IDLE_MS / 1_000} s`
  })
  bare.kill()
  return { figure: 'the idle daemon', measured: own!, yardstick: 'an idle Node process', yardstickMeasured: other! }
}

function startDaemon(folder: string, outsideBase: string) {
  const script = join(import.meta.dirname, '..', DAEMON_ENTRY_FILE)
  const env = { ...process.env, TARVIO_USER_DATA_PATH: folder, TARVIO_OUTSIDE_BASE: outsideBase }
  return spawn(process.execPath, [script], { env, stdio: 'ignore' })
}

function openStore(folder: string) {
  const path = join(folder, 'external-channels.sqlite')
  const store = new ExternalChannelStore({ path, now: Date.now, log: console.error, lockTimeoutMs: 5_000 })
  store.upsertAccount({
    ...{ id: 'telegram:default', connector: 'telegram', accountId: 'default', displayName: null, lastError: null },
    ...{ status: 'disconnected', lastSeenAt: null, dmPolicy: 'pairing', groupPolicy: 'allowlist' },
    ...{ requireMention: true, createdAt: 1 },
  })
  return store
}

/**
 * Stores the finished pairing directly, without a code, because the account's policy for direct
 * messages is pairing. Peer 7 gets the id 'telegram:default:7'.
 */
function pair(store: ExternalChannelStore, peerId: string) {
  const none = { displayName: null, pairingCodeHash: null, pairingExpiresAt: null }
  const accountId = 'telegram:default'
  const id = `${accountId}:${peerId}`
  store.upsertPeer({ id, accountId, peerId, isGroup: false, pairingState: 'paired', pairedAt: 1, ...none })
}

/**
 * The messages are received at 0, 1, 2 ms of the epoch and so are older than those of the run. A
 * count of 0 stores nothing.
 */
function fill(store: ExternalChannelStore, count: number) {
  const done = { replyToSourceId: null, brainSessionId: 'done', brainRunId: 'done', mediaJson: '[]' }
  for (let index = 0; index < count; index++) {
    const message = { id: `old ${index}`, accountId: 'telegram:default', peerId: '1', threadKey: '1', direction: 'in' }
    store.insertMessage({ ...message, ...done, sourceMessageId: `old ${index}`, text: 'Hello', receivedAt: index })
  }
}
