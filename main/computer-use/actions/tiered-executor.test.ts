/*
 * Runs the executor's tools against a fake desktop and compares what the model is told with what
 * was really done. A table of cases covers the single calls and the batches that need no special
 * timing: each one gives a call, changes to the fake desktop and to the context, and the expected
 * message, steps and success. The fake writes its steps to one list in the order they happen, so a
 * forbidden click shows up as an extra entry. Separate tests follow for secrets, unanswered
 * presses, stopping and pictures, which need more than one call, a rejection or a look at other
 * results.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AxBridgeReply, ElementNode, NumberedElement } from '../desktop/elements.ts'
import type { CuaActionContext } from './cua-action.ts'
import { APP_PID, createFakeDesktop, createWindow, type FakeDesktop, node } from './desktop-fixture.ts'

/**
 * Stands for any accepted request. It carries no state, so code that reads a state from it finds
 * nothing to object to and goes on.
 */
const OK: AxBridgeReply = { success: true }
/**
 * A refusal whose reason starts with "stale" has to stop the click, whereas other failed presses
 * may fall back to the pointer.
 */
const STALE: AxBridgeReply = { success: false, reason: 'stale: another element is there' }
/**
 * The tree the cases share unless they bring their own. Expected points are the middles of these
 * boxes: Delete at [700, 10, 50, 20] gives 700 + 25 and 10 + 10, so (725,20), and the group 0.1 at
 * [0, 40, 800, 500] gives (400,290). It has exactly one text area beside two text fields, which
 * lets a text meant for the window or for an unknown id find its document. Element 0.3 has no box,
 * for the case of a container without a place.
 */
const TREE: ElementNode[] = [
  node(
    '0',
    'AXWindow',
    'Letter',
    [0, 0, 800, 600],
    [
      node('0.0', 'AXTextField', 'Search', [10, 10, 100, 20]),
      node('0.1', 'AXGroup', '', [0, 40, 800, 500], [node('0.1.0', 'AXTextArea', 'Text', [0, 40, 800, 400])]),
      node('0.2', 'AXButton', 'Delete', [700, 10, 50, 20]),
      node('0.3', 'AXGroup'),
      { ...node('0.4', 'AXTextField', 'Key', [10, 500, 100, 20]), isSecure: true },
    ],
  ),
]
/**
 * The same button as 0.2 in the tree, in the form in which a model refers to it by number. Its num
 * has to match the key it is stored under in the case's map, since the call only passes "3".
 */
const DELETE: NumberedElement = {
  num: 3,
  id: '0.2',
  role: 'AXButton',
  name: 'Delete',
  identifier: '',
  bbox: [700, 10, 50, 20],
}

/**
 * One row of the table. Only the call, the message and the steps are required; a missing desktop
 * or context means the fixture's defaults.
 */
type Case = {
  /**
   * Becomes the name of the test, so it should read as the behaviour that a failure would break.
   */
  rule: string
  call: [name: string, args: Record<string, unknown>]
  /**
   * Leaving out the bridge and giving an empty one are different situations. Without one, typing
   * goes straight to a click into the field; with an empty one, a right click on 0.2 is refused as
   * stale because the element can't be found again.
   */
  desktop?: Partial<FakeDesktop>
  /**
   * Laid over the shared tree, so a case can replace the tree itself, as the one with two address
   * fields does, or add numbered elements or allowed programs.
   */
  context?: Partial<CuaActionContext>
  /**
   * A string has to match in full, a pattern only in part. The strings are written without the
   * elapsed times that the tools put into their messages, as in "Pressed tab" and "Batch (3
   * actions)".
   */
  message: string | RegExp
  /**
   * The complete list of steps in order. An empty list is a claim of its own: the call must have
   * left the desktop alone. The 7 in many entries is the process id of the target program that is
   * handed to the service.
   */
  done: string[]
  /**
   * Needs stating only for a call that must fail, since the loop below takes true when it is
   * absent.
   */
  success?: boolean
}
/**
 * What the service is told about the button as the model saw it. The service can then notice that
 * something else stands at the same id by now.
 */
const seenDelete = '{"role":"AXButton","title":"Delete"}'
/**
 * Related rules stand next to each other: clicks on elements first, then typing, keys, points,
 * windows, batches and the browser. Many of them pin down an order of attempts, so a change that
 * adds, drops or swaps a step in the executor will show in the done list even when the message
 * stays the same.
 */
