/*
 * Checks how the target display is chosen and how points, regions and picture sizes follow from
 * it, with a fake shell and a daemon that only records commands. Three displays stand side by
 * side, one at negative coordinates, so mistakes about origins show up. The last test covers the
 * number markers that are drawn onto such pictures.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import sharp from 'sharp'
import { FakeDesktopShell } from '../../../test/fakes/desktop-shell.ts'
import { annotateScreenshot, placeMarker } from './annotated-screenshot.ts'
import type { DisplayGeometry, WindowInfo } from './desktop.ts'
import type { InputDaemonCommand } from './input-command.ts'
import { screenshotSizeFor, TargetDisplay } from './target-display.ts'

/**
 * On the x axis `left` covers -1440 to -1, `main` 0 to 1919 and `right` 1920 to 3839.
 */
const main = { id: '1', originX: 0, originY: 0, width: 1920, height: 1080 }
const left = { id: '2', originX: -1440, originY: 0, width: 1440, height: 900 }
const right = { id: '3', originX: 1920, originY: 0, width: 1920, height: 1080 }

/**
 * The array is handed out itself, not a copy, so a test can change it later and the screen sees
 * displays come, go or change size. The pointer rests at x 2000, on `right`.
 */
function createScreen(displays: DisplayGeometry[] = [main, left, right]) {
  const sent: InputDaemonCommand[] = []
  const shell = new FakeDesktopShell()
  let activeWindow: WindowInfo | null = null
  const screen = new TargetDisplay({
    system: { open: async () => {}, listDisplays: () => displays },
    daemon: {
      async sendCommand(command) {
        sent.push(command)
        return { ok: true, data: 'AAAA' }
      },
    },
    shell,
    windows: { listVisibleWindows: async () => ({ activeWindow, visibleWindows: [] }) },
    input: { getCursorPosition: async () => ({ x: 2_000, y: 50 }) },
    log() {},
  })
  const showWindow = (x: number) => {
    const bounds = { x, y: 100, width: 400, height: 300 }
    activeWindow = {
      id: 1,
      ownerName: '',
      ownerPID: 1,
      title: '',
      iconBase64: null,
      layer: 0,
      isOnScreen: true,
      bounds,
    }
  }
  return { screen, sent, shell, showWindow }
}

test('the pinned display comes before that of the run, this before that of the overlay, the active window and the pointer', async () => {
  const { screen, shell, showWindow } = createScreen()
  const target = async () => (await screen.getTargetDisplay()).id
  // No pin, run, app window or active window exists yet, so the pointer decides.
  assert.equal(await target(), '3')
  showWindow(-1_000)
  assert.equal(await target(), '2')
  // From 1800 to 2700 it shows 120 points on `main` and 780 on `right`, so the larger share wins
  // over the corner it starts in.
  const overlay = { gone: false, bounds: () => ({ x: 1_800, y: 0, width: 900, height: 600 }) }
  screen.setOverlayWindow(overlay as Parameters<typeof screen.setOverlayWindow>[0])
  assert.equal(await target(), '3')
  // The shell now calls the main display 960 wide where the system says 1920, a scale of 2. The
  // window at 1000 with width 450 becomes 2000 to 2900, on `right`; unscaled it would lie on
  // `main`.
  shell.screen.connected[0]!.bounds.width = 960 // enlarged to twice its size
  overlay.bounds = () => ({ x: 1_000, y: 0, width: 450, height: 300 })
  assert.equal(await target(), '3')
  screen.cacheTargetDisplay()
  assert.equal(await target(), '1')
  assert.equal(screen.selectTargetDisplay('2'), left)
  // An unknown id gives null but keeps the earlier pin, as the next line shows.
  assert.equal(screen.selectTargetDisplay('9'), null)
  assert.equal(await target(), '2')
  // Also null, but here the pin is dropped and the display of the run counts again.
  assert.equal(screen.selectTargetDisplay('auto'), null)
  assert.equal(await target(), '1')
})

test('a run goes on with the display as it is when its size changes, and on another when it is unplugged', async () => {
  const displays = [main, left]
  const { screen } = createScreen(displays)
  screen.cacheTargetDisplay()
  displays[0] = { ...main, width: 1_280 }
  assert.equal((await screen.getTargetDisplay()).width, 1_280)
  // Id 1 is no longer listed, so the first display that remains takes over.
  displays.shift()
  assert.equal(await screen.getTargetDisplay(), left)
})

test('a point beside the display is moved to its edge', async () => {
  const { screen } = createScreen()
  screen.selectTargetDisplay('3')
  // 5000 is held to 1919, the last column, and 1920 + 1919 makes 3839.
  assert.deepEqual(await screen.localToAbsolutePoint(5_000, -20), { x: 3_839, y: 0, display: right })
  await assert.rejects(screen.localToAbsolutePoint(Number.NaN, 0), /no place on the screen/)
})

/**
 * Each region starts 50 before the point, but not before the display's own edge: -1430 - 50 would
 * be -1480 and becomes -1440, while -750 is kept although it is negative.
 */
const compared: { place: string; point: [number, number]; region: number[] }[] = [
  { place: 'in the corner of the main display', point: [20, 30], region: [0, 0] },
  { place: 'on a display left of it', point: [-700, 400], region: [-750, 350] },
  { place: 'in the corner of that', point: [-1_430, 10], region: [-1_440, 0] },
]
for (const { place, point, region } of compared) {
  test(`what is compared before and after a click ${place} lies around the click`, async () => {
    const { screen, sent } = createScreen()
    assert.match(await screen.captureRegionHash(...point), /^[0-9a-f]{16}$/)
    assert.partialDeepStrictEqual(sent, [{ regionX: region[0], regionY: region[1], regionW: 100, regionH: 100 }])
  })
}

test('a display is pictured as large as models look at it', () => {
  // The ratios are about 1.78, 1.6, 1.33 and 0.56, one for each size that can come out.
  const sizes = [
    [2560, 1440],
    [1440, 900],
    [1024, 768],
    [1080, 1920],
  ] as const
  const widths = sizes.map(([width, height]) => screenshotSizeFor(width, height).width)
  assert.deepEqual(widths, [1456, 1311, 1092, 819])
})

test('the number of an element stands on it, whatever display it is on, and within the picture', async () => {
  const box = (x: number, y: number) => [x, y, 50, 20] as [number, number, number, number]
  // The corner at 1300 scales by 1311/1440 to about 1184, and the marker is expected 10 pixels
  // further in.
  assert.deepEqual(placeMarker(box(1_300, 0), { ...left, originX: 0 }, 1_311, 819), { x: 1_194, y: 10 })
  // -140 lies 1300 right of the origin at -1440, so x must come out as before.
  assert.deepEqual(placeMarker(box(-140, 450), left, 1_311, 819), { x: 1_194, y: 420 })
  // In the last corner the marker is held 10 pixels inside the picture: 1456 - 10 and 819 - 10.
  assert.deepEqual(placeMarker(box(1_919, 1_079), main, 1_456, 819), { x: 1_446, y: 809 })

  const create = { width: 192, height: 108, channels: 3, background: 'white' } as const
  const picture = `data:image/png;base64,${(await sharp({ create }).png().toBuffer()).toString('base64')}`
  const elements = [{ num: 1, bbox: box(-140, 450) }]
  assert.equal(await annotateScreenshot(picture, elements, main), picture, 'it lies on the other display')
  assert.notEqual(await annotateScreenshot(picture, elements, left), picture)
})
