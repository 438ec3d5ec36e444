/** With real programs on a desktop of the test's own. */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import sharp from 'sharp'
import { findInstalledBrowser } from '../../../desktop/chromium/installed-browser.ts'
import { FakeDesktopShell } from '../../../test/fakes/desktop-shell.ts'
import { startLinuxDesktop } from '../../../test/fakes/linux-desktop.ts'
import { ClipboardOwner, textContent } from '../linux/clipboard-owner.ts'
import { connectToX11, type X11Connection } from '../linux/x11-connection.ts'
import { createUserDesktop } from './user-desktop.ts'

/**
 * The flag in the first word of the size hints which tells a window manager that the user chose
 * the position. Without it the manager may place the window elsewhere.
 */
const USER_POSITION = 1
/**
 * These atoms are predefined by the X protocol, so their numbers hold on any server and need not
 * be asked for.
 */
const ATOMS = { WM_CLASS: 67, STRING: 31, WM_NORMAL_HINTS: 40, WM_SIZE_HINTS: 41 }
const RED = 0xff0000
/**
 * Event codes of the X protocol, which `FakeInput` takes as its first argument.
 */
const [BUTTON_PRESS, BUTTON_RELEASE] = [4, 5]
/**
 * The first two are event codes, the other two key codes. A key code names a place on the
 * keyboard, so it stays the same when the layout changes.
 */
const [KEY_PRESS, KEY_RELEASE, CAPS_LOCK, CONTROL] = [2, 3, 66, 37]
const skip = process.platform !== 'linux'

/**
 * Looks first and waits after, so what is already so costs no time. It has no deadline: a
 * condition that never comes true keeps the test waiting.
 */
async function until(isSo: () => Promise<unknown> | unknown): Promise<void> {
  while (!(await isSo())) await wait(20)
}

/**
 * Starts the helpers from their sources with the Node.js that runs the test. `programs` fails the
 * test when called, as nothing here may fall back on it. Each call makes a desktop with an input
 * daemon of its own, also for the same environment.
 */
function createDesktop(environment: NodeJS.ProcessEnv) {
  const scripts = join(import.meta.dirname, '..', 'linux')
  return createUserDesktop({
    shell: new FakeDesktopShell(),
    helpers: { launch: async (name) => ({ command: process.execPath, args: [join(scripts, `${name}.ts`)], env: {} }) },
    programs: { run: () => assert.fail(), runAppleScript: () => assert.fail() },
    recordDaemonPid() {},
    environment,
    platform: 'linux',
    log() {},
  })
}

/**
 * The desktop and the X11 connection are closed before the server they talk to is stopped. `home`
 * belongs to the test's environment, so files written there are what the started programs find.
 */
async function startDesktop(t: TestContext) {
  const linux = await startLinuxDesktop()
  const { environment } = linux
  const x11 = await connectToX11(environment)
  const desktop = createDesktop(environment)
  t.after(async () => {
    desktop.close()
    x11.close()
    await linux.stop()
  })
  return { linux, desktop, x11, home: environment['HOME']! }
}

/**
 * Opens an empty file and returns only when the editor is in front, since keys go to whatever
 * window has the focus.
 */
async function openEditor(t: TestContext) {
  const { linux, desktop, x11, home } = await startDesktop(t)
  const file = join(home, 'note.txt')
  writeFileSync(file, '')
  const editor = linux.run('mousepad', [file])
  await until(async () => (await desktop.apps.getFrontmostApp()) === 'Mousepad')
  const { bounds } = (await desktop.windows.getActiveWindow())!
  const middle = { x: Math.round(bounds!.x + bounds!.width / 2), y: Math.round(bounds!.y + bounds!.height / 2) }
  // The editor puts a star before the title as long as there are changes that are not saved.
  const isChanged = async () => (await desktop.windows.getActiveWindow())!.title.startsWith('*')
  // Waits for the star first: keys may still be on their way to the editor, and saving too early
  // would read an old file. After the combination the star must go before the file is read.
  // Without any change since the last save this waits forever.
  const save = async () => {
    await until(isChanged)
    await desktop.input.keyCombo(['Cmd', 'S'])
    await until(async () => !(await isChanged()))
    return readFileSync(file, 'utf8')
  }
  return { linux, editor, desktop, x11, middle, isChanged, save }
}

