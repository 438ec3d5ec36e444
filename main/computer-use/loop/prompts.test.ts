/*
 * Pins down what a model is offered and told in each situation, without a desktop or a model.
 * Tools are counted per mode, and the mode prompt is searched for its dialog note. The texts of
 * all three builders are then read together for words that hold on one system only.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { selectCuaTools } from './cua-tools.ts'
import { buildModePrompt } from './mode-prompt.ts'
import { buildCuaSystemPrompt } from './system-prompt.ts'

const page = { available: true, source: 'page', url: null, title: null, screenshotDataUrl: null, tabs: [] }
const desktop = { mode: 'desktop', browser: null } as const
const browser = { mode: 'browser', browser: page } as const

test('a model that sees pictures only is offered no elements, unless it works in a browser', () => {
  const offered = (...args: Parameters<typeof selectCuaTools>) => selectCuaTools(...args).length
  // Exact counts, so adding or removing a tool means changing them. A desktop seen in pictures
  // alone loses 14 of the 25.
  assert.equal(offered(false, desktop), 25)
  assert.equal(offered(true, desktop), 11)
  assert.equal(offered(true, browser), 25)
  assert.equal(offered(true, desktop, true), 25)
})

test('dialogs are pointed out where elements are seen', () => {
  const isPointedOut = (isScreenshotOnly: boolean, tree: string) =>
    buildModePrompt(isScreenshotOnly, tree).includes('DIALOG DETECTED')
  // The odd capitals show that the case of a sign doesn't matter.
  assert.equal(isPointedOut(false, '[0.1] AXStaticText "The file Already Exists."'), true)
  assert.equal(isPointedOut(true, '[0.1] AXSheet'), false)
  assert.equal(isPointedOut(false, '[0.1] AXButton "Find and Replace"'), false)
})

test('on Linux nothing is told that holds on macOS alone', () => {
  const told = (isMac: boolean) =>
    [
      buildCuaSystemPrompt(1920, 1080, isMac),
      buildModePrompt(false, 'AXDialog', true, isMac),
      JSON.stringify(selectCuaTools(false, desktop, false, isMac)),
    ].join('\n')
  const ofMac = /macOS|Spotlight|\bcmd\b/i
  assert.match(told(true), ofMac)
  assert.doesNotMatch(told(false), ofMac)
  // The last column and row are one less than the size, as coordinates start at 0.
  assert.match(told(false), /1920×1080.* 1919\n.* 1079\n/s)
})
