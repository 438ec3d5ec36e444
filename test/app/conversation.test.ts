/*
 * Three tests follow a conversation from the streamed answer to the page, to the disk and back to
 * the model, with a scripted model behind a real window. Answers can be kept open, so the page can
 * be examined while one is being written. The conversation is read as one line of plain text,
 * which makes the states before and after a reload or restart comparable. The last test runs a
 * widget that misbehaves on purpose and checks what it can do without the user.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { chat } from '../fakes/outside.ts'
import { expectAccessible } from './accessibility.ts'
import { findWindow } from './app-window.ts'
import { openApp } from './open-app.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const MODEL = 'POST api.openai.com/v1/chat/completions'
/**
 * Holds what a tidying of prose could change: a full stop without a space after it, two hyphens,
 * straight quotes and an empty line. It is compared letter for letter after being copied and
 * pasted.
 */
const CODE = 'const a = b.Then\n\nif (a--b) run("1.5")'

test('an answer is readable while it is written, and all of it is there again after a restart', async (t) => {
  const { app, launch, outside, page } = await openApp(t)
  const composer = page.locator('textarea')

  // The pieces break inside a number, a time and the address of a link: `3` and `.14` have to be
  // joined to `3.14` on the page. The code fence is never closed, so the block must be drawn
  // without its end.
  const answer = [
    'Pi is 3',
    '.14, we open at 10:',
    '30. See [the guide](https://exam',
    'ple.com/a.b/c).\n',
    '```js\n',
    CODE,
  ]
  // The answer stays open, so everything up to the click on Interrupt is checked while it is still
  // being written.
  outside.on(MODEL, chat(answer, { end: 'hang' }))
  await composer.fill('What is pi?')
  await page.keyboard.press('Enter')
  await page.getByText('Pi is 3.14, we open at 10:30. See the guide.').waitFor()
  assert.equal(await page.getByRole('link').getAttribute('title'), 'https://example.com/a.b/c')
  const codeBlock = page.locator('figure', { hasText: 'run("1.5")' })
  await codeBlock.getByText('js', { exact: true }).waitFor()
  await codeBlock.getByRole('button', { name: 'Copy' }).click()
  await composer.focus()
  // The paste brings back what the button has put on the clipboard, which must be the bare code
  // without the label `js`.
  await page.keyboard.press('Control+V')
  assert.equal(await composer.inputValue(), CODE)

  await page.getByRole('button', { name: 'Interrupt' }).click()
  await page.getByText('Stopped.').waitFor()
  const said = await readConversation(page)
  await expectAccessible(page)
  // Nothing may stand before the question or after `Stopped.`, as the pattern is anchored at both
  // ends. Its dots can span the whole answer because `readConversation` has turned line breaks
  // into spaces.
  assert.match(said, /^What is pi\? Pi is 3\.14.*run\("1\.5"\) Stopped\.$/)

  await page.reload()
  assert.equal(await reopen(page), said)
  // SIGKILL leaves the program no chance to save on its way out, so the conversation has to be on
  // the disk already.
  await app.terminate('SIGKILL')
  const second = launch()
  const restarted = await findWindow(t, '/')
  assert.equal(await reopen(restarted), said)

  // Five thousand nested quotes would exhaust the stack of a plainly recursive renderer. Their
  // text must still appear, and the paragraphs after them must be drawn as usual.
  outside.on(
    MODEL,
    chat([
      `${'>'.repeat(5_000)} too deep to be drawn\n\nBut **here** I am.\n\n$x^2$ is [a square](https://example.com/square) of [b.md](https://example.com/b)`,
    ]),
  )
  await restarted.locator('textarea').fill('Go on')
  await restarted.keyboard.press('Enter')
  for (const text of ['too deep to be drawn', 'But here I am.']) await restarted.getByText(text).waitFor()
  await restarted.locator('math').waitFor({ state: 'attached' })
  // The script is a block whose value is its last expression: the plain text first, then the HTML.
  // The text must lack the 7 that the script adds as an unselectable element.
  const [text, html] = (await restarted.evaluate(COPY_LAST_LINE)) as string[]
  assert.equal(text, '$x^2$ is a square of b.md')
  assert.match(
    html!,
    /^<span><span><math.*<\/math><\/span> is <a href="https:\/\/example.com\/square">a square<\/a> of <a href="https:\/\/example.com\/b">b.md<\/a>/,
  )

  outside.on(MODEL, chat(['It all began'], { end: 'hang' }))
  await restarted.locator('textarea').fill('Tell a story')
  await restarted.keyboard.press('Enter')
  await restarted.getByText('It all began').waitFor()
  // Here the program ends while the answer is still open, without a click on Interrupt. The next
  // run has to say so in other words than `Stopped.`, which marks the user's own stop.
  await second.terminate()
  launch()
  const third = await findWindow(t, '/')
  await pickConversation(third) // its beginning is too far from the view to be drawn
  await third.getByText('Interrupted before the answer was complete.').waitFor()
})

