/** The page where the user talks with agents, with long conversations, a busy agent and a full folder. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow, openPushes } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import { findProcess } from '../test/endurance/left-behind.ts'
import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'
import { type Figure, medianOf } from './figure.ts'
import { withCleanup } from './with-cleanup.ts'
import { workOf } from './work-of.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const CHANNEL_MESSAGES = 100_000
const CHAT_LINES = 5_000
/** Each is followed by what a tool has answered, so that the transcript has 50 MB. */
const TOOL_ANSWER = 'x'.repeat(9_800)
/**
 * So many messages are pushed into the long channel before the arrival of further ones is timed.
 */
const LISTED = 1_000
const ENTRIES = 5_000
const ROUNDS = 9
const WATCH_MS = 15_000
const TYPING_MS = 4_000
const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="900" height="560"/>')}`

/**
 * The app itself creates the agent and the channels, and then its database and files are filled
 * from outside, as making so much through the window would take too long. The measurements share
 * one window and follow one another: first the app at rest, then channels, the chat, and the files
 * beside it.
 */
export async function measure(): Promise<Figure[]> {
  setUp()
  return withCleanup(async (context) => {
    const device = new Device(context)
    device.signIn()
    device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
    const page = await findWindow(context, '/')
    // Runs in the window, where tarvio exists. Only the ids come back, as the rest of the
    // benchmark needs them to find the agent's folder and to address the channels.
    const ids = await page.evaluate(async () => {
      const ada = await tarvio.spawnAgent({ name: 'Ada', role: 'Gardener' })
      if ('error' in ada) throw new Error(ada.error)
      const [org] = await tarvio.getOrgs()
      const create = (name: string) => tarvio.channelsCreate({ name, createdBy: 'user', orgId: org!.id })
      return { ada: ada.agentId, long: (await create('Long')).id, short: (await create('Short')).id }
    })
    await wait(3_000) // the agent's first run
    fillChannel(join(device.home, '.config/Tarvio/profiles/user_1/tarvio-channels.db'), ids.long)
    const folder = join(device.home, '.tarvio/users/user_1/agents', ids.ada)
    const reading = fillTranscript(join(folder, 'transcript.jsonl'))
    mkdirSync(join(folder, 'many'))
    for (let file = 0; file < ENTRIES; file++) writeFileSync(join(folder, 'many', `${file}.txt`), '')
    const app = findProcess(device.home, 'main/index.')!

    await page.getByRole('button', { name: 'Agent Dashboard' }).click()
    // Five seconds to come to rest, so that neither opening the dashboard nor filling the folders
    // counts as idle work.
    await wait(WATCH_MS / 3)
    // Has to be taken before any conversation is opened, as it is the yardstick for the work with
    // the chat open.
    const idle = await workOf([app], WATCH_MS)
    await page.getByRole('navigation', { name: 'Dashboard pages' }).getByRole('button', { name: 'Chat' }).click()
    await wait(WATCH_MS / 3)
    // The order matters: the awaits run one after the other, and each measurement starts from what
    // the one before has left on the screen.
    return [
      ...(await measureChannels(page, ids)),
      ...(await measureChat(page, ids.ada, { app, idle, reading })),
      await measureExplorer(page),
    ]
  })
}

const inMs = (figure: number) => `${figure.toFixed(0)} ms`

/**
 * One statement counts from 1 to 100,000 and inserts a message for each number, which is far
 * quicker than as many single inserts. The number is also the time of creation, so message-100000
 * is the newest. The first parameter is the count, the second the channel.
 */
function fillChannel(path: string, channelId: string) {
  const db = new DatabaseSync(path)
  db.prepare(`
    WITH RECURSIVE numbers(number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM numbers WHERE number < ?)
    INSERT INTO channel_messages (id, channel_id, author_kind, author_id, body, created_at)
    SELECT 'message-' || number, ?, 'user', 'user', 'Message ' || number, number FROM numbers`).run(
    CHANNEL_MESSAGES,
    channelId,
  )
  db.close()
}

