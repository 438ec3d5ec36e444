/** With real programs on a desktop of the test's own. */
import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { FakeDesktopShell } from '../../../test/fakes/desktop-shell.ts'
import { startLinuxDesktop } from '../../../test/fakes/linux-desktop.ts'
import { BrowserSession } from '../browser/browser-session.ts'
import type { ElementNode } from '../desktop/elements.ts'
import { createUserDesktop } from '../desktop/user-desktop.ts'
import { AccessibilityBridge } from '../elements/accessibility-bridge.ts'
import { ElementReader } from '../elements/element-reader.ts'
import { HelperConversation } from '../elements/helper-conversation.ts'
import { TieredExecutor } from './tiered-executor.ts'

/**
 * Passed to each test as its skip option, so on other platforms the tests are reported as skipped
 * and no desktop is started.
 */
const skip = process.platform !== 'linux'
const log = () => {}

/**
 * Starts a desktop for one test and wires the real bridge, reader and executor to it. What a test
 * gets back is the desktop, to start programs on, and see, to wait for an element and act on it.
 */
async function openDesktop(t: TestContext) {
  const linux = await startLinuxDesktop()
  const { environment } = linux
  const launch = async (name: string) => {
    // The helper scripts are run by the same Node binary that runs the tests.
    const script = join(import.meta.dirname, '..', 'linux', `${name}.ts`)
    return { command: process.execPath, args: [script], env: {} }
  }
  const shell = new FakeDesktopShell()
  // Any attempt to start an outside program or an AppleScript through these dependencies fails the
  // test at once.
  const programs = { run: () => assert.fail(), runAppleScript: () => assert.fail() }
  const platform = 'linux'
  const helpers = { launch }
  const desktop = createUserDesktop({ shell, helpers, programs, recordDaemonPid: log, environment, platform, log })
  const helper = (name: string) => ({ name, launch: () => launch(name), environment, log })
  const bridge = new AccessibilityBridge(new HelperConversation(helper('accessibility-actions')))
  const reader = new ElementReader(helper('accessibility-reader'))
  // The helpers and the desktop object are closed before the desktop they talk to is stopped. As
  // an after hook this also runs when an assertion has failed.
  t.after(async () => {
    bridge.close()
    reader.close()
    desktop.close()
    await linux.stop()
  })
  await bridge.initialize()

  // The method can be taken off its object because it is an arrow function held in a field, so it
  // keeps its own this.
  const { executeTieredAction } = new TieredExecutor({
    ...desktop,
    bridge,
    safety: { notifyExpectedEscape: log, checkAppAllowlist: async () => ({ allowed: true }) },
    browser: new BrowserSession({ findBrowserExecutable: () => null, log }),
    // With no browser found and no page content, only the desktop tools are exercised here.
    extractBrowserDom: async () => null,
    log,
  })
  return {
    linux,
    /** Once such an element is there. The calls then know the elements of that moment. */
    async see(role: string, name?: string) {
      // Each round reads a fresh tree, because a program that was just started or a dialog that is
      // just opening may not be in it yet. The loop ends only when the element is found.
      for (;;) {
        const { tree, appPid } = await reader.readAccessibilityTree()
        const fits = (node: ElementNode) => node.role === role && (name === undefined || node.name === name)
        if (tree && findNode(tree, fits)) {
          // The empty map of numbered elements makes every id go through the tree, and undefined
          // allowedApps sets no limit on programs.
          const context = { tree, appPid, numberedElements: new Map(), allowedApps: undefined }
          const signal = new AbortController().signal
          return {
            idOf: (wanted: string, called?: string) =>
              findNode(tree, (node) => node.role === wanted && (called === undefined || node.name === called))?.id,
            act: (tool: string, args: object) =>
              executeTieredAction({ id: 'call', name: tool, args: { ...args } }, { ...context, signal }),
          }
        }
        await wait(50)
      }
    },
  }
}

