/**
 * People write to a Telegram bot while the app and its messaging daemon end at random moments. Each message is answered or asked
 * for again, in order, and none is carried out twice.
 */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { ExternalChannelStore } from '../../main/channels/external/external-channel-store.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { TarvioDaemonBridge } from '../../window-bridge/tarvio-daemon-bridge.ts'
import { DEVTOOLS_PORT, findWindow } from '../app/app-window.ts'
import { Device } from '../app/device.ts'
import { type Answer, chat, startOutside } from '../fakes/outside.ts'
import { startTelegram } from '../fakes/telegram.ts'
import type { Trial } from './trial.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
declare const tarvioDaemon: TarvioDaemonBridge

const ACCOUNT = 'telegram:default'
const PEOPLE = ['Ada', 'Leo', 'Mia']
const MAX_MESSAGES = 12
const MAX_PAUSE_MS = 400
const REPLY_TIMEOUT_MS = 60_000
const CHECK_MS = 50

/**
 * `written` holds the questions since the last check, in the order they were sent. `heard` is how
 * many of the bot's messages to this chat were already checked.
 */
type Person = { name: string; chatId: string; written: string[]; heard: number }

export async function run(trial: Trial): Promise<string> {
  const { random } = trial
  const outside = await startOutside()
  trial.after(() => outside.stop())
  const telegram = startTelegram(outside)
  const carriedOut: string[] = []
  // Plays the model. It names the question in its answer, so that findFaults can tell which reply
  // belongs to which question. Of several questions in the last user message, the last one counts.
  const answer: Answer = async (call, response) => {
    const { messages, tools } = call.body as { messages: { role: string; content: unknown }[]; tools?: unknown[] }
    const asked = JSON.stringify(messages.findLast(({ role }) => role === 'user'))
      .match(/question-\w+/g)
      ?.at(-1)
    // Noted on arrival, before the pause, so a call whose answer never reaches the app counts too.
    if (asked && tools) carriedOut.push(asked) // the other calls are those by which the app makes its notes
    await wait(random.below(MAX_PAUSE_MS))
    await chat([`Answer to ${asked}`])(call, response)
  }
  outside.on('POST api.openai.com/v1/chat/completions', answer)

  const device = new Device(trial)
  trial.device = device
  device.signIn()
  const launch = () =>
    device.launch([], { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  // Both are replaced by endSomething when the app itself ends, so later steps must use these
  // variables and keep no copies.
  let app = launch()
  let page = await findWindow(trial, '/')
  const people = await letIn(page, telegram)
  const path = join(device.home, '.config/Tarvio/profiles/user_1/external-channels.sqlite')
  // Opens the database of the app itself, to see which threads are open and which message has
  // which reply.
  const store = new ExternalChannelStore({ path, now: Date.now, log: console.error, lockTimeoutMs: 5_000 })
  trial.after(() => store.close())

  const endSomething = async () => {
    const what = random.pick(['the daemon is killed', 'the app is killed', 'the app quits'])
    if (what === 'the daemon is killed') {
      // The log names every daemon started so far, and only the last one can still be running.
      const [, pid] = [...device.log.matchAll(/dev daemon child spawned pid=(\d+)/g)].at(-1)!
      process.kill(Number(pid), 'SIGKILL')
      // The app has survived here, so its page can ask for the daemon again, with the call that
      // letIn also uses.
      await page.evaluate(() => tarvioDaemon.install())
    } else {
      await app.terminate(what === 'the app is killed' ? 'SIGKILL' : undefined)
      app = launch()
      // The old page went with the app.
      page = await findWindow(trial, '/')
    }
    return what
  }

  let messages = 0
  while (trial.nextRound()) {
    // Not awaited yet, so that the end falls somewhere among the messages below. It comes after
    // less than 12 × 400 = 4,800 ms, which may also be after the last message.
    const ending = wait(random.below(MAX_MESSAGES * MAX_PAUSE_MS)).then(endSomething)
    for (let count = 1 + random.below(MAX_MESSAGES); count > 0; count--) {
      const person = random.pick(people)
      // The number goes on through all rounds, as in question-Ada0, question-Mia1, so no text
      // occurs twice and questions can be found by their text alone.
      const question = `question-${person.name}${messages++}`
      person.written.push(question)
      telegram.write(person.name, question)
      await wait(random.below(MAX_PAUSE_MS))
    }
    // The time for replies starts only after the end and any new start are over.
    const what = await ending
    const deadline = performance.now() + REPLY_TIMEOUT_MS
    // The store alone is not enough: a message that the app has not fetched yet has no open thread
    // there.
    const isDone = () => store.listOpenThreads().length === 0 && telegram.isRead
    // Running out of time throws nothing; findFaults then reports the questions without a reply.
    while (!isDone() && performance.now() < deadline) await wait(CHECK_MS)
    for (const person of people) {
      for (const fault of findFaults(person, telegram, store)) trial.found(`${fault} (${what})`)
    }
    const repeated = carriedOut.find((question, index) => carriedOut.indexOf(question) !== index)
    if (repeated) trial.found(`${repeated} was carried out twice (${what})`)
    trial.progress(() => `${messages} messages`)
  }
  return `${messages} messages`
}

type Telegram = ReturnType<typeof startTelegram>

/**
 * Sets up the provider key and the bot, then pairs each person: they write, get a message with a
 * six-digit code, and the page confirms it.
 */
async function letIn(page: Page, telegram: Telegram): Promise<Person[]> {
  await page.evaluate(async () => {
    await tarvio.addProviderKey('user-openai', 'sk-test')
    await tarvioDaemon.install()
    await tarvioDaemon.saveTelegramToken('123:abc')
    await tarvioDaemon.startConnector('telegram:default')
  })
  return Promise.all(
    PEOPLE.map(async (name) => {
      const chatId = telegram.write(name, 'Hello')
      const [invitation] = await telegram.received(chatId, 1)
      // Handed over as an argument, since the function runs in the page and cannot see the
      // variables here.
      const peer = [`${ACCOUNT}:${chatId}`, /\d{6}/.exec(invitation!)![0]] as const
      await page.evaluate(([id, code]) => tarvioDaemon.verifyPairingCode(id, code), peer)
      // The invitation is the one message heard so far.
      return { name, chatId, written: [], heard: 1 }
    }),
  )
}

/** In what the person has heard since the last time. After a kill, the latest reply may come twice. */
function findFaults(person: Person, telegram: Telegram, store: ExternalChannelStore): string[] {
  const { name, chatId, written, heard } = person
  // Room for each question with its reply, and one more: 3 questions make a limit of 7.
  const stored = store.listMessages(ACCOUNT, chatId, 2 * written.length + 1)
  const hasReply = (id: string | null) => stored.some(({ replyToSourceId }) => replyToSourceId === id)
  // Lost is a question that was never stored, or one that no stored message replies to.
  const lost = written.filter((question) => {
    const message = stored.find(({ text }) => text === question)
    return !message || !hasReply(message.sourceMessageId)
  })
  const replies = telegram.sent.filter(({ chat_id }) => chat_id === chatId).map(({ text }) => text)
  // Turns each new answer into the place of its question in `written`, or -1 if it is not there;
  // other messages are left out. Places 0, 0, 1 pass, as a repeated reply does not go backwards,
  // while 1, 0 is reported as another order.
  const places = replies.slice(heard).flatMap((reply) => {
    const question = /^Answer to (.*)/.exec(reply)?.[1]
    return question ? [written.indexOf(question)] : []
  })
  // Starts the next round's check. `written` gets a new list, so the one read above stays as it
  // was.
  Object.assign(person, { written: [], heard: replies.length })
  return [
    ...lost.map((question) => `${question} got no reply`),
    ...(places.includes(-1) ? [`${name} got an answer to what they had not asked`] : []),
    ...(places.some((place, index) => place < places[index - 1]!) ? [`${name} got answers in another order`] : []),
  ]
}