/** Answers how long it takes to read the lines of the chat. */
function fillTranscript(path: string): number {
  // The lines lie in the recent past, a second apart: the first is 5,000 seconds old and the last
  // one second.
  const startedAt = Date.now() - CHAT_LINES * 1_000
  const lines = Array.from({ length: CHAT_LINES }, (_, index) => {
    const timestamp = new Date(startedAt + index * 1_000).toISOString()
    const said = {
      timestamp,
      role: index % 2 ? 'assistant' : 'user',
      content: `**Line** ${index}`,
      displayMode: 'chat',
    }
    const tool = { timestamp, role: 'tool', content: TOOL_ANSWER, displayMode: 'hidden' }
    return `${JSON.stringify(said)}\n${JSON.stringify(tool)}\n`
  })
  writeFileSync(path, lines.join(''))
  const readAt = performance.now()
  const texts = readFileSync(path, 'utf8').split('\n')
  // Only lines of the chat are parsed. The tool answers say "hidden" instead and are skipped
  // without parsing, as is the empty text after the last line break.
  for (const text of texts) if (text.includes('"chat"')) JSON.parse(text)
  return performance.now() - readAt
}

/** Until the conversation has a message. */
function openConversation(page: Page, name: string): Promise<number> {
  // The name is pasted into the code, so it must not contain a quote. A row may show more text
  // after the name, hence the comparison of its start. The first look waits for the frame after
  // the click, and the promise stays open until a message is there.
  return page.evaluate<number>(`new Promise((resolve) => {
    const rows = [...document.querySelectorAll('.team-chat-sidebar .kit-list-row button')]
    const startedAt = performance.now()
    rows.find((row) => row.textContent.startsWith('${name}')).click()
    const look = () => {
      if (document.querySelector('.message-group')) resolve(performance.now() - startedAt)
      else requestAnimationFrame(look)
    }
    requestAnimationFrame(look)
  })`)
}

async function measureChannels(page: Page, ids: { long: string; short: string }): Promise<Figure[]> {
  const opened: number[] = []
  const asked: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    // The short channel is still empty, and waiting for its notice makes sure that no message of
    // the long one is left on the page. Otherwise openConversation would find that one and end too
    // early.
    await page.getByRole('button', { name: 'Short' }).click()
    await page.getByText('No messages yet').waitFor()
    opened.push(await openConversation(page, 'Long'))
    // The yardstick is asked from within the page too, so it includes the way to the main process
    // and back.
    asked.push(
      await page.evaluate(async (id) => {
        const startedAt = performance.now()
        await tarvio.channelsListMessages(id, { limit: 50, newestFirst: true })
        return performance.now() - startedAt
      }, ids.long),
    )
  }
  const { push, end } = await openPushes(page)
  // Pushes a message to the window as if it had just been posted, without writing it to the
  // database. Adding the number to the time keeps messages in order even when several are made
  // within the same millisecond. Odd numbers are by ada, even ones by the user.
  const post = (channelId: string, number: number) => {
    const author = { authorKind: 'user', authorId: number % 2 ? 'ada' : 'user' }
    const message = { id: `new-${number}`, channelId, ...author, body: `New ${number}`, createdAt: Date.now() + number }
    return push('channel:message-posted', { ...message, parentMessageId: null, editedAt: null })
  }
  // The numbers go on from the given one, so that no id comes twice within a channel: the long one
  // has 0 to 999 already and is timed with 1,000 to 1,008.
  const timeArrivals = async (channelId: string, from: number) => {
    const times: number[] = []
    for (let number = from; number < from + ROUNDS; number++) {
      const startedAt = performance.now()
      await post(channelId, number)
      // A timeout set within a frame's callback runs after that frame has been drawn, so drawing
      // the message is part of the time.
      await page.evaluate(`new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))`)
      times.push(performance.now() - startedAt)
    }
    return medianOf(times)
  }
  // Not timed. These only fill the list that the next messages arrive in.
  for (let number = 0; number < LISTED; number++) await post(ids.long, number)
  const amongMany = await timeArrivals(ids.long, LISTED)
  await page.getByRole('button', { name: 'Short' }).click()
  const amongFew = await timeArrivals(ids.short, 0)
  await end()
  return [
    {
      figure: `opening a channel of ${CHANNEL_MESSAGES} messages`,
      measured: medianOf(opened),
      yardstick: 'asking for 50 of them',
      yardstickMeasured: medianOf(asked),
    },
    {
      figure: `a message that arrives among ${LISTED}`,
      measured: amongMany,
      yardstick: `among ${ROUNDS}`,
      yardstickMeasured: amongFew,
    },
  ]
}

type Known = { app: number; idle: string; reading: number }

/**
 * Measures the open chat in three ways, in a fixed order: how long it takes to open, what the main
 * process does while nobody touches it, and how quickly keys are handled, first at rest and then
 * while pushes pour in.
 */
