import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, mock, test } from 'node:test'
import { createAppWindows } from '../../../test/fakes/app-windows.ts'
import { PageCallRegistry } from '../page-calls.ts'
import { answerOverlayRequests } from './overlay-requests.ts'
import { WindowDrag } from './window-drag.ts'

beforeEach(() => {
  mock.timers.reset()
  mock.timers.enable({ apis: ['setTimeout', 'setInterval'] })
})

function openOverlay() {
  const app = createAppWindows()
  app.overlay.createMainWindow()
  const window = app.shell.windows.latest
  window.load()
  return { ...app, window }
}

test('a page that never reports ready is shown after four seconds, and only once', () => {
  const { overlay, shell } = createAppWindows()
  overlay.createMainWindow()
  const window = shell.windows.latest
  mock.timers.tick(3999)
  assert.equal(window.visible, false)
  mock.timers.tick(1)
  assert.equal(window.visible, true)
  assert.equal(window.clickThrough, true)
  window.hide()
  window.load()
  assert.equal(window.visible, false)
})

test('a toggle hides the overlay where it is, and shows it on the display under the pointer', () => {
  const { overlay, shell, window } = openOverlay()
  shell.screen.connected.push({
    id: '2',
    primary: false,
    bounds: { x: 1920, y: 0, width: 1920, height: 1080 },
    workArea: { x: 1920, y: 0, width: 1920, height: 1080 },
  })
  shell.screen.pointerAt = { x: 2000, y: 10 }
  overlay.toggleWindow('test')
  assert.deepEqual([window.visible, window.bounds().x], [false, 360])
  overlay.toggleWindow('test')
  assert.deepEqual([window.visible, window.bounds().x], [true, 2280])
  assert.equal(window.pushed.at(-1)?.channel, 'tarvio:window-shown')
})

test('an overlay with a frame opens no larger than a chat needs, and stays where the user has put it, also after Escape', () => {
  const { overlay, shell } = createAppWindows()
  shell.windows.floatingOverlays = false
  overlay.createMainWindow()
  const window = shell.windows.latest
  window.load()
  assert.deepEqual(window.bounds(), { x: 680, y: 296, width: 560, height: 760 })
  window.moveTo(-20, 900)
  overlay.clampWindowToWorkArea({ x: 12, y: 12, width: 536, height: 736 })
  overlay.revealWindow('test', { reposition: true })
  assert.deepEqual(window.bounds(), { x: -20, y: 900, width: 560, height: 760 })
  overlay.hideIfFloating()
  assert.equal(window.visible, true)
  window.moveTo(1866, 200) // as some desktops leave it when its display is unplugged
  overlay.revealWindow('test', { reposition: true })
  assert.deepEqual(window.bounds(), { x: 680, y: 296, width: 560, height: 760 })
})

const lastPlaces = [
  { place: 'where the user left it', left: { x: 100, y: 200 }, found: { x: 100, y: 200 } },
  { place: 'at its usual place when it would be out of reach', left: { x: 1800, y: 200 }, found: { x: 680, y: 296 } },
]

for (const { place, left, found } of lastPlaces) {
  test(`after a restart an overlay with a frame opens ${place}`, (t) => {
    const folder = mkdtempSync(join(tmpdir(), 'overlay-'))
    t.after(() => rmSync(folder, { recursive: true }))
    const open = () => {
      const { overlay, shell } = createAppWindows()
      shell.windows.floatingOverlays = false
      shell.app.staysReachable = false
      shell.app.userDataFolder = folder
      overlay.createMainWindow()
      return shell.windows.latest
    }
    const window = open()
    window.moveTo(left.x, left.y)
    window.close()
    assert.partialDeepStrictEqual(open().bounds(), found)
  })
}

const closings = [
  { when: 'only hides it', isQuitting: false, staysReachable: true, gone: false },
  { when: 'closes it while the app quits', isQuitting: true, staysReachable: true, gone: true },
  { when: 'closes it where nothing could bring it back', isQuitting: false, staysReachable: false, gone: true },
]