/** A red one that looks to the desktop like the app's chat. */
function showOwnWindow({ client, root }: X11Connection, x: number, y: number): void {
  const window = client.AllocID()
  // The window is 200 by 100 with no border, so a caller centres it on a point by subtracting 100
  // and 50.
  client.CreateWindow(window, root, x, y, 200, 100, 0, 0, 0, 0, { backgroundPixel: RED })
  // Two strings, each ended by a zero byte: first the name of the instance, then that of the
  // class.
  client.ChangeProperty(0, window, ATOMS.WM_CLASS, ATOMS.STRING, 8, Buffer.from('tarvio\0Tarvio\0'))
  // The property has 18 words: the flags, x, y and 15 zeros for the fields that no flag announces.
  const hints = [USER_POSITION, x, y, ...Array(15).fill(0)]
  client.ChangeProperty(0, window, ATOMS.WM_NORMAL_HINTS, ATOMS.WM_SIZE_HINTS, 32, hints)
  // Mapped last, because a window manager reads the properties when the window is to be shown.
  client.MapWindow(window)
}

/**
 * Takes a data URL and decodes what stands behind its comma.
 */
function decode(picture: string) {
  return sharp(Buffer.from(picture.split(',')[1]!, 'base64'))
}

test('the app is not in the picture, and what is done there reaches the program behind it', { skip }, async (t) => {
  const { desktop, x11, middle, save } = await openEditor(t)
  // The channels of the single pixel in the middle of the editor, the place that the red window
  // will cover.
  const lookAt = async () => [
    ...(await decode(await desktop.screen.captureRegion(middle.x, middle.y, 1, 1))
      .raw()
      .toBuffer()),
  ]
  const white = await lookAt()
  showOwnWindow(x11, middle.x - 100, middle.y - 50)
  await until(() => desktop.windows.isOwnWindowInFront())
  // Red here would mean that the app's window was captured too.
  assert.deepEqual(await lookAt(), white)
  assert.deepEqual(
    (await desktop.windows.listVisibleWindows()).visibleWindows.map(({ ownerName }) => ownerName),
    ['Mousepad'],
  )

  const editor = (await desktop.windows.getActiveWindow())!
  const { width, height } = await decode(await desktop.windows.captureWindow(editor.id, 320)).metadata()
  // The height follows the proportions of the window: one of 800 by 600 gives a picture of 320 by
  // 240.
  assert.deepEqual([width, height], [320, Math.round((320 * editor.bounds!.height) / editor.bounds!.width)])

  await desktop.input.clickAt(middle.x, middle.y)
  // The click must have reached the editor before anything is typed, or the text would go to the
  // app's own window.
  await until(async () => !(await desktop.windows.isOwnWindowInFront()))
  // Has signs that need Shift, letters beyond ASCII, Chinese, and an emoji that takes two UTF-16
  // units.
  const text = 'Hello, World! {a|b} é ß 你好 € "q" @#~ 😀'
  await desktop.input.typeText(text)
  assert.equal(await save(), text)
})

test('each keyboard layout of the user gives the same text', { skip }, async (t) => {
  const { linux, desktop, x11, save } = await openEditor(t)
  // Three layouts at once, of which Caps Lock chooses the next.
  const layouts = ['-layout', 'us,ru,fr', '-option', 'grp:caps_toggle']
  // The layouts are in force only when the program has ended.
  await once(linux.run('setxkbmap', layouts), 'exit')
  const { FakeInput } = await x11.extension('xtest')
  const text = 'Az, Яю 1!'
  // One round for each layout, since the end of a round switches to the next.
  for (const _ of [1, 2, 3]) {
    // Selects the text of the round before, so that the new one replaces it and the expected
    // content stays the same.
    await desktop.input.keyCombo(['cmd', 'a'])
    await desktop.input.typeText(text)
    // The arrow goes back over the "!", so the plus lands before it: "1!" becomes "1+!". This
    // shows that single keys, too, mean the same in each layout.
    for (const key of ['ArrowLeft', 'plus']) await desktop.input.keyPress(key)
    assert.equal(await save(), 'Az, Яю 1+!')
    // A press and a release, as from the user's own keyboard, move on to the next layout.
    for (const type of [KEY_PRESS, KEY_RELEASE]) FakeInput(type, CAPS_LOCK, 0, 0, 0, 0)
    await x11.settle()
  }
})

