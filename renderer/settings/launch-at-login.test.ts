import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createLaunchAtLogin } from './launch-at-login.ts'

test('a switch that the system turns off again is told to be impossible', async () => {
  const useLaunchAtLogin = createLaunchAtLogin({
    get: async () => false,
    set: async () => ({ ok: true, enabled: false }),
  })
  await useLaunchAtLogin.getState().turnOn()
  assert.partialDeepStrictEqual(useLaunchAtLogin.getState(), { enabled: false, isImpossible: true })
  await useLaunchAtLogin.getState().set(false)
  assert.equal(useLaunchAtLogin.getState().isImpossible, false)
})
