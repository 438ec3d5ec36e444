/*
 * Tests the field where the user writes to the chat: typing, answers that stream in, attachments
 * and speech. Each test opens an app of its own with a fake model, and reads from the calls to it
 * what was really sent. Where a plain key press or click cannot stand in for the user, as with
 * input methods, dropped files and the clipboard, the events come from the DevTools protocol or
 * from scripts run in the page.
 */
import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Locator, Page } from 'playwright-core'
import { findInstalledBrowser } from '../../desktop/chromium/installed-browser.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { chat } from '../fakes/outside.ts'
import type { Device } from './device.ts'
import { openApp } from './open-app.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

const MODEL = 'POST api.openai.com/v1/chat/completions'

test('nothing typed is lost, and nothing is sent half or twice', async (t) => {
  const { page, field, outside } = await openOverlay(t)
  const devtools = await page.context().newCDPSession(page)
  await field.pressSequentially('Plan a trip to ')
  // An input method is in the middle of a word here. Enter and Escape belong to it at this point,
  // so they must neither send the message nor discard the text; insertText then replaces the
  // unfinished "にほ" with "日本".
  await devtools.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 })
  for (const key of ['Enter', 'Escape']) await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key })
  await devtools.send('Input.insertText', { text: '日本' })
  // Two new tabs make three, and closing one leaves two. If Delete closed another, the count below
  // would be 1.
  for (let count = 0; count < 2; count++) await page.getByRole('button', { name: 'New tab', exact: true }).click()
  await page.getByRole('button', { name: 'Close New Tab' }).first().click()
  await page.keyboard.press('Delete') // a letter, and not the next tab
  await page.getByRole('tab').nth(2).waitFor({ state: 'detached' })
  assert.equal(await page.getByRole('tab').count(), 2)
  // The unsent text has to survive the loading of the page.
  await page.reload()
  assert.equal(await field.inputValue(), 'Plan a trip to 日本')

  // Both presses are sent without waiting for the first to take effect, yet one call to the model
  // may come of them.
  await Promise.all([page.keyboard.press('Enter'), page.keyboard.press('Enter')])
  await page.getByText('A week in May.').waitFor()
  assert.equal(outside.calls.length, 1)

  // The click takes the focus to the answer. What is typed after that, and after the choice in the
  // menu, has to land in the field all the same: "Then " and "go on" come together as "Then go
  // on".
  await page.getByText('A week in May.').click()
  await page.keyboard.type('Then ')
  await page.getByTitle('Switch mode', { exact: true }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Code' }).click()
  await page.keyboard.type('go on')
  for (const key of ['Control+A', 'Control+X']) await field.press(key)
  // The paste too is made with the focus away from the field.
  await page.getByText('A week in May.').click()
  await page.keyboard.press('Control+V')
  assert.equal(await field.inputValue(), 'Then go on')
})

test('an answer goes on when the page is loaded anew, and no word of it is missing', async (t) => {
  const { page, field, outside } = await openOverlay(t)
  // At 40 ms a word the answer takes about two seconds, so a reload after "word5" falls in the
  // middle of it.
  const words = Array.from({ length: 50 }, (_, index) => `word${index} `)
  const isBack = Promise.withResolvers<void>()
  // The answer is held open until the new page shows the stop button, or it might end before the
  // page is back.
  outside.on(MODEL, chat(words, { pause: 40, endsAfter: isBack.promise }))
  await field.fill('Tell a story')
  await field.press('Enter')
  await page.getByText('word5').waitFor()
  await page.reload()
  await page.getByRole('button', { name: 'Stop running task' }).waitFor()
  isBack.resolve()
  // The exact match covers all 50 words in order, so one that is lost or doubled during the reload
  // fails the test.
  await page.getByText(words.join('').trim(), { exact: true }).waitFor()
})

test('a long answer is read, and ended, without the next words going astray', async (t) => {
  const { page, field, outside } = await openOverlay(t)
  const paragraphs = Array.from({ length: 60 }, (_, index) => `Paragraph ${index}.\n\n`)
  // The promise never settles, so the answer stays unfinished until the user interrupts it.
  outside.on(MODEL, chat(paragraphs, { endsAfter: new Promise(() => {}) }))
  await field.fill('Tell a story')
  await page.getByRole('button', { name: 'Send' }).dblclick({ delay: 150 }) // "Stop" stands there by the second click
  const [early, last] = [page.getByText('Paragraph 40.'), page.getByText('Paragraph 59.')]
  await last.waitFor()
  // Tells where a paragraph lies by its upper edge, measured against the chat region. An edge
  // right on the lower border counts as below.
  const place = async (text: Locator): Promise<'above' | 'in view' | 'below'> => {
    const { y, height } = (await page.getByRole('region', { name: 'Chat' }).boundingBox())!
    const box = await text.boundingBox()
    if (!box) return place(text) // a paragraph is drawn anew while the answer grows
    return box.y < y ? 'above' : box.y < y + height ? 'in view' : 'below'
  }
  // Paging up has to hold although the answer is still open: were the view pulled back to the end,
  // paragraph 59 would not be below.
  while ((await place(early)) === 'above') await field.press('PageUp')
  assert.equal(await place(last), 'below')
  while ((await place(last)) === 'below') await field.press('PageDown')
  // The button that had the focus goes away with the answer, and the next words still have to
  // reach the field.
  await page.getByRole('button', { name: 'Interrupt' }).click()
  await page.keyboard.type('Go on')
  assert.equal(await field.inputValue(), 'Go on')
})