const cases: Case[] = [
  {
    rule: 'an element is pressed over the accessibility service, which is told what the model saw there',
    call: ['click_element', { element_id: '0.2' }],
    desktop: { bridge: { click: OK } },
    message: 'Clicked element 0.2 via AX API',
    done: [`ax click "0.2" 7 ${seenDelete}`],
  },
  {
    rule: 'what cannot be pressed is clicked where it is by now',
    call: ['click_element', { element_id: '0.2' }],
    desktop: { bridge: { getState: { success: true, state: { bbox: [200, 100, 50, 20] } } } },
    message: 'Clicked element 0.2 at (225,110) via coordinate fallback',
    done: [`ax click "0.2" 7 ${seenDelete}`, 'ax clickAtPosition 225 110 7', 'clickAt 225 110'],
  },
  {
    rule: 'where another element stands by now, nothing is clicked',
    call: ['click_element', { element_id: '0.2' }],
    desktop: { bridge: { click: STALE } },
    message: /stale/,
    done: [`ax click "0.2" 7 ${seenDelete}`],
    success: false,
  },
  {
    rule: 'an element that is gone is not clicked either',
    call: ['click_element', { element_id: '0.2', click_type: 'right' }],
    desktop: { bridge: {} },
    message: /stale/,
    done: [],
    success: false,
  },
  {
    rule: 'a right click is none that presses',
    call: ['click_element', { element_id: '0.2', click_type: 'right' }],
    desktop: { bridge: { click: OK, clickAtPosition: OK, getState: OK } },
    message: 'Clicked element 0.2 at (725,20) via coordinates',
    done: ['rightClickAt 725 20'],
  },
  {
    rule: 'of several elements with one name, the one at the place of its number is clicked',
    call: ['click_element', { element_id: '3' }],
    desktop: { bridge: { getState: OK, clickAtPosition: OK } },
    context: { numberedElements: new Map([[3, DELETE]]) },
    message: 'Clicked [3] AXButton "Delete" at (725,20)',
    done: ['ax clickByAttributes {"role":"AXButton","title":"Delete"} 7', 'ax clickAtPosition 725 20 7'],
  },
  {
    rule: "another program's window over the element is never clicked",
    call: ['click_element', { element_id: '0.2' }],
    desktop: { windows: [createWindow(2, 'Mail', 9), createWindow(1, 'Editor', APP_PID)] },
    message: 'Failed to click element 0.2: the window "Mail 2" of Mail lies over it',
    done: ['raise 7'],
    success: false,
  },
  {
    rule: 'nor is a dialog of the same program that has come up in front',
    call: ['click_element', { element_id: '0.2' }],
    desktop: {
      windows: [createWindow(2, 'Save?', APP_PID, [600, 0, 300, 100]), createWindow(1, 'Editor', APP_PID)],
    },
    message: 'Failed to click element 0.2: the window "Save? 2" of Save? lies over it',
    done: [],
    success: false,
  },
  {
    rule: 'a container is clicked with the pointer',
    call: ['click_element', { element_id: '0.1' }],
    message: /^Clicked container 0\.1 \(AXGroup\) at \(400,290\) — consider targeting a child element instead$/,
    done: ['clickAt 400 290'],
  },
  {
    rule: 'a container without a place is not clicked',
    call: ['click_element', { element_id: '0.3' }],
    message: 'Element 0.3 is a container (AXGroup) — click a child element instead',
    done: [],
    success: false,
  },
  {
    rule: 'a text for a window goes into the document in it',
    call: ['type_text', { element_id: '0', text: 'Dear Ann' }],
    desktop: { bridge: { focus: OK } },
    message: 'Focused 0.1.0 via AX, typed "Dear Ann" via keyboard',
    done: ['ax focus "0.1.0" 7 {"role":"AXTextArea","title":"Text"}', 'typeTextFast "Dear Ann"'],
  },
  {
    rule: 'a text for an unknown element goes into the only document',
    call: ['type_text', { element_id: '7.7', text: 'Dear Ann' }],
    desktop: { bridge: { focus: OK } },
    message: 'Focused 0.1.0 via AX, typed "Dear Ann" via keyboard',
    done: ['ax focus "0.1.0" 7 {"role":"AXTextArea","title":"Text"}', 'typeTextFast "Dear Ann"'],
  },
  {
    rule: 'but into none of several fields',
    call: ['type_text', { element_id: '7.7', text: 'Dear Ann' }],
    context: {
      tree: [node('0', 'AXTextField', 'Address', [0, 0, 9, 9]), node('1', 'AXTextField', 'Name', [0, 9, 9, 9])],
    },
    message: 'Cannot type into 7.7: stale: it is not in the tree',
    done: [],
    success: false,
  },
  {
    rule: 'a value that was not taken is typed in place of what stands there',
    call: ['type_text', { element_id: '0.0', text: 'new', clear_first: true }],
    desktop: { bridge: { focus: OK, setValue: OK, getState: { success: true, state: { value: 'old' } } } },
    message: 'Focused 0.0 via AX, typed "new" via keyboard',
    done: [
      'ax focus "0.0" 7 {"role":"AXTextField","title":"Search"}',
      'ax setValue "0.0" "new" 7 {"role":"AXTextField","title":"Search"}',
      'keyCombo ["cmd","a"]',
      'typeTextFast "new"',
    ],
  },
  {
    rule: 'without the accessibility service, a click leads into the field',
    call: ['type_text', { element_id: '0.0', text: 'new', clear_first: true }],
    message: 'Clicked 0.0 at (60,20), typed "new"',
    done: ['clickAt 60 20', 'keyCombo ["cmd","a"]', 'typeTextFast "new"'],
  },
  {
    rule: 'a call whose text was cut off on its way has not typed anything',
    call: ['type_text', {}],
    message: /type it in several parts/,
    done: [],
    success: false,
  },
  {
    rule: "the app's own chat gets no text",
    call: ['type_text', { text: 'hello' }],
    desktop: { isOwnWindowInFront: true },
    message: 'Typed "hello" into current focus',
    done: ['raise 7', 'typeTextFast "hello"'],
  },
  {
    rule: 'the monitor is told of an Escape that the model presses',
    call: ['press_key', { keys: 'Escape' }],
    message: 'Pressed Escape',
    done: ['expect escape', 'keyPress "escape"'],
  },
  {
    rule: 'also with other keys, which would else end its own run',
    call: ['press_key', { keys: 'cmd + escape' }],
    message: /^Pressed/,
    done: ['expect escape', 'keyCombo ["cmd","escape"]'],
  },
  {
    rule: 'a plus at the end is the key',
    call: ['press_key', { keys: 'cmd++' }],
    message: 'Pressed cmd++',
    done: ['keyCombo ["cmd","+"]'],
  },
  {
    rule: 'a point outside the display becomes the nearest in it',
    call: ['click_coordinate', { x: 5_000, y: 5_000 }],
    message: 'Clicked (1919,1079) single',
    done: ['clickAt 1919 1079'],
  },
  {
    rule: 'points count from the corner of a display left of the main one',
    call: ['drag', { startX: 0, startY: 1, endX: '10', endY: 20 }],
    desktop: { displays: [{ id: '2', originX: -1_440, originY: 0, width: 1_440, height: 900 }] },
    message: 'Dragged (-1440,1) → (-1430,20)',
    done: ['drag -1440 1 -1430 20'],
  },
  {
    rule: 'what is no point is refused',
    call: ['triple_click', { x: 'left', y: 3 }],
    message: /must be numbers/,
    done: [],
    success: false,
  },
  {
    rule: 'a program without a window is named, which starts it',
    call: ['focus_window', { owner_name: 'Files' }],
    desktop: { windows: [] },
    message: 'Focused Files',
    done: ['activate Files'],
  },
  {
    rule: 'a window is chosen by a part of its title',
    call: ['focus_window', { title: 'MAIL' }],
    desktop: { windows: [createWindow(1, 'Editor', APP_PID), createWindow(2, 'Mail', 9)] },
    message: 'Focused Mail — Mail 2',
    done: ['activate 9'],
  },
  {
    rule: 'a batch ends with the entry that fails, and tells what was done before',
    call: [
      'computer_batch',
      {
        actions: [
          { tool: 'press_key', args: { keys: 'tab' } },
          { tool: 'drag', args: {} },
          { tool: 'press_key', args: { keys: 'enter' } },
        ],
      },
    ],
    context: { allowedApps: ['Editor'] },
    message: 'Batch (3 actions):\n1. press_key: Pressed tab\n2. drag: blocked\n(remaining 1 actions skipped)',
    done: ['keyPress "tab"'],
    success: false,
  },
  {
    rule: 'a hidden window, too, is shown only of an allowed program',
    call: ['computer_batch', { actions: [{ tool: 'focus_window', args: { index: 2 } }] }],
    desktop: { windows: [createWindow(1, 'Editor', APP_PID), { ...createWindow(2, 'Bank', 9), isOnScreen: false }] },
    context: { allowedApps: ['Editor'] },
    message: 'Batch (1 actions):\n1. focus_window: blocked\n(remaining 0 actions skipped)',
    done: [],
    success: false,
  },
  {
    rule: 'without any browser there is nothing to read',
    call: ['browser_read', {}],
    message: 'No browser page context is currently available.',
    done: [],
  },
]

