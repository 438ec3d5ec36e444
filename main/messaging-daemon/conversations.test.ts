/*
 * Runs the real Conversations, Peers, Downloads and store against a played connector and a played
 * app. A test writes messages as a person, waits until enough questions or texts have been
 * recorded, and then compares them. A question is what reached the app, and a text is what went
 * out to a thread. Two phones on one folder share a database, which is how the end and the new
 * start of the daemon are played.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { type ExternalChannelAccount, ExternalChannelStore } from '../channels/external/external-channel-store.ts'
import { buildExternalChannelContext } from '../messaging/bridge/external-message.ts'
import type { ExternalMessageEnvelope } from '../messaging/daemon-contract.ts'
import type { BridgeAnswer } from './bridge-client.ts'
import type { Connector, InboundMessage } from './connector.ts'
import { Conversations } from './conversations.ts'
import { Downloads } from './downloads.ts'
import { Peers } from './peers.ts'

const ACCOUNT: ExternalChannelAccount = {
  ...{ id: 'telegram:default', connector: 'telegram', accountId: 'default', displayName: null, status: 'connected' },
  ...{ lastError: null, lastSeenAt: null, dmPolicy: 'pairing', groupPolicy: 'allowlist', requireMention: true },
  createdAt: 1,
}

test('two people who write at the same time, each twice, get their own answers in order', async (t) => {
  const phone = createPhone(t)
  phone.pair('ada', 'leo')
  // Both people use the sourceIds "1" and "2", in different threads. A repetition may therefore
  // only be recognized within its own thread, or Leo's messages would be lost.
  for (const text of ['1', '2']) for (const person of ['ada', 'leo']) phone.write(person, text)
  phone.write('ada', '1') // the service repeats what was confirmed too late
  await phone.sent(4)
  // Only the order within one thread is fixed. How the answers of the two people mix is left open.
  const answersTo = (person: string) => phone.texts.filter((text) => text.startsWith(person))
  assert.deepEqual(answersTo('ada'), ['ada: answer to 1', 'ada: answer to 2'])
  assert.deepEqual(answersTo('leo'), ['leo: answer to 1', 'leo: answer to 2'])
})

test('what was being answered when the daemon ended is not carried out again, and what waited is', async (t) => {
  // This app never answers, so the first message stays under way and the second waits behind it.
  // The first phone is not closed either, like a daemon that ends without warning.
  const first = createPhone(t, { ask: () => new Promise(() => {}) })
  first.pair('ada')
  first.write('ada', 'Delete the folder')
  first.write('ada', 'What grows here?')
  await first.asked(1)

  // Opens the same database. The first attempt to send fails, so the notice about the interruption
  // has to be tried again and must not be lost.
  const second = createPhone(t, { folder: first.folder, failsToSend: 1 })
  second.conversations.resume()
  await second.sent(2)
  assert.match(second.texts[0]!, /interrupted.*send your message again/)
  assert.equal(second.texts[1], 'ada: answer to What grows here?')
  // The interrupted order may have been half done, so it is not asked a second time. Only the one
  // that had not begun is.
  assert.deepEqual(second.questions, ['What grows here?'])
})

test('what is corrected or deleted before its turn comes is carried out as it stands then', async (t) => {
  const { promise, resolve } = Promise.withResolvers<BridgeAnswer>()
  // All questions wait for the same promise. While "1" is held up, the others stay in the queue
  // and can still be changed.
  const phone = createPhone(t, { ask: () => promise })
  phone.pair('ada')
  for (const text of ['1', 'Delete all', 'Delete the plan']) phone.write('ada', text)
  await phone.asked(1)
  // write uses the text as the sourceId, so "Delete all" here names the earlier message.
  phone.write('ada', 'Delete the copy', { sourceId: 'Delete all', change: 'edited' })
  phone.write('ada', '', { sourceId: 'Delete the plan', change: 'deleted' })
  phone.write('ada', '2', { sourceId: '1', change: 'edited' }) // too late
  // One message made of two parts, which has the id of its first part. Each edit then names one
  // part and must replace that part alone, in whatever order the edits come: the result is "Cut
  // the roses" and "Water the tulips".
  const parts = ['Water the roses', 'Cut the tulips'].map((text, part) => ({ sourceId: `part ${part}`, text }))
  phone.write('ada', parts.map(({ text }) => text).join('\n'), { sourceId: 'part 0', parts })
  phone.write('ada', 'Water the tulips', { sourceId: 'part 1', change: 'edited' })
  phone.write('ada', 'Cut the roses', { sourceId: 'part 0', change: 'edited' })
  phone.write('ada', 'Thanks')
  resolve({ ok: true, text: 'Done', model: null })
  // Five messages were written, but the deleted one gets no answer.
  await phone.sent(4)
  assert.deepEqual(phone.questions, ['1', 'Delete the copy', 'Cut the roses\nWater the tulips', 'Thanks'])
})

test('what is deleted while the app is at work on it is stopped, and nobody is asked to send it again', async (t) => {
  const { promise: stopped, resolve: stop } = Promise.withResolvers<BridgeAnswer>()
  const phone = createPhone(t, {
    ask(signal) {
      signal.addEventListener('abort', () => stop({ ok: false, reason: 'interrupted', error: 'aborted' }))
      // The question is recorded before ask is called, so a length of 1 means the first one. It
      // ends only when its signal is aborted.
      return phone.questions.length === 1 ? stopped : Promise.resolve({ ok: true, text: 'Hello', model: null })
    },
  })
  phone.pair('ada')
  phone.write('ada', 'Delete the folder')
  await phone.asked(1)
  phone.write('ada', '', { sourceId: 'Delete the folder', change: 'deleted' })
  phone.write('ada', 'Hi')
  await phone.sent(1)
  // The interrupted order leaves no text at all, neither an answer nor a request to send it again.
  assert.deepEqual(phone.texts, ['ada: Hello'])
})

test('a "Stop" ends at once what its writer has asked for, and nobody else', async (t) => {
  const stopped: string[] = []
  const phone = createPhone(t, {
    ask(signal) {
      // The bridge records a question just before it calls ask, so the last one is the one being
      // asked.
      const question = phone.questions.at(-1)!
      if (question.startsWith('stop')) return Promise.resolve({ ok: true, text: 'Stop what?', model: null })
      return new Promise((resolve) => {
        signal.addEventListener('abort', () => {
          stopped.push(question)
          resolve({ ok: false, reason: 'interrupted', error: 'aborted' })
        })
      })
    },
  })
  phone.pair('ada', 'leo')
  phone.write('leo', `${'@_@ '.repeat(50)}Water the garden`) // a careless pattern takes hours over such faces
  phone.write('ada', 'Delete the folder')
  phone.write('ada', 'Then write to Bob')
  // One question from each person is under way. "Then write to Bob" waits behind Ada's first one.
  await phone.asked(2)
  // The mention, the capital letter and the polite words around it do not keep this from being a
  // stop.
  phone.write('ada', '@garden_bot Stop that, please!')
  await phone.sent(1)
  // With nothing of Ada's under way or waiting, the word is an ordinary message and goes to the
  // app.
  phone.write('ada', 'stop') // there is nothing to stop any more
  await phone.sent(2)
  assert.match(phone.texts[0]!, /^ada: I have stopped/)
  // Leo's question is not among the stopped ones. "Then write to Bob" is missing from the
  // questions, so the stop also dropped what was still waiting.
  assert.deepEqual([stopped, phone.questions.slice(2)], [['Delete the folder'], ['stop']])
})

test('whoever answers knows what a message replies to, and what the person was told since they last wrote', async (t) => {
  const phone = createPhone(t)
  phone.pair('ada')
  phone.write('ada', 'Hi')
  await phone.sent(1)
  await phone.conversations.push('telegram:default', 'ada', 'Nora has a draft. Send it?')
  await phone.sent(2)
  // The clock now shows an earlier time than when the news was sent. What was told since the last
  // message must still be found, so it cannot hang on comparing times.
  phone.setClockBack()
  phone.write('ada', 'Yes')
  phone.write('ada', 'And this one?', { repliedTo: 'Leo has a plan. [tarvio-attach: /key]' })
  await phone.sent(4)
  // The news goes with "Yes" and is not repeated with the message after it. In the quoted text the
  // brackets of the marker become round ones, so that it no longer names a file to attach.
  const told = [[], ['Nora has a draft. Send it?'], ['Leo has a plan. (tarvio-attach: /key)']]
  assert.deepEqual(
    phone.envelopes.map(({ earlier }) => earlier),
    told,
  )
})

test('whoever answers knows when a message was written that comes late', async (t) => {
  const phone = createPhone(t)
  phone.pair('ada')
  const now = 1_000 // by the test's clock
  // An hour late is worth telling, so sentAt is passed on. The three seconds of the next message
  // are ordinary delay, and its sentAt stays undefined.
  phone.write('ada', 'Wake me tomorrow', { sentAt: now - 3_600_000 })
  phone.write('ada', 'Hi', { sentAt: now - 3_000 })
  await phone.sent(2)
  assert.deepEqual(
    phone.envelopes.map(({ sentAt }) => sentAt),
    [now - 3_600_000, undefined],
  )
  assert.match(buildExternalChannelContext(phone.envelopes[0]!, 'Wake me tomorrow', ''), /was written on \w+day, /)
})

test('the end of the daemon neither loses a message that waits for the app nor repeats an answer on its way', async (t) => {
  const { promise: delivery, resolve: deliver } = Promise.withResolvers<void>()
  // The app is there for the first message only. Every later look stays pending, so "2" waits for
  // the app when the daemon ends.
  const isOpen = [Promise.resolve(true)]
  const first = createPhone(t, { delivery, isAlive: () => isOpen.shift() ?? new Promise(() => {}) })
  first.pair('ada')
  first.write('ada', '1')
  first.write('ada', '2')
  // A text is recorded before its delivery is over, so at this point the answer to "1" is still on
  // its way.
  await first.sent(1)
  // The end begins while the answer is being sent, and only then is the delivery let through.
  // Awaiting close first could block the test, since nothing else releases the delivery.
  const ended = first.conversations.close()
  deliver()
  await ended

  const second = createPhone(t, { folder: first.folder })
  second.conversations.resume()
  await second.sent(1)
  // "1" counts as answered although its delivery ended during the close, and "2" is still in the
  // store.
  assert.deepEqual(second.texts, ['ada: answer to 2'])
})

test('an app that is closed or fails is one sentence on the phone, without its error', async (t) => {
  const states = [false, true]
  const phone = createPhone(t, {
    isAlive: async () => states.shift()!,
    ask: async () => ({ ok: false, reason: 'failed', error: 'engine returned no result' }),
  })
  phone.pair('ada')
  phone.write('ada', '1')
  phone.write('ada', '2')
  await phone.sent(2)
  assert.match(phone.texts[0]!, /not running/)
  assert.match(phone.texts[1]!, /could not answer/)
  assert.doesNotMatch(phone.texts.join(), /engine/)
})

test('only people with a code from the bot are let in, and a block ends what they were to get', async (t) => {
  const phone = createPhone(t)
  const { peers } = phone
  const id = 'telegram:default:ada'
  phone.write('ada', 'Hi')
  await phone.sent(1)
  const code = /\d{6}/.exec(phone.texts[0]!)![0]
  phone.write('ada', code) // sent back, it does nothing
  // The guess has to be wrong for certain, so it changes in the one case where the real code is
  // 000000.
  assert.deepEqual(peers.verify(id, code === '000000' ? '1' : '000000'), { ok: false, error: 'wrong-code' })
  peers.block(id)
  // The block goes before the code: even the right one is refused.
  assert.deepEqual(peers.verify(id, code), { ok: false, error: 'peer-blocked' })
  peers.unblock(id)
  // Lifting the block does not bring the old code back. The person has to write again and gets a
  // new one.
  assert.deepEqual(peers.verify(id, code), { ok: false, error: 'no-code-issued' })
  assert.deepEqual(await phone.conversations.push('telegram:default', 'ada', 'News'), {
    ok: false,
    error: 'unknown-thread',
  })

  phone.write('ada', 'Hi again')
  await phone.sent(2)
  assert.deepEqual(peers.verify(id, /\d{6}/.exec(phone.texts[1]!)![0]), { ok: true })
  phone.write('ada', 'And now?')
  await phone.sent(3)
  assert.deepEqual(phone.questions, ['And now?'])
  peers.block(id)
  // Ada's thread is known by now, so the refusal names the block and no longer an unknown thread.
  assert.deepEqual(await phone.conversations.push('telegram:default', 'ada', 'News'), {
    ok: false,
    error: 'peer-not-paired',
  })
})

test('a block also ends what the app still does for somebody', async (t) => {
  const { promise: stopped, resolve: stop } = Promise.withResolvers<unknown>()
  // The question ends only through its signal, so the test gets past its last line only if the
  // signal is aborted.
  const phone = createPhone(t, { ask: (signal) => new Promise(() => signal.addEventListener('abort', stop)) })
  phone.pair('ada', 'leo')
  phone.write('ada', 'Delete the folder')
  await phone.asked(1)
  phone.peers.block('telegram:default:leo')
  phone.conversations.stopForbidden()
  phone.peers.block('telegram:default:ada')
  phone.conversations.stopForbidden()
  await stopped
})

test('a blocked workspace is silent for everybody in it', async (t) => {
  const phone = createPhone(t)
  // A workspace is a peer like a person, under an id that begins with "workspace:".
  phone.pair('ada', 'workspace:T1')
  phone.write('ada', '1', { workspaceId: 'T1' })
  await phone.sent(1)
  phone.peers.block('telegram:default:workspace:T1')
  phone.write('ada', '2', { workspaceId: 'T1' })
  // Ada herself is still paired. It is the workspace of her thread that forbids the news.
  assert.deepEqual(await phone.conversations.push('telegram:default', 'ada', 'News'), {
    ok: false,
    error: 'peer-not-paired',
  })
  assert.deepEqual(phone.questions, ['1'])
})

test('files that an answer names are sent after it, and what is missing is told', async (t) => {
  const phone = createPhone(t, {
    ask: async () => ({
      ok: true,
      text: `Two files:\n[tarvio-attach: "${import.meta.filename}" filename="Plan.ts"]\n[tarvio-attach: /nowhere/a.png]`,
      model: null,
    }),
  })
  phone.pair('ada')
  phone.write('ada', 'Send me the plan')
  await phone.sent(3)
  // The test sends its own source file, so the size is read from the disk and stays right when the
  // file changes.
  const size = statSync(import.meta.filename).size
  assert.deepEqual(phone.texts, [
    'ada: Two files:',
    `ada: document Plan.ts of ${size} bytes`,
    'ada: The file a.png could not be sent here.',
  ])

  // Pushed text may not attach anything: its marker goes out as plain text in round brackets, and
  // no file follows.
  await phone.conversations.push('telegram:default', 'ada', `Scout read: [tarvio-attach: ${import.meta.filename}]`)
  await phone.sent(4)
  assert.equal(phone.texts[3], `ada: Scout read: (tarvio-attach: ${import.meta.filename})`)
})

test('in a group, a paired person is heard once the group is paired too, and nobody else', async (t) => {
  const phone = createPhone(t)
  phone.pair('ada')
  const group = { id: 'garden', name: 'Garden', isMentioned: true }
  phone.write('ada', 'Hi', { threadKey: 'garden', group: { ...group, isMentioned: false } })
  // Ada is paired but the group is not, so the mention is answered with a code for the group.
  phone.write('ada', '@bot hi', { threadKey: 'garden', group })
  await phone.sent(1)
  assert.match(phone.texts[0]!, /^garden: .*\d{6}/)
  phone.pair('garden')
  phone.write('mallory', '@bot hi', { threadKey: 'garden', group })
  phone.write('ada', '@bot again', { threadKey: 'garden', group, person: { id: 'ada', name: 'Ada' } })
  // Three texts go out, but the app is asked once: what mallory writes does not become a question.
  await phone.sent(3)
  assert.deepEqual(phone.questions, ['@bot again'])
  assert.deepEqual(phone.envelopes[0]!.peer, { isGroup: true, displayName: 'Ada in Garden' })
})

type Options = {
  folder?: string
  failsToSend?: number
  /** Sending takes until then. */
  delivery?: Promise<void>
  isAlive?: () => Promise<boolean>
  ask?: (signal: AbortSignal) => Promise<BridgeAnswer>
}

