/*
 * Checks how far a program is enlarged, from the size it tells and the sizes the X server knows.
 * The table feeds findScale outlines in the order its caller uses: the bounds, those without the
 * shadow, those with the frame. The last test covers findPageScale, which also compares positions.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ElementBox } from '../desktop/elements.ts'
import { findPageScale, findScale } from './window-corner.ts'

/**
 * The place can stay 0, since findScale compares only sizes.
 */
const outline = (width: number, height: number) => ({ x: 0, y: 0, width, height })

/** What the program tells of its window; the window itself, without its shadow and with its frame. */
const windows: { of: string; told: ElementBox; outlines: [number, number][]; scale: number }[] = [
  {
    of: 'GTK 3',
    told: [159, 53, 642, 493],
    outlines: [
      [1280, 960],
      [1280, 960],
      [1282, 985],
    ],
    scale: 2,
  },
  {
    of: 'Qt',
    told: [290, 155, 700, 500],
    outlines: [
      [1050, 750],
      [1050, 750],
      [1052, 775],
    ],
    scale: 1.5,
  },
  {
    of: 'GTK 3 with a shadow',
    told: [0, 0, 200, 100],
    outlines: [
      [252, 152],
      [200, 100],
      [252, 152],
    ],
    scale: 1,
  },
  {
    of: 'GTK 3 that is square',
    told: [0, 0, 200, 200],
    outlines: [
      [252, 252],
      [200, 200],
      [252, 252],
    ],
    scale: 1,
  },
  {
    of: 'Chromium',
    told: [20, 20, 1880, 1160],
    outlines: [
      [1880, 1160],
      [1880, 1160],
      [1880, 1160],
    ],
    scale: 1,
  },
  { of: 'a program that tells no size', told: [0, 0, 0, 0], outlines: [[640, 480]], scale: 1 },
]
for (const { of, told, outlines, scale } of windows) {
  test(`a window of ${of} is found to be enlarged ${scale} times`, () => {
    const shapes = outlines.map(([width, height]) => outline(width, height))
    // For Qt 1050 / 700 and 750 / 500 both give 1.5. The square window fits all its outlines, so
    // the smallest scale wins, and a told size of 0 yields NaN, which counts as not enlarged.
    assert.equal(findScale(told, shapes).scale, scale)
  })
}

test('a page of Chromium is enlarged once more where it is told beside what it fills', () => {
  const around: ElementBox = [28, 306, 1864, 866]
  // 3728 / 1864 is 2, and 28 and 306 doubled are the told 56 and 612.
  assert.equal(findPageScale([56, 612, 3728, 1732], around), 2)
  assert.equal(findPageScale([28, 306, 3728, 1732], around), 1, 'it is only wider')
  assert.equal(findPageScale(around, around), 1)
})