/**
 * Searches depth first and answers the first fit, so a parent wins over its children and an
 * earlier sibling over a later one.
 */
function findNode(nodes: ElementNode[], fits: (node: ElementNode) => boolean): ElementNode | undefined {
  for (const node of nodes) {
    const found = fits(node) ? node : findNode(node.children ?? [], fits)
    if (found) return found
  }
  return undefined
}

test('a letter is written and saved, and no click goes through a dialog or to one that has gone', {
  skip,
}, async (t) => {
  const { linux, see } = await openDesktop(t)
  linux.run('mousepad')
  const editor = await see('AXTextArea')
  const text = editor.idOf('AXTextArea')
  // The model names the window "0", yet the recorded action must carry the id of the text area
  // inside it, which shows that the container was resolved to its field.
  assert.partialDeepStrictEqual(await editor.act('type_text', { element_id: '0', text: 'Dear Ann,' }), {
    success: true,
    action: { elementId: text, tier: 1 },
  })
  await editor.act('press_key', { keys: 'cmd+s' })

  const dialog = await see('AXButton', 'Save')
  // This uses the editor's tree from before the dialog opened. A double click is not pressed over
  // the accessibility service, so it is the pointer path that has to notice the covering window.
  const behind = await editor.act('click_element', { element_id: text, click_type: 'double' })
  assert.match(behind.message, /the window "Save As" of Mousepad lies over it/)
  const typed = await editor.act('type_text', { element_id: text, text: 'lost' })
  assert.match(typed.message, /lies over it/)

  const file = join(linux.environment['HOME']!, 'letter.txt')
  await dialog.act('type_text', { element_id: dialog.idOf('AXTextField'), text: file, clear_first: true })
  const save = { element_id: dialog.idOf('AXButton', 'Save') }
  while (!(await dialog.act('click_element', save)).success) await wait(50) // the button waits for the name
  // A successful click only says that the button was pressed, so the test waits until the program
  // has created the file.
  while (!existsSync(file)) await wait(20)
  assert.equal(readFileSync(file, 'utf8'), 'Dear Ann,')
  // The button's id comes from a tree in which the dialog was still open, so the same click that
  // worked before must now be refused.
  assert.match((await dialog.act('click_element', save)).message, /stale/)
})

test('a program lives on after an item of its menu has opened a dialog', { skip }, async (t) => {
  const { linux, see } = await openDesktop(t)
  linux.run('mousepad')
  const editor = await see('AXTextArea')
  await editor.act('click_element', { element_id: editor.idOf('AXMenuBarItem', 'File') })
  const menu = await see('AXMenuItem', 'Save As...')
  await menu.act('click_element', { element_id: menu.idOf('AXMenuItem', 'Save As...') })
  const dialog = await see('AXButton', 'Save')
  const file = join(linux.environment['HOME']!, 'note.txt')
  // No element is named, so the path goes to whatever has the keyboard in the newly opened dialog,
  // and Enter then confirms it.
  await dialog.act('type_text', { text: file, clear_first: true })
  await dialog.act('press_key', { keys: 'enter' })
  while (!existsSync(file)) await wait(20)
})

test('a password is typed and recorded as asterisks, whatever the model calls its field', { skip }, async (t) => {
  const { linux, see } = await openDesktop(t)
  linux.run('zenity', ['--password'])
  const dialog = await see('AXTextField')
  const { message, action } = await dialog.act('type_text', { text: 'hunter2' })
  // The seven letters of "hunter2" must show up as seven asterisks, in the message as well as in
  // the action.
  assert.match(message, /"\*{7}"/)
  assert.equal(action.text, '*******')
  // The field is named once through its dialog and once directly. The message is handed to the
  // assertion so that a failure shows which way the text took.
  for (const role of ['AXDialog', 'AXTextField']) {
    const typed = await dialog.act('type_text', { element_id: dialog.idOf(role), text: 'hunter2', clear_first: true })
    assert.equal(typed.action.text, '*******', typed.message)
  }
})