test('long texts are pasted, and what the user had copied stays, also after the end of the run', {
  skip,
}, async (t) => {
  const { desktop, x11, save } = await openEditor(t)
  const user = await ClipboardOwner.open(x11)
  // From here on the test plays the user who has copied something.
  await user.offer(textContent(Buffer.from('copied by the user')))
  await desktop.input.typeTextFast('a pasted line\n')
  assert.equal(await save(), 'a pasted line\n')
  desktop.stopInputDaemon()
  // The daemon was stopped, so this starts a new one. What it pastes must be the user's text and
  // not the line that was pasted before.
  await desktop.input.keyCombo(['cmd', 'v'])
  assert.equal(await save(), 'a pasted line\ncopied by the user')
  // Now the clipboard holds a picture beside the text.
  await user.offer({ ...textContent(Buffer.from('the name of')), 'image/png': Buffer.from('a copied picture') })
  await desktop.input.typeTextFast('\na typed line')
  // The user's offer was never replaced, so the text arrived without the clipboard.
  assert.equal(user.isOwner, true)
  assert.equal(await save(), 'a pasted line\ncopied by the user\na typed line')
})

test('a file is opened by its path, for which the dialog shows a field only when somebody types one', {
  skip,
}, async (t) => {
  const { linux, desktop } = await openEditor(t)
  const file = join(linux.environment['HOME']!, 'other.txt')
  writeFileSync(file, '')
  // Makes a condition for `until`. While windows change there may be no active one, which counts
  // as not yet.
  const isInFront = (title: string) => async () => (await desktop.windows.getActiveWindow())?.title.includes(title)
  await desktop.input.keyCombo(['cmd', 'o'])
  await until(isInFront('Open File'))
  await desktop.input.typeTextFast(file)
  await desktop.input.keyPress('enter')
  await until(isInFront('other.txt'))
})

test('a program that hangs is sent no text: it would later paste what the user had copied', { skip }, async (t) => {
  const { editor, desktop, x11, save } = await openEditor(t)
  const user = await ClipboardOwner.open(x11)
  await user.offer(textContent(Buffer.from('copied by the user')))
  // Freezes the process but leaves its window in front, so the desktop still takes it for the
  // target.
  editor.kill('SIGSTOP')
  await assert.rejects(desktop.input.typeTextFast('a pasted line'), /does not answer/)
  editor.kill('SIGCONT')
  await desktop.input.typeText('a typed line')
  // Once it runs again, neither the refused line nor the user's copy may turn up: the file has the
  // typed line alone.
  assert.equal(await save(), 'a typed line')
})

test('two that work on one desktop, such as coding CLIs, type one after the other', { skip }, async (t) => {
  const { linux, desktop, save } = await openEditor(t)
  // A second desktop with its own daemon on the same screen, as another process would have it.
  const other = createDesktop(linux.environment)
  t.after(() => other.close())
  const texts = ['Dear Ada 你好\n', 'Dear Bob 世界\n']
  // Each text goes in twice, once by keys and once the fast way, so both ways meet those of the
  // other desktop.
  const type = ({ input }: typeof desktop, text: string) => input.typeText(text).then(() => input.typeTextFast(text))
  await Promise.all([type(desktop, texts[0]!), type(other, texts[1]!)])
  const lines = (await save()).split('\n')
  // The order of the two is not fixed, so both sides are sorted. What counts is that each of the
  // four lines is whole; the empty one comes from the last line break.
  assert.deepEqual(lines.sort(), ['', ...texts, ...texts].map((line) => line.trimEnd()).sort())
})

test('a browser, which asks for a pasted text many times, gets it each time', { skip }, async (t) => {
  const { linux, desktop, x11, home } = await startDesktop(t)
  // The page shows its state in the title, which the desktop can read: "ready" when the field has
  // the focus, then whatever it contains.
  const field = '<textarea autofocus onfocus="document.title=`ready`" oninput="document.title=value"></textarea>'
  const page = `data:text/html,<title>empty</title>${field}`
  linux.run(findInstalledBrowser()!, ['--no-sandbox', '--no-first-run', `--user-data-dir=${home}`, page])
  const titleIs = (title: string) => async () => (await desktop.windows.getActiveWindow())?.title.startsWith(title)
  await until(titleIs('ready'))
  const user = await ClipboardOwner.open(x11)
  await user.offer(textContent(Buffer.from('copied by the user')))
  await desktop.input.keyPress('x')
  await until(titleIs('x'))
  // Nothing waits between the three for the page to show them, so each text must have arrived
  // before the next takes its place on the clipboard.
  for (const text of [' one line', ' and more', ' and an end']) await desktop.input.typeTextFast(text)
  await until(titleIs('x one line and more and an end'))
})

