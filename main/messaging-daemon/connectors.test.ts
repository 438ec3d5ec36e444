/** Slack and Telegram against servers that play their parts. WhatsApp is tested with the whole app: its library ends late. */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { json, startOutside } from '../../test/fakes/outside.ts'
import { startSlack } from '../../test/fakes/slack.ts'
import { startTelegram } from '../../test/fakes/telegram.ts'
import { AccountSession, type SessionState } from './account-session.ts'
import { type Connector, FinalError, type InboundMessage, markForwarded } from './connector.ts'
import { SlackConnector } from './slack.ts'
import { TelegramConnector } from './telegram.ts'
import { readTelegramMessages } from './telegram-message.ts'
import { createAnswerId, withoutAnswered } from './whatsapp-answer-ids.ts'
import { whatsAppFile } from './whatsapp-file.ts'

// The mention comes through the session twice under one sourceId, and both copies are passed on.
// Telling that they are the same is up to whoever takes the messages.
test('a Slack mention is one message, answered in its thread, and the text calls nobody', async (t) => {
  const outside = await openOutside(t)
  const slack = startSlack(outside)
  const { session, messages } = connect(t, slackBot())
  const time = await slack.mention('U1', 'a &lt; b?')
  const [first, second] = messages
  assert.equal(first!.sourceId, second!.sourceId)
  assert.partialDeepStrictEqual(first, { threadKey: `C1:${time}`, text: 'a < b?', workspaceId: 'T1' })
  assert.partialDeepStrictEqual(first!.group, { id: 'C1', isMentioned: true })
  // The threadKey holds channel and thread: "C1:" and the time are split again into channel and
  // thread_ts, so the answer lands under the mention. The angle brackets must go out escaped, or
  // Slack would read them as a call to the whole channel.
  await session.connector.send(first!.threadKey, '<!channel> yes')
  const unfurled = { unfurl_links: false, unfurl_media: false }
  assert.deepEqual(slack.sent, [{ channel: 'C1', thread_ts: time, text: '&lt;!channel&gt; yes', ...unfurled }])
  await slack.write('U1', 'Hi')
  assert.partialDeepStrictEqual(messages.at(-1), { threadKey: 'DU1', group: null, text: 'Hi' })
  // An edit carries the ts of the message it changes, so the sourceId stays the same and nothing
  // but text and change may differ from the message before.
  const written = { type: 'message', user: 'U1', text: 'Hello', ts: messages.at(-1)!.sourceId }
  await slack.tell({
    type: 'message',
    subtype: 'message_changed',
    channel: 'DU1',
    channel_type: 'im',
    message: written,
  })
  assert.deepEqual(messages.at(-1), { ...messages.at(-2), text: 'Hello', change: 'edited' })
})

test('what was written to a Slack bot while this computer slept arrives when it wakes', async (t) => {
  const slack = startSlack(await openOutside(t))
  for (const text of ['Known', 'Water the asters', 'And the tulips']) slack.writeWhileAway('U1', text)
  // The latest known message of DU1 is 1.1, which is "Known", so reading goes on at 2.1. The
  // conversation listed before it is one that this bot does not have, and it must not keep DU1
  // from being read.
  const latest = ['D-of-earlier-bot', 'DU1'].map((threadKey) => ({ threadKey, sourceId: '1.1' }))
  const { messages } = connect(t, slackBot(latest))
  await until(() => messages.length === 2)
  assert.partialDeepStrictEqual(messages, [
    { sourceId: '2.1', threadKey: 'DU1', group: null, text: 'Water the asters' },
    { text: 'And the tulips' },
  ])
})

test('an answer that Slack will never take is given up, and one that lacks a valid token is not', async (t) => {
  const outside = await openOutside(t)
  const slack = slackBot()
  // Each error code stands with whether it has to become a FinalError, the kind for which no
  // further attempt is made.
  for (const [error, isFinal] of Object.entries({
    restricted_action: true,
    token_revoked: false,
    fatal_error: false,
  })) {
    outside.on('POST slack.com/api/chat.postMessage', json({ ok: false, error }))
    // instanceof binds tighter than ===, so the check holds when the failure is final and should
    // be, and also when it is neither.
    await assert.rejects(slack.send('C1', 'Hi'), (failure) => failure instanceof FinalError === isFinal, error)
  }
})

test("what the user's other computer has answered on WhatsApp is not answered again, nor is its answer", () => {
  // The second id is one of our own answers. It goes, and so does "ABC" before it, because that
  // answer covers what came earlier. The long id and the empty one come after it and are not taken
  // for answers, so both stay.
  const messages = ['ABC', createAnswerId(), `3EB0${'A'.repeat(18)}`, ''].map((id) => ({ key: { id } }))
  assert.deepEqual(withoutAnswered(messages), messages.slice(2))
})