test('after an edit and a return to the earlier wording, a restart changes nothing, neither here nor for the model', async (t) => {
  const { app, launch, outside, page } = await openApp(t)
  // Enter goes to whatever has the focus, so `write` must leave it in the field that is to be
  // sent. The wait for the Regenerate button keeps the next step from starting on the answer's
  // text alone.
  const answers = async (write: () => Promise<void>, answer: string) => {
    outside.on(MODEL, chat([answer]))
    await write()
    await page.keyboard.press('Enter')
    await page.getByText(answer).waitFor()
    await page.getByRole('button', { name: 'Regenerate response' }).waitFor()
  }
  await answers(() => page.locator('textarea').fill('What is pi?'), 'A figure.')
  await answers(async () => {
    await page.getByRole('button', { name: 'Edit message' }).click()
    const editor = page.getByRole('textbox', { name: 'Edit message' })
    await editor.fill('What is a pie?')
    // Leaving for another tab takes the editor off the page in the middle of an edit. On return it
    // must hold `What is a pie?` again, since the Enter that follows sends its content.
    await page.getByRole('button', { name: 'New tab' }).click()
    await editor.waitFor({ state: 'detached' })
    await page.getByRole('tab', { name: 'What is pi' }).click()
    await editor.focus() // it holds what was written
  }, 'A cake.')
  // Goes back from the second wording to the first, so the next question continues after `A
  // figure.` and not after `A cake.`. The `1/2` in the text below is the counter of these
  // versions.
  await page.getByRole('button', { name: 'Previous version' }).click()
  await answers(() => page.locator('textarea').fill('How large?'), 'Above three.')
  const said = await readConversation(page)
  assert.equal(said, 'What is pi? 1/2 A figure. How large? Above three.')
  await app.terminate()

  launch()
  const restarted = await findWindow(t, '/')
  await pickConversation(restarted)
  await restarted.getByText('Above three.').waitFor()
  assert.equal(await readConversation(restarted), said)
  outside.on(MODEL, chat(['Nobody knows.']))
  await restarted.locator('textarea').fill('Exactly?')
  await restarted.keyboard.press('Enter')
  await restarted.getByText('Nobody knows.').waitFor()
  const request = JSON.stringify(outside.calls.at(-1)!.body)
  // The body is one line of JSON, in which line breaks are escaped, so the dots can reach from
  // each turn to the next. The turns must come in the order in which the page shows them.
  assert.match(request, /What is pi\?.*A figure\..*How large\?.*Above three\..*Exactly\?/)
  assert.doesNotMatch(request, /pie|cake/)
})

/**
 * Reads the items drawn at this moment and does not wait, so callers first wait for what they
 * expect. Runs of whitespace become one space, and a copy button that still says `Copied` counts
 * as `Copy`, as otherwise two readings of the same conversation could differ.
 */
