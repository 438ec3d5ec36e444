/** Real GTK programs on a desktop of their own, read and worked through the helper programs. */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { type LinuxDesktop, startLinuxDesktop } from '../../../test/fakes/linux-desktop.ts'
import type { AccessibilityReading, ElementNode } from '../desktop/elements.ts'
import { Keyboard } from '../linux/keyboard.ts'
import { connectToX11 } from '../linux/x11-connection.ts'
import { DesktopSafety } from '../safety/desktop-safety.ts'
import { AccessibilityBridge } from './accessibility-bridge.ts'
import { ElementReader } from './element-reader.ts'
import { HelperConversation } from './helper-conversation.ts'

/**
 * Runs the helper's source with the Node that runs this test. The inner function is what starts
 * it, so nothing is launched until a helper is wanted.
 */
const launch = (program: string) => async () => {
  const script = join(import.meta.dirname, '..', 'linux', `${program}.ts`)
  return { command: process.execPath, args: [script], env: {} }
}

/**
 * Shared by the tests below, which therefore close their own programs: a window left over could be
 * the one in front in the next test.
 */
let desktop: LinuxDesktop
let reader: ElementReader
let bridge: AccessibilityBridge

before(async () => {
  desktop = await startLinuxDesktop()
  const { environment } = desktop
  const log = () => {}
  reader = new ElementReader({ launch: launch('accessibility-reader'), environment, log })
  const actions = { name: 'AX bridge', launch: launch('accessibility-actions'), environment, log }
  bridge = new AccessibilityBridge(new HelperConversation(actions))
  // The bridge's helper is started here, while the reader starts its own at the first reading.
  await bridge.initialize()
})

// The helpers go first, as they work on the desktop that is stopped last.
after(async () => {
  reader.close()
  bridge.close()
  await desktop.stop()
})

/**
 * Windows and menus take a moment to appear, so this reads again every 50 ms. A failed reading has
 * an empty text and is simply followed by another. There is no time limit in here.
 */
async function readUntil(isRight: (reading: AccessibilityReading) => boolean): Promise<AccessibilityReading> {
  for (;;) {
    const reading = await reader.readAccessibilityTree()
    if (isRight(reading)) return reading
    await wait(50)
  }
}

/**
 * Depth first, and a node comes before its children, so of several that fit the first in reading
 * order is found.
 */
function find(nodes: ElementNode[], fits: (node: ElementNode) => boolean): ElementNode | undefined {
  for (const node of nodes) {
    const found = fits(node) ? node : find(node.children ?? [], fits)
    if (found) return found
  }
  return undefined
}

test('a form is read, filled and sent; no password is read, and nothing is touched in the place of another element', async () => {
  const args = ['--forms', '--title=Sign\nin', '--text=Who?', '--add-entry=Name', '--add-password=Secret']
  const form = desktop.run('zenity', args)
  // Listened for before any button is pressed, as an exit that came earlier would be missed.
  const ended = once(form, 'exit')
  const { tree, llmText, appPid, appName, parseOk } = await readUntil(({ llmText }) => llmText.includes('"OK"'))
  const pid = form.pid!
  assert.deepEqual([appPid, appName, parseOk], [pid, 'Zenity', true])
  // The line break in the title has become a space, which keeps an element on one line. [0.0.0] is
  // indented by a single step below [0], so the depth of an id is not that of the text.
  assert.match(llmText, /^\[0\] AXDialog "Sign in" \(active, \d+x\d+ @\d+,\d+\)\n {2}\[0\.0\.0\] AXGroup "Who\?"/)

  const name = find(tree!, ({ role, isSecure }) => role === 'AXTextField' && !isSecure)!
  const password = find(tree!, ({ isSecure }) => isSecure === true)!
  for (const { id } of [name, password]) assert.ok((await bridge.setValue(id, 'Ada\nB', pid, name)).success)
  assert.equal((await bridge.getState(name.id, pid)).state?.value, 'Ada\nB')
  const secret = await bridge.getState(password.id, pid)
  // For a password the helper tells that it is there, where it is and that it is secure, but
  // leaves out the value.
  assert.partialDeepStrictEqual(secret.state, { enabled: true, isSecure: true, bbox: password.bbox })
  assert.equal(secret.state?.value, undefined)
  const filled = await reader.readAccessibilityTree()
  assert.equal(find(filled.tree!, ({ id }) => id === name.id)?.value, 'Ada\nB')
  // Only the length shows: "Ada\nB" has five characters with its line break, hence five asterisks.
  assert.equal(find(filled.tree!, ({ id }) => id === password.id)?.value, '*****')

  assert.equal((await bridge.focus(password.id, pid)).success, true)
  assert.equal((await bridge.getFocusedState(pid)).state?.isSecure, true)

  const cancel = find(tree!, ({ name }) => name === 'Cancel')!
  // The id is that of Cancel but the description says OK, so nothing may be pressed. The id 0.9
  // below leads to no element at all.
  assert.match((await bridge.click(cancel.id, pid, { role: 'AXButton', title: 'OK' })).reason!, /stale/)
  assert.match((await bridge.click('0.9', pid)).reason!, /stale/)
  // OK and Cancel are both buttons. The role alone does not decide between them, and neither is
  // pressed.
  assert.equal((await bridge.clickByAttributes({ role: 'AXButton' }, pid)).reason, '2 elements fit')
  assert.equal((await bridge.clickByAttributes({ role: 'AXButton', title: 'OK' }, pid)).success, true)
  // Zenity exits with 0 for OK and with 1 for Cancel, so this shows which button was really
  // pressed.
  assert.deepEqual(await ended, [0, null])
})