test('each file ends as a chip or in a sentence, and the model gets what the chips show', async (t) => {
  const { device, page, field, outside } = await openOverlay(t)
  const inHome = (name: string) => join(device.home, name)
  writeFileSync(inHome('letter.txt'), 'Dear Ada')
  writeFileSync(inHome('dot.png'), PICTURE)
  // 30 MiB under the name of a picture. It gets a chip like the others, but the model is given its
  // path and not its content.
  writeFileSync(inHome('poster.png'), Buffer.alloc(30 * 1024 * 1024))
  writeFileSync(inHome('plan.md'), 'Pack light')
  const chips = page.getByRole('list', { name: 'Attachments' }).getByRole('listitem')

  await dropFiles(page, field, ['letter.txt', 'dot.png', 'poster.png'].map(inHome))
  await chips.nth(2).waitFor()
  // This file was made in the page and has no place on the disk, so a message takes the place of a
  // chip.
  await giveToPage(page, 'drop', new File(['made up'], 'memory.txt'))
  await page.getByText('memory.txt could not be read').waitFor()
  await giveToPage(page, 'paste', new File([PICTURE], 'clipboard.png', { type: 'image/png' }))
  await chips.nth(3).waitFor()
  // The copied cells come with a picture of themselves. The text has to win, so the field gets
  // "May" and "7" with a tab between them, and no chip is added.
  await copyCells(page)
  await field.press('Control+V')
  assert.equal(await field.inputValue(), 'May\t7')
  await field.fill('')
  await page.getByRole('button', { name: 'Attach files' }).click()
  // Waiting starts before the click, so that the new page cannot open unnoticed.
  const chooser = page.context().waitForEvent('page')
  await page.getByRole('menuitem', { name: 'Attach files' }).click()
  await (await chooser).getByText('plan.md').dblclick()
  await chips.nth(4).waitFor()
  // The chips stand in the order in which the files came, and the pasted picture has a name of its
  // own instead of "clipboard.png".
  assert.deepEqual(await chips.allTextContents(), [
    'letter.txt',
    'dot.png',
    'poster.png',
    'pasted image 1.png',
    'plan.md',
  ])

  await field.press('Enter')
  await page.getByText('A week in May.').waitFor()
  assert.equal(await chips.count(), 0)
  const question = page.getByRole('article', { name: 'You' })
  for (const file of ['letter.txt', 'poster.png', 'plan.md']) await question.getByText(file, { exact: true }).waitFor()
  // Takes the last message of the latest call. Its first part is the text and the rest are the
  // pictures.
  const lastPrompt = () => {
    const { messages } = outside.calls.at(-1)!.body as { messages: { content: { text?: string }[] }[] }
    return messages.at(-1)!.content
  }
  const [told, ...pictures] = lastPrompt()
  assert.match(told!.text!, /letter\.txt.*Dear Ada.*plan\.md.*Pack light.*poster\.png\]\nFile path: \S+poster\.png/s)
  // Of the three pictures, "dot.png" and the pasted one are sent as such; "poster.png" is in the
  // text with its path.
  assert.equal(pictures.length, 2)

  await page.getByTitle('Switch mode', { exact: true }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Code' }).click()
  // Dropped on a button and not on the field. In this mode the file is sent at once, without
  // Enter.
  await dropFiles(page, page.getByRole('button', { name: 'Voice input' }), [inHome('dot.png')])
  await page.getByText('A week in May.').nth(1).waitFor()
  const [announced, ...shown] = lastPrompt()
  assert.match(announced!.text!, /I just dropped a file into our chat: dot\.png at path /)
  assert.equal(shown.length, 1)
})

