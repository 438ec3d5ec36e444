/*
 * Plays presses and Escape through an OpenThings that listens to a fake document, where plain
 * strings stand in for elements. The helper open registers a thing whose answers only write its
 * name to the closed list, and press and pressEscape send an event through the recorded listeners.
 * Because an answer removes nothing, a thing stays open until the test calls its remove.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { type OpenThing, OpenThings } from './open-things.ts'

let openThings: OpenThings
let listeners: { type: string; listener: (event: object) => void; capture: boolean }[]
let closed: string[]

beforeEach(() => {
  listeners = []
  closed = []
  openThings = new OpenThings()
  openThings.listen({
    addEventListener: (type: string, listener: unknown, capture: unknown) =>
      void listeners.push({ type, listener: listener as () => void, capture: capture as boolean }),
    removeEventListener: () => {},
  })
})

test('a press closes everything that it lies outside of', () => {
  const menu = open('menu')
  open('flyout', menu)
  open('other')
  press('flyout row')
  // The flyout holds the target, and its openedFrom leads on to the menu, so both are spared.
  assert.deepEqual(closed, ['other'])
  press('page')
  // The first "other" is left from the press before. This press lies outside all three, which
  // answer from the last opened to the first.
  assert.deepEqual(closed, ['other', 'other', 'flyout', 'menu'])
})

test('a press on the trigger is left to the trigger', () => {
  const menu = open('menu')
  open('flyout', menu)
  press('menu trigger')
  assert.deepEqual(closed, ['flyout'])
})

test('Escape closes only what was opened last, before the page can answer to it', () => {
  open('menu')
  const close = open('dialog')
  const pageAnswered = pressEscape('page')
  assert.deepEqual(closed, ['dialog'])
  assert.equal(pageAnswered, false)
  close.remove()
  pressEscape('page')
  assert.deepEqual(closed, ['dialog', 'menu'])
})

test('a dialog that answers to no key lets Escape pass to what lies below, and at last to the page', () => {
  const menu = open('menu')
  // The explicit undefined overrides the default onEscape, since the given answers are spread
  // last.
  open('question', null, { onEscape: undefined })
  pressEscape('question field')
  assert.deepEqual(closed, ['menu'])
  menu.remove()
  assert.equal(pressEscape('page'), true)
})

test('a field inside the topmost thing can use Escape for itself', () => {
  open('dialog')
  pressEscape('dialog field', { fieldTakesIt: true })
  assert.deepEqual(closed, [])
  pressEscape('dialog field')
  assert.deepEqual(closed, ['dialog'])
})

test('a panel beside the page answers only to the Escape that is meant for it', () => {
  open('menu')
  // The panel was opened last, yet refuses the key from the page, so the menu below gets it.
  open('panel', null, { hearsEscapeFrom: (target) => `${target}` === 'panel button' })
  pressEscape('page')
  pressEscape('panel button')
  assert.deepEqual(closed, ['menu', 'panel'])
})

/** An element is known by its name here: those inside "menu" begin with "menu ", its trigger is "menu trigger". */
function open(name: string, openedFrom: OpenThing | null = null, answers: Partial<OpenThing> = {}) {
  const holding = (holds: (target: string) => boolean) => ({ contains: holds }) as unknown as Element
  const thing: OpenThing = {
    openedFrom,
    // Only the name itself counts, not nesting: "flyout row" is not inside "menu", so openedFrom
    // alone connects them.
    element: () => holding((target) => target.startsWith(`${name} `) && target !== `${name} trigger`),
    trigger: () => holding((target) => target === `${name} trigger`),
    onPressOutside: () => closed.push(name),
    onEscape: () => closed.push(name),
    ...answers,
  }
  // Adds remove to the registered object itself rather than to a copy, because a press compares
  // things by identity when it follows openedFrom.
  return Object.assign(thing, { remove: openThings.add(thing) })
}

function press(target: string) {
  dispatch('pointerdown', target, () => {})
}

/** Tells whether the page was left to answer to the key. */
function pressEscape(target: string, { fieldTakesIt = false } = {}) {
  return dispatch('keydown', target, (event) => fieldTakesIt && event.preventDefault())
}

/** Down through the page to the target, which may answer, and up again. */
function dispatch(type: string, target: string, answer: (event: { preventDefault(): void }) => void) {
  const event = {
    key: 'Escape',
    target,
    defaultPrevented: false,
    isStopped: false,
    // Changes the same event object, so that listeners told later see that the default was
    // prevented.
    preventDefault: () => void Object.assign(event, { defaultPrevented: true }),
    stopPropagation: () => void Object.assign(event, { isStopped: true }),
  }
  const tell = (capture: boolean) => {
    for (const heard of listeners) if (heard.type === type && heard.capture === capture) heard.listener(event)
  }
  tell(true)
  // A key taken on the way down reaches neither the field nor the bubble listeners.
  if (!event.isStopped) {
    answer(event)
    tell(false)
  }
  return !event.defaultPrevented
}
