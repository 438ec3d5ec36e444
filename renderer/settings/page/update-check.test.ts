import assert from 'node:assert/strict'
import { test } from 'node:test'
import { NO_UPDATER } from '../../../window-bridge/updates.ts'
import type { UpdatesBridge } from '../../../window-bridge/updates-bridge.ts'
import { createUpdateCheck, describeUpdate } from './update-check.ts'

test('a check tells how far it is, whoever downloads', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const told: Record<string, (payload?: unknown) => void> = {}
  let downloads = true
  const follow = (name: string) => (callback: () => void) => {
    told[name] = callback
    return () => {}
  }
  const bridge = {
    getCurrentVersion: async () => '1.0.0',
    getAutoEnabled: async () => downloads,
    setAutoEnabled: async () => ({ ok: false, enabled: downloads }),
    checkNow: async () => answer,
    onAvailable: follow('available'),
    onNotAvailable: follow('none'),
    onDownloadProgress: follow('progress'),
    onDownloaded: follow('downloaded'),
    onError: follow('error'),
  } as unknown as UpdatesBridge['update']
  let answer: Awaited<ReturnType<typeof bridge.checkNow>> = { ok: true, version: '1.2.3' }
  const check = createUpdateCheck(bridge)
  const text = () => describeUpdate(check.getState().state)
  check.getState().open()
  told.available!({ version: '1.2.3' }) // of a check in the background
  assert.match(text(), /^Click/)
  await check.getState().checkNow()
  told.available!({ version: '1.2.3' })
  told.progress!({ percent: 37.6 })
  assert.equal(text(), 'Downloading 1.2.3… 38%')
  told.error!()
  assert.match(text(), /^Couldn't check/)
  told.downloaded!({ version: '1.2.3' })
  assert.equal(text(), '1.2.3 is ready — restart to install.')

  downloads = false
  await check.getState().setAutoEnabled(true) // refused
  assert.equal(check.getState().autoEnabled, false)
  await check.getState().checkNow()
  told.available!({ version: '1.2.4' })
  assert.match(text(), /^1\.2\.4 is available\. Turn on/)

  await check.getState().checkNow()
  told.none!()
  t.mock.timers.tick(4_000)
  await check.getState().checkNow()
  t.mock.timers.tick(2_000) // the check before has been over for long
  told.available!({ version: '1.2.5' })
  assert.match(text(), /^1\.2\.5 is available/)

  answer = { ok: false, reason: NO_UPDATER }
  await check.getState().checkNow()
  assert.equal(text(), NO_UPDATER)
})
