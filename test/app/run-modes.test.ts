import assert from 'node:assert/strict'
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { Device } from './device.ts'

test('headless mode serves until it is terminated, and then ends in order', async (t) => {
  const device = new Device(t)
  const app = device.launch(['--tarvio-headless'])
  await device.waitForLog('[headless] running without UI')
  assert.deepEqual(await app.terminate(), { exitCode: 0, standard: '', error: '' })
  assert.match(device.log, /\[app\] everything is stopped\n$/)
})

test('a second start of the app ends by itself and brings the first to the front', async (t) => {
  const device = new Device(t)
  const first = device.launch()
  await device.waitForLog('[onboarding] open (boot)')
  const second = await device.launch().ended
  assert.equal(second.exitCode, 0)
  assert.match(second.standard, /^Tarvio is already running\./)
  await device.waitForLog('another Tarvio UI instance already owns the single-instance lock; exiting duplicate')
  await device.waitForLog('[onboarding] open (second instance)')
  assert.equal((await first.terminate()).exitCode, 0)
})

test('a user-data folder that cannot be written is named, and the usual one serves', async (t) => {
  const device = new Device(t)
  const file = join(device.home, 'file')
  writeFileSync(file, 'kept')
  const app = device.launch(['--tarvio-headless', '--tarvio-user-data', join(file, 'data')])
  await device.waitForLog('[headless] running without UI')
  const { exitCode, error } = await app.terminate()
  assert.equal(exitCode, 0)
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
})

test('started from one of its own child processes, the app does not take that account for the device', async (t) => {
  const device = new Device(t)
  const accountFolder = join(device.home, 'profiles', 'ada')
  const app = device.launch(['--tarvio-headless'], {
    TARVIO_USER_DATA_PATH: accountFolder,
    TARVIO_TARVIO_ROOT: join(device.home, '.tarvio', 'users', 'ada'),
    TARVIO_CLERK_USER_ID: 'ada',
  })
  await device.waitForLog('[headless] running without UI')
  await app.terminate()
  assert.equal(existsSync(accountFolder), false)
})
