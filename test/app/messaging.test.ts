/*
 * Checks the messaging channels against scripted Telegram, WhatsApp and model servers. The first
 * two tests launch the whole app and work through its Connections page, while the third runs the
 * WhatsApp connector and its session inside the test process, where the moment of each connection
 * can be controlled. In the app tests the outside is prepared before the launch, because the app
 * gets its address from the environment. Replies are scripted by route, and the recorded calls
 * show what really reached the model.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Page } from 'playwright-core'
import { createCredStore, credentialFiles } from '../../main/messaging/credential-store.ts'
import { DAEMON_ADDRESS, DAEMON_PORT } from '../../main/messaging/daemon-contract.ts'
import { AccountSession } from '../../main/messaging-daemon/account-session.ts'
import { WhatsAppConnector } from '../../main/messaging-daemon/whatsapp.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { TarvioDaemonBridge } from '../../window-bridge/tarvio-daemon-bridge.ts'
import { pdf } from '../fakes/documents.ts'
import { chat, json, startOutside } from '../fakes/outside.ts'
import { startTelegram } from '../fakes/telegram.ts'
import { startWhatsApp } from '../fakes/whatsapp.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
declare const tarvioDaemon: TarvioDaemonBridge

/**
 * The route under which the scripted reply is registered, and by which the recorded calls are
 * filtered later.
 */
const MODEL = 'POST api.openai.com/v1/chat/completions'

test('the user connects a Telegram bot and lets a phone in by its code, and a stranger gets nowhere', async (t) => {
  const { outside, device, launch } = await prepare(t)
  const telegram = startTelegram(outside)
  launch()
  const page = await openConnections(t)
  outside.on(MODEL, chat(['Red tulips.']))
  // Another program holds the daemon's port, so the first attempt to connect has to fail with a
  // message in the dialog. The same dialog must then succeed once the port is free.
  const otherProgram = createServer((_request, response) => response.end()).listen(DAEMON_PORT, '127.0.0.1')
  await page.getByRole('button', { name: 'Connect', exact: true }).first().click()
  await page.getByLabel('Bot token', { exact: true }).fill(' 123:abc ')
  await page.getByRole('dialog').getByRole('button', { name: 'Connect' }).click()
  await page.getByText('could not be started').waitFor()
  // close() only stops new connections and would leave open ones alive, so these are ended as well
  // before the second attempt.
  otherProgram.close().closeAllConnections()
  await page.getByRole('dialog').getByRole('button', { name: 'Connect' }).click()
  await page.getByText('Bot online (Garden bot)').waitFor()

  const mallory = telegram.write('Mallory', 'Hello')
  const ada = telegram.write('Ada', 'Hello')
  // The first message the bot sends to a chat contains its six digits. Each chat has to be asked
  // for its own, as the row in the app belongs to one chat.
  const readCode = async (chatId: string) => /\d{6}/.exec((await telegram.received(chatId, 1))[0]!)![0]
  telegram.write('Mallory', await readCode(mallory)) // in the chat, a code lets nobody in
  const row = page.locator('.kit-connection', { hasText: 'Ada' })
  await row.getByLabel('Pairing code').fill(await readCode(ada))
  await expectAccessible(page)
  await row.getByRole('button', { name: 'Verify & Pair' }).click()
  await row.getByText('paired — full brain access').waitFor()

  const document = { file_id: 'plan', mime_type: 'application/pdf' }
  telegram.addFile('plan', Buffer.from(pdf('Tulips in April')))
  telegram.addFile('garden', readFileSync('resources/trayTemplate.png'))
  telegram.addFile('note', Buffer.from('OggS'))
  // The voice message has no text of its own. This transcript must turn up in a request to the
  // model, which is checked below.
  outside.on('POST api.openai.com/v1/audio/transcriptions', json({ text: 'Water the asters' }))
  telegram.write('Ada', '', { caption: 'What grows here?', document })
  telegram.write('Ada', '', { voice: { file_id: 'note', mime_type: 'audio/ogg' } })
  // Telegram lists the sizes of a photo from small to large. Only the last one has a file here, so
  // the image can reach the model only if the largest size is fetched.
  telegram.write('Ada', '', { caption: 'And here?', photo: [{ file_id: 'small' }, { file_id: 'garden' }] })
  // The first message was the one with the code and is cut off. The three answers are equal, so
  // the order in which they arrive does not matter.
  assert.deepEqual((await telegram.received(ada, 4)).slice(1), ['Red tulips.', 'Red tulips.', 'Red tulips.'])
  const asked = outside.calls.filter(({ route }) => route === MODEL).map(({ body }) => JSON.stringify(body))
  assert.ok(asked.some((body) => body.includes('Tulips in April') && body.includes('What grows here?')))
  assert.ok(asked.some((body) => body.includes('Water the asters')))
  assert.ok(asked.some((body) => body.includes('data:image/') && body.includes('And here?')))
  // Still one message: sending the code back in the chat has brought neither a pairing nor a
  // further reply.
  assert.equal((await telegram.received(mallory, 1)).length, 1)

  // A daemon that is killed while the model answers comes back, and asks for the message again.
  outside.on(MODEL, chat(['Once upon'], { end: 'hang' }))
  // Earlier questions are in the list of calls, too. Without this mark the loop below would end at
  // once, and the daemon would be killed before it had asked the model.
  const before = outside.calls.length
  telegram.write('Ada', 'A story')
  while (!outside.calls.slice(before).some(({ route }) => route === MODEL)) await page.waitForTimeout(50)
  // The greedy start makes the match find the last such line. If the log names pid=100 and later
  // pid=200, the result is 200, the daemon that runs now.
  const pid = /.*dev daemon child spawned pid=(\d+)/s.exec(device.log)![1]
  process.kill(Number(pid), 'SIGKILL')
  // Index 4 is the fifth message: one with the code, three answers, and now the notice about the
  // interruption.
  assert.match((await telegram.received(ada, 5))[4]!, /interrupted.*send your message again/)

  // Whoever signs in next must not find this account's bot at work.
  page.evaluate(() => tarvio.tarvioAccountSignOut()).catch(() => {}) // the page goes with its account
  await device.waitForLog('[profiles] cleared signed-in profile')
  // fetch rejects only when no connection comes about; a reply with an error status would resolve.
  // The log line is awaited first, since the daemon may still run until then.
  await assert.rejects(fetch(DAEMON_ADDRESS), 'the daemon still runs')
})

