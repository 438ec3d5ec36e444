/*
 * Runs `isBrowserKey` over a table of key presses, with one test for each row, so a failure names
 * the press.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isBrowserKey } from './browser-keys.ts'

const none = { ctrlKey: false, metaKey: false, shiftKey: false, altKey: false }
const control = { ...none, ctrlKey: true }

/**
 * `key` is what the press types and `code` is the place on the keyboard. On the Russian layout
 * only `code` still says P, so looking at `key` alone would miss that row. Ctrl+C and Ctrl+Shift+C
 * share their `code` and differ in Shift, which turns the expected answer around.
 */
const keys = [
  { press: 'Ctrl+R reloads', key: { ...control, key: 'r', code: 'KeyR' }, browser: true },
  { press: 'Ctrl+P on a Russian keyboard prints', key: { ...control, key: 'з', code: 'KeyP' }, browser: true },
  { press: 'F12 inspects', key: { ...none, key: 'F12', code: 'F12' }, browser: true },
  { press: 'Ctrl+Shift+C inspects', key: { ...control, shiftKey: true, key: 'C', code: 'KeyC' }, browser: true },
  { press: 'Ctrl+C copies', key: { ...control, key: 'c', code: 'KeyC' }, browser: false },
  { press: 'Ctrl+Shift+Z redoes', key: { ...control, shiftKey: true, key: 'Z', code: 'KeyZ' }, browser: false },
  { press: 'Ctrl+plus enlarges', key: { ...control, key: '+', code: 'Equal' }, browser: false },
  { press: 'Ctrl+Alt+L types ł', key: { ...control, altKey: true, key: 'ł', code: 'KeyL' }, browser: false },
  { press: 'a letter types', key: { ...none, key: 'r', code: 'KeyR' }, browser: false },
]

for (const { press, key, browser } of keys) {
  test(`${press}, which is ${browser ? 'not for an app' : 'left to the user'}`, () => {
    assert.equal(isBrowserKey(key, false), browser)
  })
}
