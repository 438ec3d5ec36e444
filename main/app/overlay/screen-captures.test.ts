import assert from 'node:assert/strict'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { createAppWindows } from '../../../test/fakes/app-windows.ts'
import { ScreenCaptures } from './screen-captures.ts'

/** `onSelection` runs while the user would select a part of the screen. */
function startCaptures({ platform = 'darwin' as NodeJS.Platform, cancel = false, onSelection = () => {} } = {}) {
  const app = createAppWindows()
  app.overlay.createMainWindow()
  const window = app.shell.windows.latest
  window.load()
  const captures = new ScreenCaptures({
    overlay: app.overlay,
    platform,
    captureScreenshot: async () => `data:image/jpeg;base64,${btoa('whole screen')}`,
    captureWindow: async (id) => {
      if (id !== 7) throw new Error('closed')
      return 'data:image/png;base64,AA'
    },
    async runTool(_program, args) {
      onSelection()
      if (!cancel) writeFileSync(args.at(-1)!, 'picture')
    },
    logMain() {},
  })
  return { ...app, captures, window }
}

test('the overlay is not in the picture that the user selects', async (t) => {
  let during = {}
  const { captures, window } = startCaptures({
    onSelection: () => {
      during = { captureProtected: window.captureProtected, visible: window.visible }
    },
  })
  const screenshot = await captures.captureScreenForChat(true)
  t.after(() => rmSync(screenshot!.path))
  assert.deepEqual(during, { captureProtected: true, visible: true })
  assert.equal(window.captureProtected, false)
  const { name, mimeType, dataUrl, size } = screenshot!
  assert.deepEqual(
    { name, mimeType, dataUrl, size },
    { name: 'screenshot 1.png', mimeType: 'image/png', dataUrl: 'data:image/png;base64,cGljdHVyZQ==', size: 7 },
  )
})

test('a cancelled selection answers null and leaves ghost mode on and the overlay visible', async () => {
  let visible = true
  const { captures, window, overlay } = startCaptures({
    cancel: true,
    onSelection: () => {
      visible = window.visible
    },
  })
  overlay.applyGhostMode(true)
  assert.equal(await captures.captureScreenForChat(true), null)
  assert.deepEqual([visible, window.visible, window.captureProtected], [false, true, true])
})

test('an agent gets the whole screen as a file, and so does the user where no part of it can be selected', async (t) => {
  const captures = [startCaptures().captures, startCaptures({ platform: 'linux' }).captures] as const
  const pictures = await Promise.all([captures[0].captureScreenForChat(false), captures[1].captureScreenForChat(true)])
  for (const picture of pictures) {
    t.after(() => rmSync(picture!.path, { force: true }))
    assert.equal(readFileSync(picture!.path, 'utf8'), 'whole screen')
    assert.equal(picture!.mimeType, 'image/jpeg')
  }
})

test('a window that cannot be pictured has no thumbnail', async () => {
  const { captures } = startCaptures()
  const thumbnails = [7, 8, 0.5].map((id) => captures.captureWindowThumbnail(id))
  assert.deepEqual(await Promise.all(thumbnails), ['data:image/png;base64,AA', null, null])
})
