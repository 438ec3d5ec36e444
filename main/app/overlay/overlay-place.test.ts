import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Display, Rect } from '../../../desktop/desktop-shell.ts'
import { FakeScreen } from '../../../test/fakes/desktop-shell.ts'
import { placeOverlay, shiftIntoWorkArea } from './overlay-place.ts'

const display = (id: string, bounds: Rect, menuBar: number): Display => ({
  id,
  primary: id === 'left',
  bounds,
  workArea: { ...bounds, y: bounds.y + menuBar, height: bounds.height - menuBar },
})
const displays = [
  display('left', { x: 0, y: 0, width: 1920, height: 1080 }, 40),
  display('right', { x: 1920, y: -200, width: 1281, height: 800 }, 0),
]

const places = [
  { pointer: 'the left display', at: { x: 10, y: 10 }, place: { x: 360, y: 176 } },
  { pointer: 'the right display', at: { x: 1920, y: 0 }, place: { x: 1961, y: -304 } },
  { pointer: 'no display, below the right one', at: { x: 2500, y: 900 }, place: { x: 1961, y: -304 } },
]

for (const { pointer, at, place } of places) {
  test(`the overlay opens at the bottom centre with the pointer on ${pointer}`, () => {
    const screen = new FakeScreen()
    screen.connected = displays
    screen.pointerAt = at
    assert.deepEqual(placeOverlay(screen, true), { ...place, width: 1200, height: 880 })
  })
}

const shifts = [
  { content: 'inside the work area stays', rect: [28, 40, 460, 1040], shift: [0, 0] },
  { content: 'starts 28 pixels inside the left edge', rect: [27, 100, 460, 500], shift: [1, 0] },
  { content: 'ends at the right edge', rect: [1500, 100, 460, 500], shift: [-40, 0] },
  { content: 'too wide on both sides obeys the right edge', rect: [-10, 100, 1950, 500], shift: [-20, 0] },
  { content: 'over the top comes down', rect: [100, 10, 460, 500], shift: [0, 30] },
  { content: 'over the top comes down as far as there is room below', rect: [100, 10, 460, 1060], shift: [0, 10] },
  { content: 'over the bottom goes up', rect: [100, 700, 460, 400], shift: [0, -20] },
  { content: 'over the bottom goes up as far as there is room above', rect: [100, 45, 460, 1060], shift: [0, -5] },
  { content: 'taller than the work area stays', rect: [100, 0, 460, 1100], shift: [0, 0] },
  { content: 'belongs to the display of its centre', rect: [1800, 0, 460, 500], shift: [148, 0] },
]

for (const { content, rect, shift } of shifts) {
  test(`content ${content}`, () => {
    const [x, y, width, height] = rect as [number, number, number, number]
    assert.deepEqual(Object.values(shiftIntoWorkArea({ x, y, width, height }, displays)), shift)
  })
}
