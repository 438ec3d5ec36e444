/*
 * Checks when ClickThrough tells the window to ignore the mouse, by recording the calls to
 * setIgnoreMouseEvents and comparing the whole list. In it, true lets clicks fall through and
 * false takes them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ClickThrough } from './click-through.ts'

/** A card covers the left half of a window that is 100 pixels wide. */
function overTheDesktop({ isTyping = false, isMouseHeld = false } = {}) {
  // Read anew by the functions below at each call, so that a test can change it midway.
  const state = { isTyping, isMouseHeld }
  const told: boolean[] = []
  const clickThrough = new ClickThrough({
    tarvio: { setIgnoreMouseEvents: (ignore) => void told.push(ignore) },
    isInteractivePoint: (x) => x < 50,
    hasFocusedEditableElement: () => state.isTyping,
    isMouseHeld: () => state.isMouseHeld,
  })
  return { clickThrough, told, state }
}

/**
 * In the second row 90 and 30 add nothing, since each is on the same side as the move before.
 */
const moves = [
  { rule: 'clicks fall through beside the card', to: [80], told: [true] },
  { rule: 'the window is told only of a change', to: [80, 90, 20, 30, 80], told: [true, false, true] },
  { rule: 'it takes the mouse everywhere while the user types', isTyping: true, to: [80], told: [false] },
  { rule: 'it keeps the mouse while it is moved', isMouseHeld: true, to: [20, 80], told: [false] },
]
for (const { rule, to, told, ...state } of moves) {
  test(rule, () => {
    const overlay = overTheDesktop(state)
    for (const x of to) overlay.clickThrough.pointerMoved(x, 0)
    assert.deepEqual(overlay.told, told)
  })
}

test('a field whose window has lost the focus no longer holds the mouse', () => {
  const { clickThrough, told, state } = overTheDesktop({ isTyping: true })
  clickThrough.pointerMoved(80, 0)
  clickThrough.pointerLeft()
  // The pointer's leaving changed nothing while the field had the focus. The sync now decides from
  // the last known place, 80, and lets clicks through.
  state.isTyping = false
  clickThrough.syncMouseInteractivity()
  assert.deepEqual(told, [false, true])
})

test('a window that was just shown takes the mouse until the pointer moves, whatever it was told before', () => {
  const { clickThrough, told } = overTheDesktop()
  clickThrough.pointerMoved(20, 0)
  // Forcing tells false again although false was told last, where another move over the card would
  // have told nothing.
  clickThrough.syncMouseInteractivity(true)
  clickThrough.pointerMoved(80, 0)
  assert.deepEqual(told, [false, false, true])
})
