/** The chat as its user sees it: the whole app in a real browser window, with a scripted model behind it. */
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { ChatHistoryDb } from '../main/engine/history/chat-history-db.ts'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import { startOutside } from '../test/fakes/outside.ts'
import type { ChatMessageRecord } from '../window-bridge/chat.ts'
import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'
import { ANSWER_MS, ask, CHUNKS, inMs, MODEL, observe, PARTS, streamAnswer, type, watch } from './chat-page.ts'
import { type Figure, timeInTurns } from './figure.ts'
import { withCleanup } from './with-cleanup.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
/**
 * The callbacks given to `evaluate` run in the page. These declarations tell the compiler about
 * globals that exist there and not in this process.
 */
declare const requestAnimationFrame: (run: (now: number) => void) => void
declare const document: {
  querySelector(selector: string): object | null
  dispatchEvent(event: { detail?: unknown }): boolean
}

const MESSAGES = 10_000
/**
 * Has to be even, because the yardstick is the entry at ANSWERS / 2 - 1: with 20 answers that is
 * index 9, the memory after the tenth.
 */
const ANSWERS = 20

export async function measure(): Promise<Figure[]> {
  setUp()
  return withCleanup(async (context) => {
    const outside = await startOutside()
    context.after(outside.stop)
    const device = new Device(context)
    device.signIn()
    // The history must be in place before the launch. The call also returns the time for reading
    // the rows, which later serves as a yardstick.
    const reading = await storeConversation(device)
    device.launch([], { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
    const page = await findWindow(context, '/')
    await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
    await watch(page)

    // Comes first because everything below is measured in the conversation it opens.
    const opening = await openConversation(page)
    // Typing without a question asked gives the yardsticks for frames, keys and saves; the same
    // typing then goes on while an answer streams.
    const atRest = await observe(page, () => type(page))
    outside.on(MODEL, streamAnswer(ANSWER_MS))
    const streaming = await observe(page, () => ask(page, () => type(page)))
    // Only the memory counts from here on, so the answers come ten times as fast to keep twenty of
    // them short.
    outside.on(MODEL, streamAnswer(ANSWER_MS / 10))
    const memory = await memoryAfterAnswers(page)

    const yardstick = 'while nothing is written'
    const work = `while ${CHUNKS} chunks join ${MESSAGES} messages`
    return [
      {
        figure: `opening a conversation of ${MESSAGES} messages`,
        measured: inMs(opening),
        yardstick: 'reading its rows',
        yardstickMeasured: reading,
      },
      { figure: `99 of 100 frames ${work}`, measured: streaming.frame, yardstick, yardstickMeasured: atRest.frame },
      { figure: `a key in the composer ${work}`, measured: streaming.key, yardstick, yardstickMeasured: atRest.key },
      {
        figure: `messages saved ${work}`,
        measured: `${streaming.saves}`,
        yardstick: `in the ${ANSWER_MS / 1_000} seconds before`,
        yardstickMeasured: `${atRest.saves}`,
      },
      {
        figure: `memory of the page after ${ANSWERS} such answers`,
        measured: memory.at(-1)!,
        yardstick: 'after half of them',
        yardstickMeasured: memory[ANSWERS / 2 - 1]!,
      },
    ]
  })
}

async function storeConversation(device: Device): Promise<string> {
  const path = join(device.home, '.config/Tarvio/profiles/user_1/tarvio-chats.db')
  const db = new ChatHistoryDb({ locateFile: () => path, now: Date.now, log: console.error })
  const messages = Array.from({ length: MESSAGES }, (_, index): ChatMessageRecord => {
    // Questions and answers alternate, starting with a question at index 0, which makes 5,000 of
    // each. The answers go through PARTS by index, so their contents vary.
    const isAnswer = index % 2 === 1
    const content = isAnswer ? PARTS[index % PARTS.length]! : `Question ${index}?`
    return { id: `${index}`, role: isAnswer ? 'assistant' : 'user', content, timestamp: index + 1 }
  })
  db.saveMessages({ id: 'long', title: 'Long', model: null, createdAt: 1, updatedAt: Date.now() }, messages)
  // Uses the store's own database, so the rows must be read before closeChatsDb.
  const rows = db.openChatsDb().prepare('SELECT * FROM messages WHERE conversation_id = ? ORDER BY created_at')
  const [read] = await timeInTurns(10, () => rows.all('long'))
  // Closed before the app is launched and opens the same history.
  db.closeChatsDb()
  return read!
}

async function openConversation(page: Page): Promise<number> {
  await page.getByRole('button', { name: 'Resume a previous session' }).click()
  // Click and clock run in the page, which leaves out the connection to the browser. The loop ends
  // with the first item drawn, not with all 10,000 messages, and looks once per frame. It measures
  // something only if no conversation item is on the page before the click.
  return page.getByText('Long', { exact: true }).evaluate(async (row) => {
    const startedAt = performance.now()
    row.click()
    while (!document.querySelector('.conversation-item')) await new Promise(requestAnimationFrame)
    return performance.now() - startedAt
  })
}

async function memoryAfterAnswers(page: Page): Promise<string[]> {
  const devtools = await page.context().newCDPSession(page)
  const used: string[] = []
  for (let answer = 0; answer < ANSWERS; answer++) {
    await ask(page)
    // Without a collection the figure would include garbage of the last answer, and growth from
    // one answer to the next would be hidden by chance.
    await devtools.send('HeapProfiler.collectGarbage')
    const { usedSize } = await devtools.send('Runtime.getHeapUsage')
    // One entry for each answer, in order, in millions of bytes: 84,300,000 becomes `84.3 MB`.
    used.push(`${(usedSize / 1e6).toFixed(1)} MB`)
  }
  return used
}