test('what is typed while the user holds Control is no command', { skip }, async (t) => {
  const { desktop, x11, save } = await openEditor(t)
  const { FakeInput } = await x11.extension('xtest')
  await desktop.input.typeText('Dear ') // the daemon lets go of all keys when it starts
  FakeInput(KEY_PRESS, CONTROL, 0, 0, 0, 0)
  await x11.settle()
  // Not awaited: it has to begin while Control is still down.
  const typing = desktop.input.typeText('Ada')
  await wait(200) // as long as a finger stays there
  FakeInput(KEY_RELEASE, CONTROL, 0, 0, 0, 0)
  await Promise.all([x11.settle(), typing])
  FakeInput(KEY_PRESS, CONTROL, 0, 0, 0, 0)
  await x11.settle()
  // This time nobody lets go, so it gives up with an error. The "w" must not arrive as a command,
  // nor be in the saved text.
  await assert.rejects(desktop.input.typeText('w'), /holding a key/)
  FakeInput(KEY_RELEASE, CONTROL, 0, 0, 0, 0)
  await x11.settle()
  assert.equal(await save(), 'Dear Ada')
})

test('a click waits until the user has let go of what they drag', { skip }, async (t) => {
  const { desktop, x11, middle } = await openEditor(t)
  const { FakeInput } = await x11.extension('xtest')
  const start = await desktop.input.getCursorPosition()
  // Presses where the pointer stands, as at the beginning of a drag.
  FakeInput(BUTTON_PRESS, 1, 0, 0, 0, 0)
  await x11.settle()
  await assert.rejects(desktop.input.clickAt(middle.x, middle.y + 20), /holding a mouse button/)
  // The refused click must not even have moved the pointer, which would drag along what the user
  // holds.
  assert.deepEqual(await desktop.input.getCursorPosition(), start)
  FakeInput(BUTTON_RELEASE, 1, 0, 0, 0, 0)
  await x11.settle()
  await desktop.input.clickAt(middle.x, middle.y + 20)
  assert.deepEqual(await desktop.input.getCursorPosition(), { x: middle.x, y: middle.y + 20 })
})

test('a stop in the middle of a long text ends it there', { skip }, async (t) => {
  const { desktop, isChanged, save } = await openEditor(t)
  const run = new AbortController()
  const typing = desktop.input.until(run.signal).typeText('x'.repeat(1_000))
  // Once the star shows, some characters have arrived, so the abort falls into the middle of the
  // text.
  await until(isChanged)
  run.abort(new Error('Cancelled.'))
  await assert.rejects(typing, /Cancelled/)
  const typed = await save()
  // Both limits matter: more than none shows that typing had begun, fewer than 200 of 1,000 that
  // it ended soon after the abort.
  assert.ok(typed.length > 0 && typed.length < 200, `${typed.length} characters were typed`)
  // A signal that is already aborted refuses further commands as well.
  await assert.rejects(desktop.input.until(run.signal).clickAt(1, 1), /Cancelled/)
})

test('programs that were hidden come back, also when the app ends before it shows them', { skip }, async (t) => {
  const { linux, desktop } = await startDesktop(t)
  for (const program of ['mousepad', 'xterm']) linux.run(program)
  // Sorted, so that it does not matter which window is in front.
  const shown = async () => {
    const { visibleWindows } = await desktop.windows.listVisibleWindows()
    return visibleWindows.map(({ ownerName }) => ownerName).sort()
  }
  await until(async () => (await shown()).length === 2)
  assert.deepEqual(await desktop.windows.hideOtherApps('XTerm'), ['Mousepad'])
  await until(async () => (await shown()).length === 1)
  // The hidden program is gone from the visible windows but still stands in the list of open ones,
  // behind XTerm.
  assert.equal((await desktop.windows.listOpenWindows())[1]?.ownerName, 'Mousepad', 'a model can still choose it')
  await desktop.windows.restoreHiddenApps(['Mousepad'])
  await until(async () => (await shown()).length === 2)
  await desktop.windows.hideOtherApps('XTerm')
  await until(async () => (await shown()).length === 1)
  // Nothing was restored this time, so closing the desktop has to do it. The windows can still be
  // listed afterwards.
  desktop.close()
  await until(async () => (await shown()).length === 2)
})

