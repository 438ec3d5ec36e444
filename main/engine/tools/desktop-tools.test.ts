/*
 * Runs the desktop tools against a fake shell and small stubs, and compares the answers that the
 * model would get. The tools are created once, while the stubs read `picture` and `missing` at
 * each call, so a new value in either changes what the next call meets. The fake keeps its errors
 * and records between steps, so the order of the steps matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FakeDesktopShell } from '../../../test/fakes/desktop-shell.ts'
import { createDesktopTools } from './desktop-tools.ts'

test('what the system opens and shows is told as it went', async () => {
  const { system } = new FakeDesktopShell()
  let picture: { dataUrl: string; path: string } | null = { dataUrl: 'data:image/jpeg;base64,AA', path: '/a.jpg' }
  let missing = ''
  // An empty message stands for success. The async arrows around it turn the throw into a
  // rejection.
  const failWith = (message: string) => {
    if (message) throw new Error(message)
  }
  const tools = createDesktopTools({
    system,
    captureScreen: async () => picture,
    openDesktop: async () => failWith(missing),
    apps: { openApp: async (name) => failWith(name === 'Text Edit' ? '' : 'Unable to find application') },
  })

  assert.partialDeepStrictEqual(await tools.see_screen(), { __screenshot_dataUrl: 'data:image/jpeg;base64,AA' })
  const externalContext = { connector: 'telegram', accountId: 'default', threadKey: '7' } as const
  assert.partialDeepStrictEqual(await tools.see_screen({}, { externalContext }), { file: '/a.jpg' })
  picture = null
  const noPicture = { error: 'Screen capture was unavailable or cancelled.' }
  assert.deepEqual(await tools.see_screen(), noPicture)
  missing = 'Tarvio can control the desktop of X11 sessions only.'
  // `openDesktop` is asked only once there is no picture, and its rejection becomes the hint
  // beside the unchanged error.
  assert.deepEqual(await tools.see_screen(), { ...noPicture, hint: missing })

  const url = 'https://tarvio.example/'
  assert.deepEqual(await tools.open_url({ url }), { success: true, url })
  system.openAddressError = new Error('No program opens it')
  assert.deepEqual(await tools.open_url({ url }), { success: false, error: 'No program opens it' })
  // Two calls but one entry: the one that failed left none.
  assert.deepEqual(system.handedOver, [url])

  assert.deepEqual(await tools.open_app({ name: 'Text Edit' }), { success: true, app: 'Text Edit' })
  const notFound = { success: false, error: 'Unable to find application' }
  assert.deepEqual(await tools.open_app({ name: 'Nothing' }), notFound)

  assert.deepEqual(await tools.send_notification({ title: 'Hi', message: 5 }), { success: true })
  assert.deepEqual(system.notifications, [{ title: 'Hi', body: '5' }])
  system.grants = false
  assert.partialDeepStrictEqual(await tools.send_notification({ title: 'Hi' }), { success: false })
})