for (const { when, isQuitting, staysReachable, gone } of closings) {
  test(`the close control of the overlay ${when}`, () => {
    const { overlay, shell, quit, window } = openOverlay()
    quit.isQuitting = isQuitting
    shell.app.staysReachable = staysReachable
    window.close()
    assert.deepEqual([window.gone, window.visible, overlay.mainWindow === null], [gone, false, gone])
  })
}

test('after a crash the next toggle opens a new overlay, which keeps ghost mode', () => {
  const { overlay, shell, window, held } = openOverlay()
  assert.equal(overlay.applyGhostMode(true), true)
  window.crash()
  assert.equal(window.gone, true)
  assert.equal(overlay.awaitsToggleAfterCrash, true)
  assert.equal(shell.windows.all().length, 0)
  overlay.toggleWindow('test')
  assert.equal(overlay.awaitsToggleAfterCrash, false)
  assert.equal(shell.windows.latest.captureProtected, true)
  assert.deepEqual(held, [1, null, 2])
})

test('where no toggle can follow, a crashed overlay opens again at once, but not twice within a minute', () => {
  const { shell, window } = openOverlay()
  shell.app.staysReachable = false
  window.crash()
  mock.timers.tick(60_000)
  shell.windows.latest.crash()
  assert.equal(shell.windows.all().length, 1)
  assert.equal(shell.app.ended, null)
  mock.timers.tick(59_999)
  shell.windows.latest.crash()
  assert.equal(shell.app.ended, 0)
})

test('ghost mode is not claimed where the system cannot hide a window', () => {
  const { overlay, window } = openOverlay()
  window.canProtect = false
  assert.equal(overlay.applyGhostMode(true), false)
  assert.equal(overlay.ghostMode, false)
})

const addresses = [
  { url: 'https://accounts.google.com/signin', own: false, popup: true, browser: true },
  { url: 'about:blank', own: false, popup: true, browser: false },
  { url: 'https://example.com/', own: false, popup: false, browser: true },
  { url: 'file:///etc/passwd', own: false, popup: false, browser: false },
  { url: 'http://tarvio.localhost/', own: true, popup: false, browser: false },
]

for (const { url, own, popup, browser } of addresses) {
  test(`a link of the overlay to ${url} goes to the right place`, () => {
    const { shell, window } = openOverlay()
    assert.equal(window.options.popup(url, own) !== null, popup)
    assert.deepEqual(shell.system.handedOver, browser && !popup ? [url] : [])
    assert.equal(window.options.mayNavigate(url, own), own)
    assert.equal(shell.system.handedOver.includes(url), browser)
  })
}

test('the overlay follows the pointer while its page drags it, for a minute at most', () => {
  const { overlay, shell, window } = openOverlay()
  const pages = new PageCallRegistry()
  answerOverlayRequests(pages, { overlay, drag: new WindowDrag(shell.screen), screen: shell.screen })
  const movePointer = (x: number, y: number) => {
    shell.screen.pointerAt = { x, y }
    mock.timers.tick(16)
    return [window.bounds().x, window.bounds().y]
  }
  movePointer(100, 100)
  pages.message(window, 'tarvio:start-drag', [])
  assert.deepEqual(movePointer(110, 95), [370, 171])
  pages.message(window, 'tarvio:start-drag', [])
  assert.deepEqual(movePointer(120, 95), [380, 171])
  pages.message(window, 'tarvio:stop-drag', [])
  assert.deepEqual(movePointer(500, 500), [380, 171])

  pages.message(window, 'tarvio:start-drag', [])
  mock.timers.tick(60_000)
  assert.deepEqual(movePointer(600, 600), [380, 171])

  pages.message(window, 'tarvio:report-content-bounds', [{ x: -380, y: 0, width: 460, height: 400 }])
  assert.equal(window.bounds().x, 408)
})
