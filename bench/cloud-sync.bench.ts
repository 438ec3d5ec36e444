/** The user's cloud in the background: what the first upload of a long history costs, and whether a chat feels it. */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { ChatHistoryDb } from '../main/engine/history/chat-history-db.ts'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import { HOSTED_USERS, startHostedService } from '../test/fakes/hosted-service.ts'
import { startOutside } from '../test/fakes/outside.ts'
import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'
import { ANSWER_MS, ask, CHUNKS, MODEL, observe, streamAnswer, watch } from './chat-page.ts'
import type { Figure } from './figure.ts'
import { withCleanup } from './with-cleanup.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/**
 * With 100 messages to a conversation, this is 1,000 conversations, against 10 for FEW_MESSAGES.
 */
const MESSAGES = 100_000
const FEW_MESSAGES = 1_000
/**
 * Both counts must be multiples of this. storeConversations writes full conversations only, so a
 * count of 150 would store 200 messages and the check at the end of upload would throw.
 */
const MESSAGES_EACH = 100

export async function measure(): Promise<Figure[]> {
  setUp()
  return withCleanup(async (context) => {
    const few = await upload(context, FEW_MESSAGES)
    // Both apps are given the same DevTools port, so this one has to be gone before the next is
    // launched.
    await few.app.terminate()
    const all = await upload(context, MESSAGES)
    const withSync = await stream(all.page)
    await all.app.terminate()
    // The same device starts again with its stored history but without TARVIO_WORKER_URL, so the
    // two streams differ in the cloud and not in the number of messages.
    const alone = await open(context, all.device, {})
    const withoutSync = await stream(alone.page)
    return [
      {
        figure: `first upload of ${MESSAGES} messages`,
        measured: all.took,
        yardstick: 'only reading them',
        yardstickMeasured: await readAll(alone.page),
      },
      {
        figure: 'the most memory of the page meanwhile',
        measured: all.memory,
        yardstick: `with ${FEW_MESSAGES} messages`,
        yardstickMeasured: few.memory,
      },
      {
        figure: `99 of 100 frames while ${CHUNKS} chunks come, with the cloud`,
        measured: withSync,
        yardstick: 'without it',
        yardstickMeasured: withoutSync,
      },
    ]
  })
}

type Context = { after(run: () => unknown): void }

async function open(context: Context, device: Device, environment: NodeJS.ProcessEnv) {
  const outside = await startOutside()
  context.after(outside.stop)
  outside.on(MODEL, streamAnswer(ANSWER_MS))
  const addresses = { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }
  // The caller's variables are spread last, so they win over the addresses set here.
  const app = device.launch([], { ...addresses, ...environment })
  const page = await findWindow(context, '/')
  await page.getByRole('button', { name: 'Menu' }).waitFor()
  return { app, page }
}

async function upload(context: Context, count: number) {
  const service = await startHostedService()
  context.after(service.stop)
  const device = new Device(context)
  device.signIn()
  storeConversations(device, count)
  const { app, page } = await open(context, device, { TARVIO_WORKER_URL: service.base })
  const devtools = await page.context().newCDPSession(page)
  const { chats, messages, heartbeats } = service.cloud.of(HOSTED_USERS.ada.id)
  // The clock starts once the first conversation has reached the service, which keeps the start of
  // the app out of the time.
  while (chats.size === 0) await wait(5)
  const startedAt = performance.now()
  let memory = 0
  // Samples the heap until a heartbeat arrives. Garbage is collected before each sample, so the
  // maximum is of objects still in use. The time can be too long by up to one such round, a
  // collection plus 100 ms, which is little beside a long upload.
  while (heartbeats.length === 0) {
    await devtools.send('HeapProfiler.collectGarbage')
    memory = Math.max(memory, (await devtools.send('Runtime.getHeapUsage')).usedSize)
    await wait(100)
  }
  const took = inSeconds(performance.now() - startedAt) // the first heartbeat follows the upload
  // A heartbeat alone doesn't prove that the history is complete, and a time for half an upload
  // would look like a good one.
  if (messages.size !== count) throw new Error(`only ${messages.size} of ${count} messages arrived`)
  return { app, page, device, took, memory: `${(memory / 1e6).toFixed(1)} MB` }
}

function storeConversations(device: Device, count: number) {
  const path = join(device.home, '.config/Tarvio/profiles/user_1/tarvio-chats.db')
  const db = new ChatHistoryDb({ locateFile: () => path, now: Date.now, log: console.error })
  for (let chat = 0; chat < count / MESSAGES_EACH; chat++) {
    const messages = Array.from({ length: MESSAGES_EACH }, (_, at) => {
      // The chat's number is part of the id, so ids stay unique across conversations. `Question 7?
      // ` has 12 characters, which makes a content of 240.
      return { id: `${chat}-${at}`, role: 'user' as const, content: `Question ${at}? `.repeat(20), timestamp: at + 1 }
    })
    db.saveMessages({ id: `chat-${chat}`, title: 'Chat', model: null, createdAt: 1, updatedAt: 1 }, messages)
  }
  // The history is written and closed before upload launches the app, which then finds it as
  // something that was there before.
  db.closeChatsDb()
}

async function readAll(page: Page): Promise<string> {
  const took = await page.evaluate(async () => {
    const startedAt = performance.now()
    // Reads one conversation after the other through the bridge, so the yardstick includes a round
    // trip for each. The clock runs inside the page and leaves out the trip from this process.
    for (const { id } of await tarvio.chatListConversations(10_000)) await tarvio.chatGetMessages(id)
    return performance.now() - startedAt
  })
  return inSeconds(took)
}

async function stream(page: Page): Promise<string> {
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
  await watch(page)
  return (await observe(page, () => ask(page))).frame
}

const inSeconds = (ms: number) => `${(ms / 1_000).toFixed(1)} s`
