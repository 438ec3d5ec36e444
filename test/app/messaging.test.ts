import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { TarvioDaemonBridge } from '../../window-bridge/tarvio-daemon-bridge.ts'
import { chat, startOutside } from '../fakes/outside.ts'
import { startTelegram } from '../fakes/telegram.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
declare const tarvioDaemon: TarvioDaemonBridge

const MODEL = 'POST api.openai.com/v1/chat/completions'

test('on Telegram, the one whose code the user types gets the answers, and a stranger gets nowhere', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const telegram = startTelegram(outside)
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
  outside.on(MODEL, chat(['Red tulips.']))
  const started = await page.evaluate(async () => [
    (await tarvioDaemon.status()).daemon,
    await tarvioDaemon.install(),
    await tarvioDaemon.saveTelegramToken(' 123:abc '),
    await tarvioDaemon.startConnector('telegram:default'),
  ])
  assert.deepEqual(started, ['down', { ok: true }, { ok: true }, { ok: true }])

  const [ada, mallory] = [telegram.write('Ada', 'Hello'), telegram.write('Mallory', 'Hello')]
  const codes = [ada, mallory].map(async (chatId) => /\d{6}/.exec((await telegram.received(chatId, 1))[0]!)![0])
  const [code, strangersCode] = await Promise.all(codes)
  telegram.write('Mallory', strangersCode!)
  const verify = (typed: string) =>
    page.evaluate((args) => tarvioDaemon.verifyPairingCode(...args), [`telegram:default:${ada}`, typed] as const)
  assert.deepEqual(await verify(strangersCode!), { ok: false, error: 'wrong-code' })
  assert.deepEqual(await verify(code!), { ok: true })
  telegram.write('Ada', 'What grows here?')
  assert.equal((await telegram.received(ada, 2))[1], 'Red tulips.')
  assert.equal((await telegram.received(mallory, 1)).length, 1)
})