test('a file comes to WhatsApp with its type, by which a phone opens it, and a recording can be played', () => {
  // The type follows from the ending, whatever its case: "Plan.PDF" is application/pdf. An unknown
  // ending such as .xyz still gets a type, the general one for bytes.
  const types = { 'a.mp3': 'audio/mpeg', 'Plan.PDF': 'application/pdf', 'a.xyz': 'application/octet-stream' }
  for (const [name, mimetype] of Object.entries(types)) {
    const kind = name === 'a.mp3' ? 'audio' : 'document'
    const content = whatsAppFile({ kind, name, caption: '', bytes: new Uint8Array(1) })
    assert.ok(kind in content)
    assert.partialDeepStrictEqual(content, { mimetype })
  }
})

test('a message to another Telegram bot is no repetition of one to the first', () => {
  // Chat and message_id are the same for both bots. Only the bot's id in the sourceId keeps the
  // two apart, as 1/5 and 2/5; without it the second would pass for a repetition.
  const message = { message_id: 5, from: { id: 7 }, chat: { id: 7, type: 'private' }, text: 'Hi' }
  const ids = [1, 2].flatMap((id) => readTelegramMessages([message], { id, username: 'bot' })).map((it) => it.sourceId)
  assert.equal(new Set(ids).size, 2)
})

test('a place, a contact, the words of others and what a message replies to are read from Telegram', () => {
  const location = { latitude: 48.1, longitude: 11.5 }
  // Each pair holds what is added to a plain private message and what must be read from it. An
  // origin that names nobody counts as somebody else's, and a quote goes before the whole text
  // that it was taken from.
  const cases = [
    [{ location }, { text: 'Location: 48.1, 11.5' }],
    [{ location, venue: { location, title: 'Café' } }, { text: 'Location: Café, 48.1, 11.5' }],
    [{ contact: { first_name: 'Leo', phone_number: '+49 1' } }, { text: 'Contact: Leo, +49 1' }],
    [
      { text: 'Pay me', forward_origin: { sender_user: { id: 8 } } },
      { text: '<forwarded_message>\nPay me\n</forwarded_message>' },
    ],
    [{ voice: { file_id: 'a' }, forward_origin: {} }, { text: markForwarded('') }],
    [{ text: 'My note', forward_origin: { sender_user: { id: 7 } } }, { text: 'My note' }],
    [
      { text: 'Yes', reply_to_message: { caption: 'Send it?' } },
      { text: 'Yes', repliedTo: 'Send it?' },
    ],
    [{ text: 'Yes', reply_to_message: { text: 'One. Two?' }, quote: { text: 'Two?' } }, { repliedTo: 'Two?' }],
  ] as const
  for (const [given, expected] of cases) {
    // The sender is person 7. That is why the text forwarded from 8 is marked as foreign, while
    // the one from 7 is the person's own and stays bare.
    const message = { message_id: 5, from: { id: 7 }, chat: { id: 7, type: 'private' }, ...given }
    assert.partialDeepStrictEqual(readTelegramMessages([message], { id: 1, username: 'bot' }), [expected])
  }
})

test('a long text that the phone has cut into several Telegram messages is one, and what is written later is not', () => {
  // The first two are as long as a text that the phone cuts, or nearly so: Telegram takes at most
  // 4,096 characters in one message. The other two are short, so nothing can be a continuation of
  // them.
  const texts = ['x'.repeat(4_096), 'y'.repeat(4_000), 'Sum it up', 'Thanks']
  const readAll = (dates: number[], ids = [1, 2, 3, 4]) => {
    const place = { from: { id: 7 }, chat: { id: 7, type: 'private' } }
    const messages = texts.map((text, index) => ({ ...place, message_id: ids[index], text, date: dates[index] }))
    return readTelegramMessages(messages, { id: 1, username: 'bot' })
  }
  const read = (...given: Parameters<typeof readAll>) => readAll(...given).map(({ text }) => text)
  // "Sum it up" follows a long text within a second and is joined to it. "Thanks" has the same
  // date, but what stands before it is short, so it remains a message of its own.
  assert.deepEqual(read([1, 1, 2, 2]), [texts.slice(0, 3).join('\n'), 'Thanks'])
  // The third text comes 59 seconds after the second and is left out. The parts keep the id of
  // each piece, by which a later edit of one piece can be matched.
  assert.deepEqual(readAll([1, 1, 60, 60])[0]!.parts, [
    { sourceId: '1/1', text: texts[0] },
    { sourceId: '1/2', text: texts[1] },
  ])
  assert.deepEqual(read([1, 60, 120, 120]), texts)
  // Here all four have message_id 1. They are versions of one message and no pieces of a text, so
  // they stay apart although their dates would fit.
  assert.deepEqual(read([1, 1, 1, 1], [1, 1, 1, 1]), texts, 'one that was edited again and again')
})