async function measureChat(page: Page, agentId: string, { app, idle, reading }: Known): Promise<Figure[]> {
  const opening = await openConversation(page, 'Ada')
  const open = await workOf([app], WATCH_MS)
  // Listens in the capture phase, so that the clock starts before the composer handles the key. It
  // stops after the next frame has been drawn. The times gather in a global list, from which they
  // are fetched later.
  await page.evaluate(`{
    globalThis.keys = []
    document.addEventListener('keydown', () => {
      const startedAt = performance.now()
      requestAnimationFrame(() => setTimeout(() => keys.push(performance.now() - startedAt)))
    }, true)
  }`)
  const type = async () => {
    // Empties the list, so that the keys typed at rest don't count among those typed while the
    // agent is busy.
    await page.evaluate('keys.splice(0)')
    await page.getByRole('textbox', { name: 'Message' }).focus()
    // Types for four seconds with a pause of 80 ms after each key, which makes 50 keys at most.
    for (const endsAt = performance.now() + TYPING_MS; performance.now() < endsAt; await wait(80)) {
      await page.keyboard.type('a')
    }
    return medianOf((await page.evaluate('keys')) as number[])
  }
  const atRest = await type()

  // Without a model the agent's answer is a failure, and its run stays open for what is pushed.
  await page.keyboard.press('Enter')
  const { push, end } = await openPushes(page)
  let isBusy = true
  // Runs beside the typing and is not awaited until that is over. With a pause of 20 ms there are
  // at most 50 tool calls a second, and every fifth brings a new picture of the browser, so at
  // most ten a second.
  const work = (async () => {
    for (let event = 0; isBusy; event++) {
      const of = { agentId, agentName: 'Ada', timestamp: Date.now() }
      const tool = { toolName: 'file_read', toolCallId: `${event}`, params: { path: 'a' }, activityIcons: [] }
      await push('tarvio:agent-activity', { ...of, type: 'tool_start', ...tool })
      if (event % 5 === 0) await push('tarvio:eb-frame-update', { agentId, dataUrl: PICTURE })
      await wait(20)
    }
  })()
  const card = { agentId, runId: 'run', status: 'active', actionCount: 1, startedAt: Date.now(), latestAt: Date.now() }
  await push('tarvio:browser-activity-update', card)
  const busy = await type()
  // This ends the loop above, so it has to come before the await, which would otherwise never
  // return. Pushing is ended last, when nothing is sent any more.
  isBusy = false
  await work
  await end()
  return [
    {
      figure: `opening a chat of ${CHAT_LINES} lines in a transcript of 50 MB`,
      measured: inMs(opening),
      yardstick: 'reading these lines',
      yardstickMeasured: inMs(reading),
    },
    {
      figure: 'work of the main process while it is open',
      measured: open,
      yardstick: 'before it was opened',
      yardstickMeasured: idle,
    },
    {
      figure: 'a key in the composer while the agent does 50 things a second',
      measured: busy,
      yardstick: 'while it does nothing',
      yardstickMeasured: atRest,
    },
  ]
}

async function measureExplorer(page: Page): Promise<Figure> {
  await page.getByRole('tab', { name: 'Files' }).click()
  // Counts what changes in the file panes within 15 seconds: elements, attributes and text. A
  // second call sets the count back to zero and stops the observer of the first, which would
  // otherwise count everything twice.
  const changes = async () => {
    await page.evaluate(`{
      globalThis.changes = 0
      globalThis.observer?.disconnect()
      globalThis.observer = new MutationObserver((seen) => { changes += seen.length })
      observer.observe(document.querySelector('.file-panes'), { subtree: true, childList: true, attributes: true, characterData: true })
    }`)
    await wait(WATCH_MS)
    return `${await page.evaluate('changes')} changes`
  }
  await page.getByRole('button', { name: 'many' }).waitFor()
  // Taken before the folder is opened, as the yardstick.
  const closed = await changes()
  await page.getByRole('button', { name: 'many' }).click()
  await page.getByRole('button', { name: '100.txt' }).waitFor()
  // Gives the list time to be drawn, so that opening the folder is not counted as a change while
  // it is open.
  await wait(1_000)
  return {
    figure: `what is drawn while a folder of ${ENTRIES} entries is open`,
    measured: await changes(),
    yardstick: 'while it is closed',
    yardstickMeasured: closed,
  }
}
