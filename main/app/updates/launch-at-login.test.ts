/*
 * Checks over three starts that the default is applied once and that switching it off outlasts a
 * restart.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { FakeSystem } from '../../../test/fakes/desktop-shell.ts'
import { LaunchAtLogin } from './launch-at-login.ts'

test('the first start opens the app at login; later starts keep what the user chose', (t) => {
  const userDataFolder = mkdtempSync(join(tmpdir(), 'login-'))
  t.after(() => rmSync(userDataFolder, { recursive: true }))
  const system = new FakeSystem()
  // Each start makes a new object, so only the marker file in the folder and the shared fake
  // system carry anything over to the next.
  const start = () => {
    const launchAtLogin = new LaunchAtLogin({ system, userDataFolder, now: () => 1_000 })
    launchAtLogin.configureAutoLaunchOnce()
    return launchAtLogin
  }
  assert.equal(start().getLaunchAtLogin(), true)
  start().setLaunchAtLogin(false)
  assert.equal(start().getLaunchAtLogin(), false)
})
