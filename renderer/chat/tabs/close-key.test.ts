/*
 * Tries single key presses against the rule for closing a tab, as on a platform other than the
 * Mac.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isCloseKey } from './close-key.ts'

const none = { ctrlKey: false, metaKey: false, shiftKey: false, altKey: false }
const control = { ...none, ctrlKey: true }
/**
 * The Russian and French cases share the code KeyW, so the code alone cannot decide: the character
 * z must win over it, while ц must not.
 */
const keys = [
  { press: 'Ctrl+W', key: { ...control, key: 'w', code: 'KeyW' }, closes: true },
  { press: 'Ctrl+W on a Russian keyboard', key: { ...control, key: 'ц', code: 'KeyW' }, closes: true },
  { press: 'Ctrl+Z on a French keyboard', key: { ...control, key: 'z', code: 'KeyW' }, closes: false },
  { press: 'Ctrl+F4', key: { ...control, key: 'F4', code: 'F4' }, closes: true },
  { press: 'W', key: { ...none, key: 'w', code: 'KeyW' }, closes: false },
]
for (const { press, key, closes } of keys) {
  test(`${press} ${closes ? 'closes' : 'does not close'} a tab`, () => assert.equal(isCloseKey(key, false), closes))
}
