import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FakeDesktopShell } from '../../../test/fakes/desktop-shell.ts'
import { createDesktopTools } from './desktop-tools.ts'
import { createTestDevice } from './tools-fixture.ts'

test('what the system opens and shows is told as it went', async (t) => {
  const { system } = new FakeDesktopShell()
  const { programs } = createTestDevice(t)
  let picture: { dataUrl: string } | null = { dataUrl: 'data:image/jpeg;base64,AA' }
  const dependencies = { system, programs, captureScreen: async () => picture }
  const onMac = createDesktopTools({ ...dependencies, platform: 'darwin' })
  const onLinux = createDesktopTools({ ...dependencies, platform: 'linux' })

  assert.partialDeepStrictEqual(await onMac.see_screen(), { __screenshot_dataUrl: 'data:image/jpeg;base64,AA' })
  picture = null
  const noPicture = { error: 'Screen capture was unavailable or cancelled.' }
  assert.deepEqual(await onMac.see_screen(), noPicture)
  const hint = 'Tarvio can see the screen on macOS only.'
  assert.deepEqual(await onLinux.see_screen(), { ...noPicture, hint })

  const url = 'https://tarvio.example/'
  assert.deepEqual(await onLinux.open_url({ url }), { success: true, url })
  system.openAddressError = new Error('No program opens it')
  assert.deepEqual(await onLinux.open_url({ url }), { success: false, error: 'No program opens it' })
  assert.deepEqual(system.handedOver, [url])

  programs.install('open', '[ "$*" = "-a Text Edit" ] || { echo "Unable to find application" >&2; exit 1; }')
  assert.deepEqual(await onMac.open_app!({ name: 'Text Edit' }), { success: true, app: 'Text Edit' })
  const notFound = { success: false, error: 'Unable to find application' }
  assert.deepEqual(await onMac.open_app!({ name: 'Nothing' }), notFound)
  assert.equal(onLinux.open_app, undefined)

  assert.deepEqual(await onLinux.send_notification({ title: 'Hi', message: 5 }), { success: true })
  assert.deepEqual(system.notifications, [{ title: 'Hi', body: '5' }])
  system.grants = false
  assert.partialDeepStrictEqual(await onLinux.send_notification({ title: 'Hi' }), { success: false })
})