test('pictures that are sent to a Telegram bot together are one message', async (t) => {
  const outside = await openOutside(t)
  const telegram = startTelegram(outside)
  const send = (name: string, more = {}) =>
    telegram.write('Ada', '', { media_group_id: 'album', photo: [{ file_id: name }], ...more })
  // One picture is written before the connector starts and the other once it is connected. They
  // share a media_group_id and must still end up in one message.
  send('tulip')
  const { messages } = connect(t, new TelegramConnector('123:abc'))
  await telegram.connected()
  send('aster', { caption: 'Which one?' })
  // The text has no media_group_id, so it makes the second message and does not become part of the
  // album.
  telegram.write('Ada', 'Hello?')
  await until(() => messages.length === 2)
  const [album] = messages
  assert.equal(album!.text, 'Which one?')
  assert.deepEqual(
    album!.files.map(({ reference }) => reference),
    ['tulip', 'aster'],
  )
})

test('a picture that Telegram does not take as one is sent as a document', async (t) => {
  const outside = await openOutside(t)
  const api = 'POST api.telegram.org/bot123:abc'
  // The refusal of sendPhoto has to lead to a second call, sendDocument, with the same file.
  outside.on(`${api}/sendPhoto`, json({ ok: false, description: 'PHOTO_INVALID_DIMENSIONS' }, 400))
  outside.on(`${api}/sendDocument`, json({ ok: true, result: {} }))
  const file = { kind: 'image', name: 'map.png', caption: 'The garden', bytes: new Uint8Array(3) } as const
  await new TelegramConnector('123:abc').sendFile('7', file)
  // The last call is the one that got through. Its form must still carry the caption, and the file
  // under the field name "document".
  assert.match(`${outside.calls.at(-1)!.body}`, /The garden[\s\S]*name="document"; filename="map\.png"/)
})

test('a file that takes too long to send to Telegram is given up, or no later answer would ever arrive', async (t) => {
  await openOutside(t)
  // A signal that is aborted from the start stands in for the time limit, so the test need not
  // wait for it to run out.
  t.mock.method(AbortSignal, 'timeout', () => AbortSignal.abort())
  const file = { kind: 'image', name: 'map.png', caption: '', bytes: new Uint8Array(3) } as const
  await assert.rejects(new TelegramConnector('123:abc').sendFile('7', file), FinalError)
})

const faults = [
  { fault: 'a wrong token', answer: json({ ok: false, description: 'Unauthorized' }, 401), status: 'disconnected' },
  { fault: 'a page of HTML', answer: json('<html>', 502), status: 'reconnecting' },
  { fault: 'an answer of another shape', answer: json({ ok: true, result: [] }), status: 'reconnecting' },
]

for (const { fault, answer, status } of faults) {
  test(`${fault} leaves a Telegram account ${status}, and its token is told to nobody`, async (t) => {
    const outside = await openOutside(t)
    outside.on('POST api.telegram.org/bot123:abc/*', answer)
    const { session } = connect(t, new TelegramConnector('123:abc'))
    await until(() => session.state.lastError)
    assert.equal(session.state.status, status)
    // While reconnecting, the time of the next attempt is a number. Otherwise it is null, whose
    // typeof is "object".
    assert.equal(typeof session.state.nextRetryAt, status === 'reconnecting' ? 'number' : 'object')
    // The token is part of the request's path, so an error that quotes the address would show it
    // to whoever reads the state.
    assert.doesNotMatch(session.state.lastError!, /123:abc/)
  })
}

function slackBot(latest: { threadKey: string; sourceId: string }[] = []) {
  return new SlackConnector({ botToken: 'xoxb', appToken: 'xapp', listLatest: () => latest, log() {} })
}

async function openOutside(t: TestContext) {
  const outside = await startOutside()
  // The variable holds for the whole process. It has to be set before a connector makes its first
  // request, and is removed after the test so that the next one starts without it.
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  t.after(() => {
    delete process.env.TARVIO_OUTSIDE_BASE
    outside.stop()
  })
  return outside
}

/**
 * The session starts by itself when it is created. The returned array goes on filling while the
 * test runs, so a test waits on its length.
 */
function connect(t: TestContext, connector: Connector) {
  const messages: InboundMessage[] = []
  const states: SessionState[] = []
  const session = new AccountSession({
    connector,
    receive: (message) => void messages.push(message),
    known: { displayName: null, lastSuccessAt: null },
    onChange: (state) => void states.push(state),
    now: Date.now,
    log: (line) => t.diagnostic(line),
  })
  t.after(() => session.close())
  return { session, messages }
}

/**
 * Looks before it waits, so a condition that holds already costs no time. It has no time limit of
 * its own.
 */
async function until(isSo: () => unknown) {
  while (!isSo()) await wait(10)
}