test('a phone is linked to WhatsApp by a code, and stays linked until the phone ends it', async (t) => {
  const { outside, device, launch } = await prepare(t)
  const app = launch()
  const page = await openConnections(t)
  await page.getByRole('button', { name: 'Connect', exact: true }).nth(1).click()
  await page.getByRole('dialog').getByText('WhatsApp has refused the connection').waitFor()
  // The server starts only after the refusal was shown. The open dialog must get to a code by
  // itself, as nobody presses Connect again.
  const whatsApp = await startWhatsApp(outside)
  await page.getByRole('img', { name: 'The code to scan' }).waitFor()
  whatsApp.scan((await page.evaluate(() => tarvioDaemon.whatsappQr())).qr!)
  await page.getByText('Linked.').waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await app.terminate()

  launch()
  // Nothing is scanned after this second launch, so "Bot online" shows that the link was kept on
  // the device.
  const reopened = await openConnections(t)
  await reopened.getByText('Bot online').waitFor()
  await whatsApp.write('Hello')
  // A linked account does not let in everyone who writes to it: an unknown chat is first asked for
  // a code.
  assert.match((await whatsApp.receivedTexts(1))[0]!, /type the code \d{6}/)
  whatsApp.forgetSession()
  await whatsApp.write('Hello again')
  whatsApp.unlink()
  await reopened.getByText('logged-out').waitFor()
  // Checked at the end, so that the log also covers the lost session and the unlinking. Private
  // key material must not appear in it.
  assert.doesNotMatch(device.log, /privKey/)
})

test('what is written on WhatsApp while an earlier answer waits for the connection is not taken for answered', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  // The connector runs in this process and not in a launched app, so the address goes into the
  // environment of the test itself, before the connector is created.
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  const whatsApp = await startWhatsApp(outside)
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-whatsapp-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const credentials = createCredStore({ fileBackend: credentialFiles(() => folder) })
  const connector = new WhatsAppConnector({ credentials, keysPath: join(folder, 'keys.sqlite'), log: () => {} })
  const received = Promise.withResolvers<string>()
  let connections = 0
  const session = new AccountSession({
    connector,
    receive: ({ text }) => received.resolve(text),
    known: { displayName: null, lastSuccessAt: null },
    // The changes of status drive the test. Pairing leads to the scan, connection 1 to a message
    // written while the client is away, and connection 2 to an answer sent at the moment that
    // message is due. The message must still reach receive.
    onChange({ status }) {
      // Put off until the callback is over, because session is not assigned yet if a change is
      // reported while it is being constructed.
      if (status === 'pairing') setImmediate(() => whatsApp.scan(session.pairingCode!))
      if (status !== 'connected') return
      if (++connections === 1) whatsApp.writeWhileAway('And the asters?')
      else if (connections === 2) void connector.send('4900@s.whatsapp.net', 'Red tulips.')
    },
    now: Date.now,
    log: (line) => t.diagnostic(line),
  })
  t.after(() => session.close())
  assert.equal(await received.promise, 'And the asters?')

  // When the connection breaks during a send, the promise must reject. If it resolved, the caller
  // would take the answer for delivered.
  whatsApp.breakAtAnswers()
  await assert.rejects(connector.send('4900@s.whatsapp.net', 'White asters.')) // so it is sent again
})

async function prepare(t: TestContext) {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const environment = { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }
  // launch is handed out as a function, so that a test can script the outside first and can start
  // the app again on the same device.
  return { outside, device, launch: () => device.launch([], environment) }
}

/**
 * Needed after every launch, as it starts from the main window. The provider key is stored first
 * so that the messages of a chat can be answered by the scripted model.
 */
async function openConnections(t: TestContext): Promise<Page> {
  const page = await findWindow(t, '/')
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('button', { name: 'Settings' }).last().click()
  await page.getByRole('button', { name: 'Connections', exact: true }).click()
  return page
}