for (const { rule, call, desktop, context, message, done, success = true } of cases) {
  test(rule, async () => {
    // Every case gets a desktop of its own, so the steps recorded by one can't leak into the next.
    const fake = createFakeDesktop(desktop)
    const result = await fake.act(...call, { tree: TREE, ...context })
    if (message instanceof RegExp) assert.match(result.message, message)
    else assert.equal(result.message, message)
    // Compared even for failed calls, because a refusal that still clicked something would
    // otherwise pass on its message alone.
    assert.deepEqual(fake.done, done)
    assert.equal(result.success, success)
  })
}

test('what is typed into a password field is kept nowhere', async () => {
  // The first call learns that the field is secret from the tree, where 0.4 is marked isSecure.
  // The second names no element and can learn it only from this answer about the focused field.
  const bridge = { focus: OK, getFocusedState: { success: true, state: { isSecure: true } } }
  const fake = createFakeDesktop({ bridge })
  const results = [
    await fake.act('type_text', { element_id: '0.4', text: 'hunter2' }, { tree: TREE }),
    await fake.act('type_text', { text: 'hunter2' }),
  ]
  // The length stays visible: seven typed letters give seven asterisks.
  assert.deepEqual(
    results.map(({ action }) => action.text),
    ['*******', '*******'],
  )
  // Searches whole results together with the log, so the password must not survive in a message,
  // an action or a log line either.
  assert.doesNotMatch(JSON.stringify([results, fake.logged]), /hunter2/)
})

