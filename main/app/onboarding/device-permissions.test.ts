/*
 * Checks DevicePermissions as it behaves on Linux and on macOS, with the desktop shell, the
 * AppleScript call and the clock replaced. Two traces tell whether the user was bothered: the
 * addresses handed to FakeSystem and the number of AppleScript calls. The clock is a plain
 * variable that a test moves by hand, so the interval between two automation probes passes without
 * waiting. The device folder is a temporary one, made before a test and removed after it.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { FakeSystem } from '../../../test/fakes/desktop-shell.ts'
import { PERMISSION_KINDS } from '../../../window-bridge/onboarding.ts'
import { LocalPrograms } from '../../programs/local-programs.ts'
import type { ProgramResult } from '../../programs/run-program.ts'
import { DevicePermissions } from './device-permissions.ts'

const granted: ProgramResult = { ok: true, output: '61\n' }
/**
 * The reason decides the outcome: 'failed' is read as 'missing', while 'not-started' would leave
 * the permission 'unknown'.
 */
const refused: ProgramResult = { ok: false, reason: 'failed', error: 'Not authorised (-1743)', output: '' }

let folder: string
let time: number
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-permissions-'))
  time = 0
})
afterEach(() => rmSync(folder, { recursive: true }))

function createPermissions(platform: NodeJS.Platform, answer = refused) {
  const programs = new LocalPrograms({ homeFolder: folder, environment: {}, log: () => {} })
  const runAppleScript = mock.method(programs, 'runAppleScript', async () => answer)
  const system = new FakeSystem()
  const flushDeferredMachineToken = mock.fn((_reason: string) => {})
  const permissions = new DevicePermissions({
    system,
    programs,
    platform,
    // A capture that succeeded would count as a grant. Since this one throws, asking for screen
    // recording falls back on the state that the system reports.
    captureScreenshot: async () => {
      throw new Error('no capture')
    },
    flushDeferredMachineToken,
    deviceFolder: () => folder,
    // Read at the time of the call, so a test can move `time` after the object is built.
    now: () => time,
    log: () => {},
  })
  return { permissions, system, runAppleScript, flushDeferredMachineToken }
}

test('outside macOS everything is granted, and asking opens nothing', async () => {
  const { permissions, system, runAppleScript } = createPermissions('linux')
  const { accessibility, screenRecording, automation } = await permissions.probePermissionState()
  assert.deepEqual([accessibility.state, screenRecording.state, automation.state], ['granted', 'granted', 'granted'])
  for (const kind of PERMISSION_KINDS) {
    assert.deepEqual(await permissions.openPrivacySettingsPane(kind), { ok: true, kind })
  }
  assert.deepEqual(system.handedOver, [])
  assert.equal(runAppleScript.mock.callCount(), 0)
})

test('macOS is not made to ask before the user has pressed the button', async () => {
  const { permissions, system, runAppleScript } = createPermissions('darwin')
  const { accessibility, screenRecording, automation } = await permissions.probePermissionState()
  assert.equal(automation.state, 'unknown')
  // This host cannot read the first two, so nobody has to wait for them.
  assert.deepEqual([accessibility.required, screenRecording.required, automation.required], [false, false, true])
  assert.equal(runAppleScript.mock.callCount(), 0)

  await permissions.openPrivacySettingsPane('automation')
  assert.match(system.handedOver.join(), /Privacy_Automation$/)
  // The clock still stands at 0, and 0 ms since the last probe is less than 3,000, so the
  // remembered answer is given and the count stays at 1.
  assert.equal((await permissions.probePermissionState()).automation.state, 'missing')
  assert.equal(runAppleScript.mock.callCount(), 1)

  // Now 3,000 - 0 is no longer below the interval, so the first of the two calls probes again. It
  // notes the time before it waits, so the second sees 0 ms gone by and takes the remembered
  // answer: two scripts in all, not three.
  time = 3_000
  await Promise.all([permissions.probePermissionState(), permissions.probePermissionState()])
  assert.equal(runAppleScript.mock.callCount(), 2)
})

test('the settings open only for what macOS did not grant', async () => {
  const { permissions, system } = createPermissions('darwin', granted)
  mock.method(system, 'accessibilityTrusted', () => true)
  await permissions.openPrivacySettingsPane('automation')
  await permissions.openPrivacySettingsPane('accessibility')
  assert.deepEqual(system.handedOver, [])
  await permissions.openPrivacySettingsPane('screen-recording')
  assert.match(system.handedOver.join(), /Privacy_ScreenCapture$/)

  // A settings address that cannot be opened comes back as a reply with `ok: false`; the call does
  // not reject.
  system.openAddressError = new Error('no settings')
  assert.deepEqual(await permissions.openPrivacySettingsPane('screen-recording'), {
    ok: false,
    kind: 'screen-recording',
    error: 'no settings',
  })
})

test('granting secure storage stores the machine token that was held back', async () => {
  const { permissions, flushDeferredMachineToken } = createPermissions('linux')
  time = 42
  await permissions.openPrivacySettingsPane('secure-storage')
  const record = JSON.parse(readFileSync(join(folder, 'onboarding-secure-storage.json'), 'utf8'))
  assert.deepEqual(record, { version: 1, grantedAt: 42 })
  assert.equal(flushDeferredMachineToken.mock.callCount(), 1)
})