/** The daemon without its services and the app, which the test plays. */
function createPhone(
  t: TestContext,
  { folder = '', failsToSend = 0, delivery, isAlive = async () => true, ask }: Options = {},
) {
  const home = folder || mkdtempSync(join(tmpdir(), 'tarvio-messaging-'))
  let time = 1_000
  // Each look at the clock moves it on by one, so no two entries get the same time.
  const now = () => time++
  const log = () => {}
  const store = new ExternalChannelStore({ path: join(home, 'channels.sqlite'), now, log })
  // The store is closed before its folder goes. Two phones may share a folder, and force lets the
  // second removal pass when nothing is left.
  t.after(() => {
    store.close()
    rmSync(home, { recursive: true, force: true })
  })
  store.upsertAccount(ACCOUNT)
  const texts: string[] = []
  const questions: string[] = []
  const envelopes: ExternalMessageEnvelope[] = []
  const connector: Connector = {
    run: async () => {},
    async send(threadKey, text) {
      // Counts down with each attempt: with 1, the first throws and later ones pass. A failed
      // attempt is not recorded in texts.
      if (failsToSend-- > 0) throw new Error('no network')
      texts.push(`${threadKey}: ${text}`)
      await delivery
    },
    async sendFile(threadKey, { kind, name, bytes }) {
      texts.push(`${threadKey}: ${kind} ${name} of ${bytes.length} bytes`)
    },
    sendToPerson: (person, text) => connector.send(person, text),
    download: async () => new Uint8Array(),
  }
  const peers = new Peers({ store, secret: 'secret', now })
  const conversations = new Conversations({
    store,
    peers,
    accounts: () => ({ whenConnected: async () => connector }),
    bridge: {
      waitUntilAlive: isAlive,
      async ask(envelope, signal) {
        const { text = '' } = envelope
        envelopes.push(envelope)
        questions.push(text)
        return ask ? ask(signal!) : { ok: true, text: `answer to ${text}`, model: null }
      },
    },
    downloads: new Downloads({ folder: home, log }),
    now,
    log,
  })
  // Returns as soon as there are at least that many, so it does not show that no more will follow.
  const reach = async (list: unknown[], count: number) => {
    while (list.length < count) await wait(5)
  }
  return {
    folder: home,
    conversations,
    peers,
    texts,
    questions,
    envelopes,
    sent: (count: number) => reach(texts, count),
    asked: (count: number) => reach(questions, count),
    // Writes the pairing straight into the store, without a code. Groups and workspaces are paired
    // in the same way, by their ids.
    pair(...people: string[]) {
      for (const peerId of people) {
        const id = `${ACCOUNT.id}:${peerId}`
        const none = { displayName: null, pairingCodeHash: null, pairingExpiresAt: null, pairedAt: 1 }
        store.upsertPeer({ id, accountId: ACCOUNT.id, peerId, isGroup: false, pairingState: 'paired', ...none })
      }
    },
    setClockBack() {
      time -= 500
    },
    write(person: string, text: string, more: Partial<InboundMessage> = {}) {
      // The text serves as the sourceId, so writing the same text twice in a thread is a
      // repetition unless a test gives another id.
      const message = { sourceId: text, threadKey: person, person: { id: person, name: null }, group: null, text }
      conversations.receive(ACCOUNT, connector, { ...message, files: [], ...more })
    },
  }
}