test('a press that was not answered is followed by no click', async () => {
  // An Error in place of a reply stands for a request without an answer. The press may have
  // happened all the same, so a click after it could act on the button a second time.
  const fake = createFakeDesktop({ bridge: { click: new Error('AX command timeout: click on 0.2') } })
  await assert.rejects(fake.act('click_element', { element_id: '0.2' }, { tree: TREE }), /has not answered/)
  // The one step is the press that was attempted; neither a press at the position nor a pointer
  // click may follow it.
  assert.equal(fake.done.length, 1)
})

test('Escape ends a batch before its next action', async () => {
  const fake = createFakeDesktop()
  // Its signal plays the part of the user's Escape.
  const run = new AbortController()
  const press = { tool: 'press_key', args: { keys: 'tab' } }
  const batch = fake.act('computer_batch', { actions: [press, press, press] }, { signal: run.signal })
  // The expectation is attached before the abort, so the rejection already has a handler when it
  // comes.
  const ended = assert.rejects(batch, /stopped/)
  // Gives the event loop a turn until the first key is recorded. The abort then falls after the
  // first entry, where the batch pauses before the second.
  while (fake.done.length === 0) await new Promise(setImmediate)
  run.abort(new Error('stopped'))
  await ended
  // Of three equal presses only one was made. The batch also has to reject and not report a failed
  // entry, since nobody is waiting for its lines any more.
  assert.deepEqual(fake.done, ['keyPress "tab"'])
})

test('the picture of a region goes along, cut at the edge of the display', async () => {
  const fake = createFakeDesktop()
  const { message, picture } = await fake.act('zoom_region', { x: 1_900, y: 10, width: 9_000, height: 30 })
  // The message repeats the size that was asked for, while the picture is cut to what the display
  // has.
  assert.equal(message, 'Captured 9000x30 region at (1900,10). Image attached.')
  // From x 1900 to the edge at 1920 only 20 of the 9000 pixels remain; the height of 30 fits and
  // stays.
  assert.equal(picture, 'data:1900,10,20,30')
})