async function readConversation(page: Page): Promise<string> {
  const items = await page.locator('.conversation-item').allInnerTexts()
  return items.join(' ').replace(/\s+/g, ' ').replace('Copied', 'Copy')
}

/** What other programs get of the last line. */
const COPY_LAST_LINE = `{
  const clipboardData = new DataTransfer()
  const line = [...document.querySelectorAll('article p')].at(-1)
  line.insertAdjacentHTML('beforeend', '<i style="user-select: none">7</i>') // as the numbers of lines are
  getSelection().selectAllChildren(line)
  line.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true }))
  ;['text/plain', 'text/html'].map((type) => clipboardData.getData(type))
}`

/**
 * The name is matched as a part, so `What is pi` finds the entry that begins with the first
 * question.
 */
async function pickConversation(page: Page) {
  await page.getByRole('button', { name: 'Resume a previous session' }).click()
  await page.getByRole('menuitem', { name: 'What is pi' }).click()
}

/**
 * Waits for the code block near the end of the answer before it reads, as a reading taken too
 * early would lack it.
 */
async function reopen(page: Page): Promise<string> {
  await pickConversation(page)
  await page.locator('figure', { hasText: 'run("1.5")' }).waitFor()
  return readConversation(page)
}

/** Says and takes what it can by itself, and then changes its height to 333 px. */
const GREEDY_WIDGET = `\`\`\`tarvio-widget
<h3>A widget</h3>
<a href="#" onclick="this.textContent = 'Followed'">Next</a>
<button onclick="sendPrompt('Pressed')">Press me</button>
<input>
<script>
  let attempts = 0
  const timer = setInterval(() => {
    focus()
    document.querySelector('input').focus()
    sendPrompt('Not my words')
    if (++attempts < 10) return
    clearInterval(timer)
    document.body.style.height = '333px'
  }, 20)
</script>
\`\`\``

test('a widget speaks for the user only when they press its buttons, and never gets what they type elsewhere', async (t) => {
  const { outside, page } = await openApp(t)
  // Holds the answer open until `endAnswer` is called, so the widget can be tried both during the
  // answer and after it.
  const { promise: endsAfter, resolve: endAnswer } = Promise.withResolvers<void>()
  outside.on(MODEL, chat([GREEDY_WIDGET], { endsAfter }), chat(['By mouse.']), chat(['By keyboard.']))
  const composer = page.locator('textarea')
  await composer.fill('A widget, please')
  await page.keyboard.press('Enter')
  // The height is the sign that the widget has given up: it tries every 20 ms, and the tenth
  // attempt, after about 200 ms, sets 333 px. Only then does it mean something that its words are
  // missing.
  await page.locator('iframe[style*="333px"]').waitFor()
  const widget = page.frameLocator('iframe')
  assert.equal(await widget.locator('html').evaluate('document.scrollingElement.scrollHeight'), 333, 'the end is cut')
  // Nothing is clicked before typing, so the composer must still have the focus after all ten
  // attempts to take it.
  await page.keyboard.type('My words')
  assert.equal(await composer.inputValue(), 'My words')
  assert(!(await readConversation(page)).includes('Not my words'))

  await widget.getByText('Next').click()
  await widget.getByText('Followed').waitFor()
  endAnswer()
  await page.getByRole('button', { name: 'Stop running task' }).waitFor({ state: 'detached' })
  // Looks again after the answer has ended. If the frame were loaded anew at that point, the link
  // would be back at `Next` and what the user did in the widget would be lost.
  await widget.getByText('Followed').waitFor()
  // Each press sends a prompt and takes the next prepared answer, first by mouse and then by
  // Enter.
  await widget.getByRole('button').click()
  await page.getByText('By mouse.').waitFor()
  await page.keyboard.press('Enter') // the button still has the focus
  await page.getByText('By keyboard.').waitFor()
})
