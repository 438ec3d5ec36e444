/*
 * Checks the pure functions that turn pointer positions, keys and typed addresses into what the
 * page receives. Expected points are in page pixels, 1280 by 800, whatever the size of the box on
 * screen.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { keyEvents, nearestPagePoint, toAddress, toPagePoint } from './page-input.ts'

test('a press on the picture reaches the same place of the page, and one beside it none', () => {
  // The height limits the scale to 1, so the picture is 1280 wide with a margin of 160 on either
  // side. Hence 160 maps to 0, 1440 to 1280, and 100 misses the page.
  const wide = { left: 0, top: 0, width: 1600, height: 800 }
  const at = (clientX: number, clientY: number, box = wide) => toPagePoint(box, { clientX, clientY })
  assert.deepEqual(at(160, 0), { x: 0, y: 0 })
  assert.deepEqual(at(1440, 800), { x: 1280, y: 800 })
  assert.equal(at(100, 400), null)
  // Here the scale is 0.5: (330 - 10) / 0.5 = 640 and (210 - 10) / 0.5 = 400.
  assert.deepEqual(at(330, 210, { left: 10, top: 10, width: 640, height: 400 }), { x: 640, y: 400 })
  assert.deepEqual(nearestPagePoint(wide, { clientX: 2_000, clientY: -5 }), { x: 1280, y: 0 })
})

test('letters are typed, and shortcuts only pressed', () => {
  const keys = { shiftKey: false, ctrlKey: false, metaKey: false, altKey: false }
  const sent = (key: string, held = {}, isMac = false) =>
    keyEvents('keyDown', { ...keys, key, ...held }, isMac).map((event) => [
      event.type,
      'keyCode' in event && event.keyCode,
    ])
  assert.deepEqual(sent('a'), [
    ['keyDown', 'a'],
    ['char', 'a'],
  ])
  assert.deepEqual(sent('a', { ctrlKey: true }), [['keyDown', 'a']])
  // Off a Mac, Alt makes it a shortcut with one event; on a Mac the character is typed too.
  assert.deepEqual(
    [false, true].map((isMac) => sent('@', { altKey: true }, isMac).length),
    [1, 2],
  )
  assert.deepEqual(sent('Enter'), [['keyDown', 'Return']])
  const all = { shiftKey: true, ctrlKey: true, metaKey: true, altKey: true }
  const [event] = keyEvents('keyUp', { ...all, key: 'F5' })
  assert.deepEqual(event, { type: 'keyUp', keyCode: 'F5', modifiers: ['shift', 'control', 'meta', 'alt'] })
})

test('what is typed as an address is opened, and words are searched for', () => {
  const cases: [typed: string, opened: string | null][] = [
    ['example.com:80', 'https://example.com:80'],
    ['localhost/a b', 'https://localhost/a b'],
    ['http://a', 'http://a'],
    [' ', null],
    ['roses', 'https://www.google.com/search?q=roses'],
    ['2027', 'https://www.google.com/search?q=2027'],
    ['3.14', 'https://www.google.com/search?q=3.14'],
    ['10.0.0.1:80', 'https://10.0.0.1:80'],
    ['What is 2.5 & 3?', 'https://www.google.com/search?q=What%20is%202.5%20%26%203%3F'],
  ]
  for (const [typed, opened] of cases) assert.equal(toAddress(typed), opened)
})