test('what the user says is added to what they wrote, and without a recogniser they read what to install', async (t) => {
  const { device, page, field } = await openOverlay(t, (device) => {
    // The app is given a browser that is started through a script, which adds a fake microphone
    // and grants the use of it without asking.
    const programs = new FakePrograms(device.home)
    const fakeMicrophone = '--use-fake-device-for-media-stream --use-fake-ui-for-media-stream'
    const browser = programs.install('browser', `exec '${findInstalledBrowser()}' ${fakeMicrophone} "$@"`)
    return { CHROME_PATH: browser, PATH: `${programs.folder}:${process.env.PATH}` }
  })
  const confirm = page.getByRole('button', { name: 'Confirm recording' })
  const speak = async () => {
    await page.getByRole('button', { name: 'Voice input' }).click()
    await confirm.waitFor()
    // Leaves time for some sound to be recorded before the recording is ended.
    await page.waitForTimeout(300)
  }
  await field.fill('Dear Ada,')
  await speak()
  await confirm.click()
  await page.getByText(/Whisper not found\. Install/).waitFor()

  const model = join(device.home, '.local/share/whisper')
  mkdirSync(model, { recursive: true })
  writeFileSync(join(model, 'ggml-tiny.bin'), '')
  // The fake answers only if its fourth argument is a file that begins with "RIFF", as WAV files
  // do, so the words also prove that the sound was handed over in that form. The model file may be
  // empty, as the fake does not read it.
  new FakePrograms(device.home).install('whisper-cli', '[ "$(head -c 4 "$4")" = RIFF ] && echo "see you soon."')
  await speak()
  await page.keyboard.press('Escape') // the words stay, and the window too
  // Asks the element that has the focus, so this also checks that the focus is back in the field.
  await page.waitForFunction(`document.activeElement.value === 'Dear Ada, see you soon.'`)

  // Keeps the next stream in a global variable, so that the test can reach the track of the
  // recording.
  await page.evaluate(`{
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async (wanted) => (globalThis.voice = await ask(wanted))
  }`)
  await speak()
  // A track that a script stops does not fire this event itself, so it is sent by hand. The
  // recording has to end without a click, and its words are added once more.
  await page.evaluate(`voice.getTracks()[0].dispatchEvent(new Event('ended'))`) // the microphone is unplugged
  await page.waitForFunction(`document.querySelector('textarea').value === 'Dear Ada, see you soon. see you soon.'`)
})

/**
 * Sets a short default answer for the model. A test that needs another one registers it for the
 * same address before it sends its question.
 */
async function openOverlay(t: TestContext, prepare?: (device: Device) => NodeJS.ProcessEnv) {
  const { device, outside, page } = await openApp(t, prepare)
  outside.on(MODEL, chat(['A week in May.']))
  return { device, outside, page, field: page.getByRole('textbox', { name: 'Message' }) }
}

/**
 * Goes through the DevTools protocol, because the browser then treats the paths as files from the
 * disk, which a page cannot make itself. The drop hits the upper left corner of the place.
 */
async function dropFiles(page: Page, place: Locator, files: string[]) {
  const { x, y } = (await place.boundingBox())!
  const devtools = await page.context().newCDPSession(page)
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await devtools.send('Input.dispatchDragEvent', { type, x, y, data: { items: [], files, dragOperationsMask: 1 } })
  }
}

/** A file that exists only in the page, such as a picture that was copied. */
async function giveToPage(page: Page, how: 'drop' | 'paste', file: File) {
  // The script is handed over as text, so the bytes travel as base64 and are turned back in the
  // page. The name and type are put between single quotes and must not contain one.
  const content = Buffer.from(await file.arrayBuffer()).toString('base64')
  await page.evaluate(`{
    const data = new DataTransfer()
    const bytes = Uint8Array.from(atob('${content}'), (byte) => byte.charCodeAt(0))
    data.items.add(new File([bytes], '${file.name}', { type: '${file.type}' }))
    const event = { bubbles: true, cancelable: true, dataTransfer: data, clipboardData: data }
    const Given = ${how === 'drop' ? 'DragEvent' : 'ClipboardEvent'}
    document.querySelector('textarea').dispatchEvent(new Given('${how}', event))
  }`)
}

/** As spreadsheets do, which add a picture of them. */
async function copyCells(page: Page) {
  const devtools = await page.context().newCDPSession(page)
  // Without these permissions the browser may refuse to let a script write to the clipboard.
  await devtools.send('Browser.grantPermissions', { permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'] })
  // The script is text within a template, so "\\t" reaches the page as "\t" and becomes a tab
  // there.
  await page.evaluate(`(async () => {
    const picture = await new OffscreenCanvas(9, 9).getContext('2d').canvas.convertToBlob()
    const table = '<table><tr><td>May</td><td>7</td></tr></table>'
    const cells = { 'text/plain': 'May\\t7', 'text/html': table, 'image/png': picture }
    await navigator.clipboard.write([new ClipboardItem(cells)])
  })()`)
}