test('neither the items of a menu are pressed, whose dialogs would hang, nor what an open menu covers', async () => {
  const editor = desktop.run('mousepad')
  const pid = editor.pid!
  // The pid is compared, too, as another window may still be in front while the editor opens.
  const { tree } = await readUntil(({ appPid, llmText }) => appPid === pid && llmText.includes('"File"'))
  const [x, y, , height] = find(tree!, ({ name }) => name === 'File')!.bbox!
  const area = find(tree!, ({ role }) => role === 'AXTextArea')!
  const [textX, textY] = area.bbox!
  const inText = await bridge.clickAtPosition(textX + 50, textY + 50, pid)
  assert.equal(inText.reason, 'the place within it may matter', 'only the pointer clicks between two letters')
  assert.equal((await bridge.clickByAttributes({ role: 'AXMenuBarItem', title: 'File' }, pid)).success, true)
  await readUntil(({ llmText }) => llmText.includes('AXMenuItem "Save As..."'))
  // With the entry's top at y, a point two heights below lies past the menu bar, where the open
  // menu covers the text.
  assert.equal((await bridge.clickAtPosition(x + 5, y + 2 * height, pid)).reason, 'something else lies over it')
  assert.equal((await bridge.clickByAttributes({ role: 'AXMenuItem', title: 'Save As...' }, pid)).success, false)
  await bridge.setValue(area.id, 'x'.repeat(3_000), pid)
  const long = await readUntil(({ llmText }) => llmText.includes('xxx'))
  // Of 3,000 characters 2,000 are shown, and the other 1,000 are counted. They may be missing at
  // either end.
  assert.match(long.llmText, /val="(\[1000 characters before\] x{2000}|x{2000} \[1000 characters after\])"/)
  await bridge.setValue(area.id, '', pid) // the next editor would ask whether to restore it
  editor.kill()
  await once(editor, 'exit')
})

test("the user's Escape stops the automation and reaches no program, unless the automation itself has pressed it", async () => {
  const { environment } = desktop
  // Escape would close this dialog. That it is still open later proves that the key did not get
  // through to it.
  const dialog = desktop.run('zenity', ['--info', '--text=Wait'])
  const ended = once(dialog, 'exit')
  await readUntil(({ appPid }) => appPid === dialog.pid)
  const helpers = { launch: (program: string) => launch(program)() }
  const safety = new DesktopSafety({ helpers, environment, platform: 'linux', log() {} } as never)
  const x11 = await connectToX11(environment)
  const keyboard = await Keyboard.open(x11)
  const stopWithEscape = async () => {
    // A new one for each round, since an aborted signal stays aborted. The listener below is added
    // before the key is pressed, or the abort could be missed.
    const automation = new AbortController()
    assert.equal(await safety.startEscapeMonitor(automation), true)
    const stopped = once(automation.signal, 'abort')
    await keyboard.pressTogether(['escape'])
    await stopped
    assert.equal(automation.signal.reason, 'User pressed escape')
  }
  await stopWithEscape()
  // The first press turns Caps Lock on, the second off again. While it is on, X11 reports Escape
  // together with a modifier, and the monitor has to notice it all the same.
  for (const lock of ['capslock', 'capslock']) {
    await keyboard.pressTogether([lock])
    await stopWithEscape()
  }
  const editor = desktop.run('mousepad')
  await readUntil(({ appPid, llmText }) => appPid === editor.pid && llmText.includes('"File"'))
  await bridge.clickByAttributes({ role: 'AXMenuBarItem', title: 'File' }, editor.pid!)
  await readUntil(({ llmText }) => llmText.includes('"Save As..."'))
  await stopWithEscape() // an open menu has the keyboard for itself
  editor.kill()
  await once(editor, 'exit')
  // Four times Escape was pressed by now, and the dialog is still running.
  assert.equal(dialog.exitCode, null)
  const automation = new AbortController()
  await safety.startEscapeMonitor(automation)
  // Has to come before the key. This time the dialog gets it and closes, while the automation goes
  // on.
  safety.notifyExpectedEscape()
  await keyboard.pressTogether(['escape'])
  await ended
  assert.equal(automation.signal.aborted, false)
  safety.close()
  x11.close()
})
