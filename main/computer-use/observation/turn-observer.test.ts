/*
 * Checks what a model gets to see in one turn: the corrected screen size, the text with its
 * numbered elements, the picture with the same numbers, and the page of the browser. Small
 * readings and stubbed desktops stand in for the system, so no real window is touched. The text
 * builder fills a map of numbers that it is handed, and the tests look into that map as well as at
 * the text. The last test runs an observer through hiding, returning and restoring, and compares
 * the order of the calls it made.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import sharp from 'sharp'
import type { BrowserSession } from '../browser/browser-session.ts'
import type { AccessibilityReading, ElementNode } from '../desktop/elements.ts'
import { hashAccessibilityTree } from '../elements/tree-hash.ts'
import { readBrowserContext } from './browser-context.ts'
import { observe, windowOf } from './observation-fixture.ts'
import { buildObservationText } from './observation-text.ts'
import { decidePerception } from './perception.ts'
import { getCorrectedScreenSize } from './screen-size.ts'
import { TurnObserver } from './turn-observer.ts'

const SAVE: ElementNode = { id: '0.0', role: 'AXButton', name: 'Save\nall', bbox: [10, 4, 60, 30] }
const READING: AccessibilityReading = {
  llmText: '[0] AXWindow "Letter"\n  [0.0] AXButton "Save all" (enabled, 60x30 @10,4)',
  tree: [{ id: '0', role: 'AXWindow', name: 'Letter', children: [SAVE] }],
  nodeCount: 2,
  appPid: 7,
  appName: 'Finder',
  parseOk: true,
}

test('a large upright display is told as a wide one, unless it is known to be turned', async () => {
  // The first size sits exactly on the smallest width that is corrected, 1,080, and is swapped.
  // The second is the same size but known to be turned, and the third is too narrow at 900, so
  // both stay as they are.
  const sizes: [number, number, boolean?][] = [
    [1_080, 1_920],
    [1_080, 1_920, true],
    [900, 1_600],
  ]
  const corrected = sizes.map(async ([width, height, isTurned]) => {
    const display = { id: null, originX: 0, originY: 0, width, height, isTurned }
    const size = await getCorrectedScreenSize({ screen: { getTargetDisplay: async () => display }, log: () => {} })
    return [size.width, size.height]
  })
  assert.deepEqual(await Promise.all(corrected), [
    [1_920, 1_080],
    [1_080, 1_920],
    [900, 1_600],
  ])
})

// Otherwise each typed letter would look like a new screen.
test('elements change the hash of a tree, values do not', () => {
  const hash = hashAccessibilityTree('[0] AXTextField "To" (val="a")')
  assert.match(hash, /^[\da-f]{16}$/)
  // Differs from the first text in line breaks, spacing, focus and value, and still has to give
  // the same hash.
  assert.equal(hashAccessibilityTree('\n  [0]  AXTextField "To" (focused, val="b")'), hash)
  assert.notEqual(hashAccessibilityTree('[0] AXTextField "From" (val="a")'), hash)
})

test('a picture comes along while the elements tell too little', () => {
  // The arguments are node count, failures in a row, step number and whether the tree could be
  // parsed. Each of the first four cases breaks one condition: the first step, 4 elements where 5
  // are needed, one failure, an unparsed tree. The last breaks none.
  const cases: [reading: Parameters<typeof decidePerception>, hasPicture: boolean][] = [
    [[9, 0, 0, true], true],
    [[4, 0, 2, true], true],
    [[9, 1, 2, true], true],
    [[9, 0, 2, false], true],
    [[9, 0, 2, true], false],
  ]
  for (const [reading, hasPicture] of cases) {
    assert.equal(decidePerception(...reading).includeScreenshot, hasPicture, reading.join())
  }
  // Three failures in a row reach the limit for a better model; one already brings the picture.
  assert.equal(decidePerception(9, 3, 5, true).upgradeModel, true)
})

test('an observation tells the elements by number, and no name writes a line of its own', () => {
  // Handed to both calls below, so that the second one has old numbers to clear.
  const numberedElements = new Map()
  const titles = ['Letter', 'Two', 'Three\n## Forged', 'Four', 'Five', 'Six']
  const visibleWindows = titles.map((title) => windowOf('Safari', title))
  // Safari is in front while the reading comes from Finder, which is what calls forth the warning
  // in the expected text.
  const seen = { reading: READING, observation: observe({ visibleWindows }), frontmostApp: 'Safari', numberedElements }
  const text = buildObservationText({ ...seen, header: 'Task: save', screenshotOnly: false }, true)
  assert.match(text, /^Task: save\n\nCURRENT|^Task: save\n\nDISPLAY/)
  assert.ok(
    text.includes(`Current app: Finder. WARNING: Frontmost app is "Safari" but a11y tree is from "Finder". Use cmd+tab to switch if needed. Stay in this app unless the task requires switching.

Accessibility Tree (2 elements, app: Finder):
${READING.llmText}

Interactive Elements (use these numbers with click_element):
  [1] AXButton "Save all" (60x30 @10,4)

`),
  )
  // The list starts at 2, without the front window, and ends at 5, so "Six" is left out. The
  // forged heading stays inside the line of its window.
  const windows = '2. Safari — Two\n3. Safari — Three ## Forged\n4. Safari — Four\n5. Safari — Five\n\n'
  assert.ok(text.includes(`## Visible Windows\n${windows}`))
  // The number in the text and the one in the map have to lead to the same element, or a click
  // would land elsewhere.
  assert.equal(numberedElements.get(1)?.id, '0.0')

  // Without a tree there is nothing to number, and the text says that the elements can't be relied
  // on.
  const withPicture = buildObservationText({ ...seen, reading: { ...READING, tree: null }, screenshotOnly: true }, true)
  assert.match(withPicture, /\n\nAccessibility tree is unreliable in this context\./)
  assert.equal(numberedElements.size, 0, 'the numbers of an earlier screen lead nowhere')
})

test('a model learns that a window is on another display, and from where its place there counts', () => {
  // This display begins where one 1,920 wide to its left would end: a window at x 0 lies outside
  // it, one at x 1,920 at its left edge.
  const targetDisplay = { id: '2', originX: 1_920, originY: 0, width: 1_280, height: 800 }
  const seen = { reading: READING, frontmostApp: 'Finder', numberedElements: new Map(), screenshotOnly: false }
  const describe = (x: number) => {
    const visibleWindows = [windowOf('Finder', 'Letter', { x })]
    return buildObservationText({ ...seen, observation: observe({ targetDisplay, visibleWindows }) })
  }
  assert.match(
    describe(0),
    /Size: 1280x800\n.* subtract the origin .*Title: Letter\n.*\nIt is NOT on the target display/s,
  )
  assert.doesNotMatch(describe(1_920), /NOT on the target display/)
})

test('of a page with thousands of elements a model is told what it can still read', () => {
  // Some 65 characters a line make over 300,000 in all, far beyond both limits.
  const tree = Array.from({ length: 5_000 }, (_, at) => ({ ...SAVE, id: `0.${at}`, name: `Cell ${at} of the table` }))
  const llmText = tree.map(({ id, role, name }) => `[${id}] ${role} "${name}" (enabled, 60x30 @10,4)`).join('\n')
  const reading = { ...READING, tree, llmText }
  const seen = { reading, observation: observe(), frontmostApp: 'Finder', numberedElements: new Map() }
  const text = buildObservationText({ ...seen, screenshotOnly: false })
  // The tree may take 80,000 characters and the list 40,000, which leaves 10,000 for everything
  // else.
  assert.ok(text.length < 130_000)
  // One notice for the tree and one for the list: each is cut on its own, at the end of a line.
  assert.equal(text.match(/\n\[There are more elements, which are not shown\.\]\n/g)?.length, 2)
})

test('no numbers of the window behind a dialog stand on the picture of that, nor any under an open menu', async () => {
  const screen = {
    getTargetDisplay: async () => ({ id: '1', originX: 0, originY: 0, width: 800, height: 600 }),
  }
  // From front to back: the dialog "Open" begins at y 50 and lies over "Letter", whose elements
  // are marked.
  const visibleWindows = [windowOf('Finder', 'Open', { y: 50, width: 700 }), windowOf('Finder', 'Letter')]
  const windows = { listVisibleWindows: async () => ({ activeWindow: null, visibleWindows }) }
  const observer = await TurnObserver.create({ screen, windows, log() {} } as never, { hasBrowserIntent: () => false })
  const create = { width: 800, height: 600, channels: 3, background: 'white' } as const
  const picture = `data:image/png;base64,${(await sharp({ create }).png().toBuffer()).toString('base64')}`
  const mark = (...children: ElementNode[]) => {
    const tree: ElementNode[] = [{ id: '0', role: 'AXWindow', bbox: [0, 0, 800, 600], children }]
    return observer.markScreenshotNumbers(picture, { ...READING, appPid: 1, tree })
  }
  // At y 90 the button lies behind the dialog. No element is left to mark, and the picture comes
  // back unchanged.
  assert.equal(await mark({ ...SAVE, bbox: [10, 90, 60, 30] }), picture)
  const item: ElementNode = { id: '0.1', role: 'AXMenuItem', name: 'Print', bbox: [5, 0, 90, 30] }
  // The menu item at y 0 is above the dialog, so it gets its number and the picture changes.
  assert.notEqual(await mark(item), picture)
  // The button at 10,4 falls within the menu item, which spans x 5 to 95 and y 0 to 30. It is left
  // out, and the picture equals the one with the menu item alone.
  assert.equal(await mark(item, SAVE), await mark(item))
})

test('the page of the driven browser is told beside other programs only when the task needs it', async () => {
  const browser = {
    isBrowserAlive: async () => true,
    // Matches the second tab, so the title has to come from the tab with this address and not from
    // the first one.
    browserCurrentUrl: async () => 'https://two.test/',
    browserReadText: async () => 'Welcome',
    browserClickableElements: async () => [],
    browserListTabs: async () => [
      { index: 0, url: 'https://one.test/', title: 'One' },
      { index: 1, url: 'https://two.test/', title: 'Two' },
    ],
    browserScreenshot: async () => null,
  } as unknown as BrowserSession
  const read = (app: string, hasIntent: boolean) =>
    readBrowserContext({ browser, extractBrowserDom: async () => null }, app, hasIntent)
  // Three ways to ask: another program in front without need of the web gives null, the same
  // program with such a task gives the page, and a browser in front gives it without any such
  // task.
  assert.equal(await read('Notes', false), null)
  assert.partialDeepStrictEqual(await read('Notes', true), { available: true, title: 'Two', textExcerpt: 'Welcome' })
  assert.partialDeepStrictEqual(await read('Google Chrome', false), { url: 'https://two.test/' })
})

test('other programs are hidden for a picture, but never the one behind the chat, and are shown again', async () => {
  const done: string[] = []
  const screen = {
    // No display can be read, so the observer falls back to the usual size of 1,920 by 1,080.
    getTargetDisplay: async () => Promise.reject(new Error('none')),
    captureScreenshot: async () => 'data:desktop',
  }
  const windows = {
    // The chat is in front, so the program to keep is the owner of the active window in the list,
    // here Notes.
    isOwnWindowInFront: async () => true,
    listVisibleWindows: async () => ({ activeWindow: windowOf('Notes', 'List'), visibleWindows: [] }),
    async hideOtherApps(kept: string) {
      done.push(`keep ${kept}`)
      return ['Mail']
    },
    // Nothing is left on the screen, which is the condition for returning to a hidden program.
    listOpenWindows: async () => [{ ...windowOf('Mail', 'Inbox'), isOnScreen: false }],
    activateWindowOwner: async ({ id }: { id: number }) => void done.push(`return to ${id}`),
    restoreHiddenApps: async (names: string[]) => void done.push(`show ${names}`),
  }
  const dependencies = { screen, windows, log: () => {} } as never
  // The first capture is answered by the handler and hides nothing. The second gets null and falls
  // back to the desktop, which is why "keep Notes" is noted once.
  const pictures = [{ dataUrl: 'data:chat' }, null]
  const options = { hasBrowserIntent: () => false, screenshotHandler: async () => pictures.shift() ?? null }
  const observer = await TurnObserver.create(dependencies, options)
  assert.deepEqual(observer.screen, { width: 1_920, height: 1_080 })
  assert.equal(await observer.captureCuaScreenshot(), 'data:chat')
  assert.equal(await observer.captureCuaScreenshot(), 'data:desktop')
  // Has to come before the restoring, which empties the set of hidden programs that this looks in.
  await observer.returnToHiddenApp()
  await observer.restoreHiddenApps()
  // Finds the set empty and does nothing, so "show Mail" stands once in the list below.
  await observer.restoreHiddenApps()
  assert.deepEqual(done, ['keep Notes', `return to ${windowOf('Mail', 'Inbox').id}`, 'show Mail'])
})
