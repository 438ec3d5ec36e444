import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { chat, startOutside } from '../fakes/outside.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

test('headless mode serves until it is terminated, and then ends in order, also with other certificates', async (t) => {
  const device = new Device(t)
  const app = device.launch(['--tarvio-headless'], { NODE_OPTIONS: '--use-openssl-ca' })
  await device.waitForLog('[headless] running without UI')
  // Both outputs must be empty, so a single warning at the start or the end fails the test.
  assert.deepEqual(await app.terminate(), { exitCode: 0, standard: '', error: '' })
  // Without the m flag, $ is the end of the whole log, so nothing may be logged after this line.
  assert.match(device.log, /\[app\] everything is stopped\n$/)
})

test('programs beside the app call its tools until it quits, for which no call has to end', async (t) => {
  const device = new Device(t)
  const app = device.launch(['--tarvio-headless'])
  await device.waitForLog('[headless] running without UI')
  // The running app writes both files, so they can be read only once it serves.
  const files = ['port', 'token'].map((name) => join(device.home, `.tarvio/main-process-${name}`))
  const [port, token] = files.map((path) => readFileSync(path, 'utf8'))
  const address = `http://127.0.0.1:${port}/api/mcp-tool`
  const curl = (...args: string[]) =>
    promisify(execFile)('curl', ['-sS', '-H', `Authorization: Bearer ${token}`, ...args])
  const { stdout } = await curl('-d', '{"tool":"control_computer"}', address)
  // The call itself went well, hence ok is true. That the tool could not do its work stands inside
  // the result.
  assert.match(stdout, /^\{"ok":true,"result":\{"success":false,.*Claude Code is not installed/)

  // The head promises 9 bytes and only one follows, so this call never becomes complete. Without a
  // listener, the error of a connection cut off at the quit would be thrown and end the test.
  const waiting = connect(Number(port), '127.0.0.1').on('error', () => {})
  const head = ['POST /api/mcp-tool HTTP/1.1', 'Host: 127.0.0.1', `Authorization: Bearer ${token}`, 'Content-Length: 9']
  waiting.write(`${head.join('\r\n')}\r\n\r\n{`)
  // Answered while the half call is still open. curl ends with code 0 whatever the status is, so
  // it only matters that an answer comes.
  await curl('-d', 'null', address)
  assert.equal((await app.terminate()).exitCode, 0)
  assert.deepEqual(
    files.map((path) => existsSync(path)),
    [false, false],
  )
})

test('beside a headless app, a start from the desktop says why no window comes', async (t) => {
  const device = new Device(t)
  const notice = join(device.home, 'notice')
  // Keeps the fourth argument of the notification in a file. The home folder stands first in PATH,
  // so this script is found before a real notify-send.
  writeFileSync(join(device.home, 'notify-send'), `#!/bin/sh\necho "$4" > ${notice}`, { mode: 0o755 })
  const environment = { PATH: `${device.home}:${process.env.PATH}` }
  const headless = device.launch(['--tarvio-headless'], environment)
  await device.waitForLog('[headless] running without UI')
  assert.equal((await device.launch([], environment).ended).exitCode, 0)
  // The start may have ended before the script has run, so its file is awaited.
  while (!existsSync(notice)) await wait(20)
  assert.match(readFileSync(notice, 'utf8'), /without a window, as process \d+/)
  await headless.terminate()
})

test('a second start of the app ends by itself and brings the first to the front', async (t) => {
  const device = new Device(t)
  const first = device.launch()
  // The first must have come this far, or the two starts could race for the lock.
  await device.waitForLog('[onboarding] open (boot)')
  const second = await device.launch().ended
  assert.equal(second.exitCode, 0)
  assert.match(second.standard, /^Tarvio is already running\./)
  await device.waitForLog('another Tarvio UI instance already owns the single-instance lock; exiting duplicate')
  await device.waitForLog('[onboarding] open (second instance)')
  assert.equal((await first.terminate()).exitCode, 0)
})

test('a start waits while the app before still saves what its agents have learned, and then opens anew', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const agent = join(device.home, '.tarvio/users/user_1/agents/ann')
  mkdirSync(agent, { recursive: true })
  const said = JSON.stringify({
    timestamp: '2026-01-01T00:00:00Z',
    role: 'user',
    content: 'I like tulips. '.repeat(10),
  })
  // Three lines of 150 characters each are what the agent has to learn from.
  writeFileSync(join(agent, 'transcript.jsonl'), `${said}\n`.repeat(3))
  const environment = { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`, TARVIO_OUTSIDE_BASE: outside.base }
  const first = device.launch([], environment)
  const page = await findWindow(t, '/')
  await page.evaluate("tarvio.addProviderKey('user-openai', 'sk-test')")
  // Two signals hold the first app in the middle of its saving: one tells the test that the
  // request has come, the other lets the answer go out.
  const { promise: saved, resolve: save } = Promise.withResolvers<void>()
  const saving = new Promise<void>((begun) => {
    outside.on('POST api.openai.com/v1/chat/completions', async (call, response) => {
      begun()
      await saved
      await chat(['{}'])(call, response)
    })
  })
  // Closing its page makes the first app end, and on the way it asks the model.
  await page.close()
  await saving
  const second = device.launch([], environment)
  // The timer gives undefined and an ended process an object, so undefined means that the second
  // start is still running after two seconds.
  assert.equal(await Promise.race([second.ended, wait(2_000)]), undefined)
  save()
  assert.equal((await first.ended).exitCode, 0)
  await findWindow(t, '/')
})

test('a user-data folder that cannot be written is named, and the usual one serves', async (t) => {
  const device = new Device(t)
  const file = join(device.home, 'file')
  writeFileSync(file, 'kept')
  // A folder can't be made below a file, whatever rights the user has.
  const app = device.launch(['--tarvio-headless', '--tarvio-user-data', join(file, 'data')])
  await device.waitForLog('[headless] running without UI')
  const { exitCode, error } = await app.terminate()
  assert.equal(exitCode, 0)
  // The dot matches no line break, so the error is a single line.
  assert.match(error, /^failed to override userData path: .*file.*\n$/)
})

test('without a folder for its data the app says so and ends, with windows or without', async (t) => {
  const device = new Device(t)
  const file = join(device.home, 'file')
  writeFileSync(file, 'kept')
  for (const flags of [[], ['--tarvio-headless']]) {
    const { exitCode, error } = await device.launch(flags, { XDG_CONFIG_HOME: file }).ended
    assert.equal(exitCode, 1)
    assert.match(error, /^Tarvio cannot write to its data folder .*\n$/)
  }
  // An empty file now takes the place of the folder, while the configuration folder is the usual
  // one again.
  writeFileSync(join(device.home, '.tarvio'), '')
  const notice = join(device.home, 'notice')
  writeFileSync(join(device.home, 'notify-send'), `#!/bin/sh\necho "$4" > ${notice}`, { mode: 0o755 })
  // As from the desktop's menu, where nobody reads what it writes.
  const { error } = await device.launch([], { TERM: '', PATH: `${device.home}:${process.env.PATH}` }).ended
  assert.match(error, /^Tarvio cannot write to its data folder .*\.tarvio: .*\n$/)
  // echo adds the line break with which the written error ends, so the two can be equal.
  assert.equal(readFileSync(notice, 'utf8'), error)
})

test('started from one of its own child processes, the app does not take that account for the device', async (t) => {
  const device = new Device(t)
  const accountFolder = join(device.home, 'profiles', 'ada')
  // The environment of a child names the folders and the user of one account. The app must leave
  // them aside, so the profile folder is never made.
  const app = device.launch(['--tarvio-headless'], {
    TARVIO_USER_DATA_PATH: accountFolder,
    TARVIO_TARVIO_ROOT: join(device.home, '.tarvio', 'users', 'ada'),
    TARVIO_CLERK_USER_ID: 'ada',
  })
  await device.waitForLog('[headless] running without UI')
  await app.terminate()
  assert.equal(existsSync(accountFolder), false)
})