test('of several windows of a program, the one that is meant comes to the front', { skip }, async (t) => {
  const { linux, desktop, home } = await startDesktop(t)
  const listTitles = async () => (await desktop.windows.listVisibleWindows()).visibleWindows.map(({ title }) => title)
  for (const name of ['one.txt', 'two.txt']) {
    writeFileSync(join(home, name), '')
    linux.run('mousepad', ['--opening-mode=window', join(home, name)])
    // The list begins with the front window. Waiting for each file leaves "two.txt" in front and
    // "one.txt" second.
    await until(async () => (await listTitles())[0]?.includes(name))
  }
  // The second entry is the window behind, "one.txt", which shares its program's name with the one
  // in front.
  const { id, ownerPID, title } = (await desktop.windows.listVisibleWindows()).visibleWindows[1]!
  await desktop.windows.activateWindowOwner({ id, pid: ownerPID, title })
  assert.equal((await listTitles())[0], title)
  // No program has this name, so all are hidden, and the next calls must also bring back a hidden
  // window.
  await desktop.windows.hideOtherApps('another')
  await until(async () => (await listTitles()).length === 0)
  // Without an id or a process the name and the title decide. The name is found although the list
  // spells it "Mousepad".
  await desktop.windows.activateWindowOwner({ ownerName: 'mousepad', title: 'one.txt' })
  assert.match((await listTitles())[0]!, /one\.txt/)
  await desktop.windows.activateWindowOwner({ ownerName: 'mousepad', title: 'two.txt' })
  assert.match((await listTitles())[0]!, /two\.txt/)
})

test('a program that takes its time is started once, also when it is asked for again', { skip }, async (t) => {
  const { desktop, home } = await startDesktop(t)
  const menu = join(home, '.local/share/applications')
  mkdirSync(menu, { recursive: true })
  // Leaves one line in a file for each start, then shows no window for a second, in which the
  // other request comes.
  const command = 'sh -c "echo started >> starts; sleep 1; exec xterm"'
  writeFileSync(join(menu, 'slow.desktop'), `[Desktop Entry]\nType=Application\nName=Slow\nExec=${command}\n`)
  await Promise.all([desktop.apps.openApp('Slow'), desktop.apps.openApp('Slow')])
  assert.equal(await desktop.apps.getFrontmostApp(), 'XTerm')
  assert.equal(readFileSync(join(home, 'starts'), 'utf8'), 'started\n')
})

test('a program on another workspace comes to the front', { skip }, async (t) => {
  const { desktop, x11 } = await openEditor(t)
  const workspace = await x11.atom('_NET_CURRENT_DESKTOP')
  // Asks the window manager for the workspace with index 1, the second one, as they are counted
  // from 0.
  x11.client.SendClientMessage(x11.root, x11.root, workspace, 32, [1, 0, 0, 0, 0])
  // The name is empty when no program is in front, which shows that the switch has happened.
  await until(async () => (await desktop.apps.getFrontmostApp()) === '')
  await desktop.apps.openApp('Mousepad')
  assert.equal(await desktop.apps.getFrontmostApp(), 'Mousepad')
})

test('keys that were lent for a text are given back, also when the app is killed in the middle of it', {
  skip,
}, async (t) => {
  const { linux, x11 } = await startDesktop(t)
  // The symbols of the key codes 8 to 255, which are all that X allows: 248 from 8 on.
  const readKeys = () => x11.ask<number[][]>((answer) => x11.client.GetKeyboardMapping(8, 248, answer))
  const before = await readKeys()
  const script = join(import.meta.dirname, '../linux/input-daemon.ts')
  // Started directly and not through the desktop, so that the test can end it as it likes.
  const daemon = spawn(process.execPath, [script], { env: linux.environment })
  // A command is one line of JSON. With 200 characters there is time to interrupt it.
  daemon.stdin.write(`${JSON.stringify({ action: 'type', text: '你好'.repeat(100) })}\n`)
  // The mapping differs as soon as keys have been lent. Ending the daemon earlier would prove
  // nothing.
  await until(async () => !isDeepStrictEqual(await readKeys(), before))
  // With its pipes gone the daemon can neither answer nor be told anything, and the two signals
  // follow at once. It must still give the keys back before it exits.
  for (const stream of [daemon.stdout, daemon.stdin]) stream.destroy()
  for (const signal of ['SIGTERM', 'SIGHUP'] as const) daemon.kill(signal) // as the app's guard does
  await once(daemon, 'exit')
  assert.deepEqual(await readKeys(), before)
})
