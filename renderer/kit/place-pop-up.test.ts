/*
 * Runs placePopUp over a table of cases in one fixed window with one fixed pop-up size. Each row
 * pairs a place and a trigger with the coordinates expected, and its rule completes the name of
 * the test. The cases cover lining up, changing sides, staying inside the window and leaving room
 * for a flyout. No DOM is needed, since the function works on plain numbers.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Place, placePopUp } from './place-pop-up.ts'

/**
 * With a margin of 8, a pop-up 240 wide can have its left edge from 8 to 1200 - 8 - 240 = 952.
 */
const window = { width: 1200, height: 880 }
const popUp = { width: 240, height: 360 }
const at = (left: number, top: number) => ({ left, top, right: left + 100, bottom: top + 24 })

/**
 * For a trigger at (400, 600) this gives left 400 - 8 = 392 and bottom 880 - 600 + 8 = 288,
 * counted from the window's lower edge.
 */
const above: Place = { side: 'above', align: 'start', gap: 8, shift: -8 }
const below: Place = { side: 'below', align: 'end', gap: 6 }
const beside: Place = { side: 'right', align: 'start', gap: 4 }

const places = [
  { rule: 'above, a little to the left', place: above, trigger: at(400, 600), stands: { left: 392, bottom: 288 } },
  { rule: 'below, right edges aligned', place: below, trigger: at(400, 100), stands: { left: 260, top: 130 } },
  { rule: 'centred', place: { ...above, align: 'center', shift: 0 }, trigger: at(400, 600), stands: { left: 330 } },
  {
    rule: 'as wide as the trigger, less the shift at both ends',
    place: { ...above, align: 'both', shift: 12 },
    trigger: { left: 100, right: 500, top: 600, bottom: 650 },
    stands: { left: 112, width: 376 },
  },
  { rule: 'below where too little room is left above', place: above, trigger: at(400, 200), stands: { top: 232 } },
  { rule: 'above where too little room is left below', place: below, trigger: at(400, 700), stands: { bottom: 186 } },
  {
    rule: 'on its own side while the other has even less room',
    place: { ...below, room: 800 },
    trigger: at(400, 300),
    stands: { top: 330, maxHeight: 542 },
  },
  { rule: 'inside the left edge', place: below, trigger: at(20, 100), stands: { left: 8 } },
  { rule: 'inside the right edge', place: above, trigger: at(1090, 600), stands: { left: 952 } },
  { rule: 'beside a row', place: beside, trigger: at(400, 100), stands: { left: 504, top: 100 } },
  { rule: 'on the left of a row at the right edge', place: beside, trigger: at(1000, 100), stands: { left: 756 } },
  {
    rule: 'beside a row that leaves it less than its width',
    place: beside,
    trigger: { left: 150, right: 1000, top: 100, bottom: 124 },
    stands: { left: 1004, width: 188 },
  },
  {
    rule: 'partly over a row that leaves it too little',
    place: beside,
    trigger: { left: 150, right: 1100, top: 100, bottom: 124 },
    stands: { left: 8, width: 180 },
  },
  { rule: 'higher than a row at the lower edge', place: beside, trigger: at(400, 800), stands: { top: 512 } },
  {
    rule: 'with its bottom at the row',
    place: { ...beside, align: 'end' },
    trigger: at(400, 600),
    stands: { bottom: 256 },
  },
  {
    rule: 'farther to the left where its flyout would lack room on both sides',
    place: above,
    trigger: at(500, 600),
    flyout: 600,
    stands: { left: 348 },
  },
  { rule: 'in its place where its flyout has room on the left', place: above, trigger: at(900, 600), flyout: 600 },
] satisfies { rule: string; place: Place; trigger: object; stands?: object; flyout?: number }[]

// A row without `stands` expects only the shift of `above`: 900 - 8 = 892, which is kept because
// the flyout needs just 600 + 4 + 8 = 612 on the left.
for (const { rule, place, trigger, flyout, stands = { left: trigger.left - 8 } } of places) {
  test(`a pop-up stands ${rule}`, () => {
    // The comparison is partial: a row lists the keys its rule is about, and others, such as
    // maxHeight, go unchecked.
    assert.partialDeepStrictEqual(placePopUp(place, trigger, popUp, window, flyout), stands)
  })
}
