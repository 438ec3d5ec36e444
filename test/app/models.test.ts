/*
 * Tests how a user gets a model, changes it and controls what an agent may do with it, in the
 * launched app with scripted providers. Each test starts from the same prepared device, with a
 * keyring program that the test can lock by creating a file. The first test launches twice on one
 * home, because it is about what remains of a key and what happens when that key is locked or
 * refused. The others look at the model menu in a low window and at the approval question.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { chat, json, startOutside } from '../fakes/outside.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow, hearPage, pushToPage, tap } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/**
 * Searched for as plain text in the files of the home, so it must be distinctive. Its beginning
 * also has to be recognised as an OpenAI key by the dialog.
 */
const KEY = 'sk-proj-nobody-reads-this'
/** While there is a file "locked", it waits for its end, as for a password. */
const KEYRING = `cd "$HOME"
case "$*" in
  store* | *--unlock*) while [ -f locked ]; do sleep 0.1; done ;;
esac
if [ "$1" = store ]; then echo "secret = $(cat)" >> keyring; elif [ ! -f locked ]; then cat keyring; fi
exit 0`

test('a pasted key leads from the empty chat to a first answer, and nobody can read it afterwards', async (t) => {
  const { device, outside, launch } = await prepare(t)
  outside.on('GET api.openai.com/v1/models', json({ data: [{ id: 'gpt-4o' }, { id: 'gpt-5.4' }, { id: 'whisper-1' }] }))
  outside.on('POST api.openai.com/v1/chat/completions', chat(['Hello Ada.']))
  const first = await launch()
  const { page } = first
  const addApi = page.getByRole('button', { name: 'Add API' })
  await addApi.press('Enter')
  // An empty dialog closes on Escape. Further down, the same key must leave the dialog open
  // because something was typed.
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await addApi.press('Enter')
  await pushToPage(page, 'tarvio:window-shown') // from the browser, where the key was fetched
  await page.keyboard.type(KEY) // whoever uses no mouse finds the focus where it is wanted next
  await page.keyboard.press('Escape') // a key that was typed stays
  await page.mouse.click(9, 9) // also after a click beside the dialog
  await page.getByText('Detected: OpenAI').waitFor()
  await expectAccessible(page)
  await page.keyboard.press('Enter')
  // Enter unticks this model. Both gpt models were ticked beforehand, so the button now counts 1
  // and GPT-5.4 becomes the model in use.
  await page.getByLabel('gpt-4o').press('Enter')
  await page.getByRole('button', { name: 'Save 1 model' }).press('Enter')
  await page.getByTitle('Switch model').getByText('GPT-5.4').waitFor()

  await page.keyboard.type('Hello')
  await page.keyboard.press('Enter')
  await page.getByText('Hello Ada.').waitFor()
  assert.equal(outside.calls.at(-1)!.headers.authorization, `Bearer ${KEY}`)
  // The app is ended before its files are read, so that nothing is still being written.
  await first.app.terminate()

  const files = readdirSync(device.home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
  // Without this check an app that had saved nothing would pass the search below. The keyring file
  // lies in the same home, so the key must not be readable there either.
  assert(files.some((path) => path.endsWith('custom-api-providers.json')))
  assert.deepEqual(
    files.filter((path) => readFileSync(path).includes(KEY)),
    [],
  )
  const locked = join(device.home, 'locked')
  writeFileSync(locked, '')
  // Scripted before the launch: once the keyring opens, the next thing to go wrong is the key
  // itself.
  outside.on('POST api.openai.com/v1/chat/completions', json({ error: { message: 'Incorrect API key' } }, 401))
  const { page: later } = await launch()
  await later.getByTitle('Switch model').getByText('GPT-5.4').waitFor()
  await later.getByRole('textbox', { name: 'Message' }).fill('Hello again')
  await later.keyboard.press('Enter')
  const lockedKey = later.getByText('Your API key is locked')
  await lockedKey.waitFor()
  // The keyring program looks for this file every 0.1 seconds. The notice must then go away
  // without any action of the user.
  rmSync(locked)
  await lockedKey.waitFor({ state: 'detached' })

  await later.getByRole('button', { name: 'Retry' }).click()
  const refusal = later.getByText('Your API key was refused')
  await refusal.waitFor()
  await later.getByRole('button', { name: 'Add API' }).click()
  await later.getByLabel('API key', { exact: true }).fill(`${KEY}-any-more`)
  await later.getByText('Detected: OpenAI').waitFor()
  await later.keyboard.press('Enter')
  await later.getByText('gpt-4o').click()
  // Set before the save, because saving the new key must by itself send the failed question again.
  // Retry is not pressed this time.
  outside.on('POST api.openai.com/v1/chat/completions', chat(['Here I am.']))
  await later.getByRole('button', { name: 'Save 1 model' }).click()
  await later.getByText('Here I am.').waitFor() // to the question that had failed
  await refusal.waitFor({ state: 'detached' })
})

test('among sixty models one is chosen with the keyboard alone, in a low window', async (t) => {
  const { outside, launch } = await prepare(t)
  // The names end in 10 to 69.
  const ids = Array.from({ length: 60 }, (_, index) => `model-with-a-long-name-${index + 10}`)
  outside.on('GET openrouter.ai/api/v1/models', json({ data: ids.map((id) => ({ id })) }))
  const { page } = await launch()
  await page.getByRole('button', { name: 'Add API' }).waitFor() // the chat opens only for somebody without a model
  await page.evaluate(async (models) => {
    const endpoint = { name: 'OpenRouter', apiKey: 'sk-or-x', baseUrl: 'https://openrouter.ai/api/v1' }
    for (const modelId of models) {
      await tarvio.customApiAdd({ ...endpoint, providerType: 'openai-compatible', modelId })
    }
  }, ids)
  // Sixty rows in 700 pixels would leave less than 12 pixels for each, so the menu has to scroll
  // to stay inside the window.
  await page.setViewportSize({ width: 1_200, height: 700 })
  const picker = page.getByTitle('Switch model')
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }

  const hasFocus = () => picker.and(page.locator(':focus')).count()
  // Goes on until Tab reaches the picker; hasFocus gives 1 there and 0 elsewhere.
  while (!(await hasFocus())) await press('Tab')
  await press('Enter')
  await page.getByRole('menuitemcheckbox', { name: /OpenRouter/ }).waitFor()
  // The letter jumps to the OpenRouter row and the arrow opens its list, so two menus are open.
  await press('o', 'ArrowRight')
  await expectInWindow(page, 2)
  // The model added last stands first. End therefore reaches 10, the first one added, and ArrowUp
  // leads to 11.
  await press('End', 'ArrowUp', 'Enter')
  await picker.getByText('Model With A Long Name 11').waitFor()

  await press('Enter', 'o', 'ArrowRight')
  await expectInWindow(page, 2)
  // Escape may close only the inner menu, since the letter after it needs the rows of the outer
  // one.
  await press('Escape', 'd', 'Enter', 'ArrowDown')
  await page.keyboard.type('mistral')
  await page.getByRole('menuitem', { name: 'Get' }).waitFor()
  await expectAccessible(page)
  assert.equal(await page.getByRole('menuitem', { name: 'Get' }).count(), 1)
  await expectInWindow(page, 1)
  await press('Escape')
  assert(await hasFocus())

  await tap(picker)
  await tap(page.getByRole('menuitemcheckbox', { name: /OpenRouter/ })) // a finger cannot point at the row first
  await expectInWindow(page, 2)
})

test('an agent gets one answer, after the user could read the whole command', async (t) => {
  const { launch } = await prepare(t)
  const { page } = await launch()
  await page.getByRole('button', { name: 'Add API' }).click() // the question must lie above whatever is open
  // Listening starts before the requests are pushed, so that no answer can be missed.
  const heard = await hearPage(page)
  // The long filler moves the second command out of the shortened text, and the description names
  // only echo. The user can see the deletion only after "Show all".
  const command = `echo ${'x'.repeat(300)}; rm -r ~/letters`
  const agent = { agentId: 'ada', agentName: 'Ada', toolName: 'execute_command', timestamp: 1 }
  for (const approvalId of ['first', 'second']) {
    const request = { ...agent, approvalId, toolDescription: 'Run shell command: echo', parameters: { command } }
    await pushToPage(page, 'tarvio:agent-approval-request', request)
  }
  const question = page.getByRole('alertdialog', { name: 'Ada' })
  await question.getByText('+1 more').waitFor()
  assert.notEqual(await question.getAttribute('data-tarvio-hitbox'), null)
  assert.equal(await question.getByText('rm -r ~/letters').count(), 0)
  await question.getByRole('button', { name: 'Show all' }).click()
  await question.getByText('rm -r ~/letters').waitFor()
  await expectAccessible(page)

  const approve = question.getByRole('button', { name: 'Approve' })
  // A trial click waits until the button can be clicked but does not click it. The clicks in the
  // page below skip these checks.
  await approve.click({ trial: true })
  await approve.evaluate(async (button: { click(): void }) => {
    button.click()
    // Gives the page time to put the second question in place of the first, so the next click
    // would hit its button.
    await new Promise((done) => setTimeout(done))
    button.click() // nobody can have read the second question by now
  })
  const answers = (await heard()).filter(({ channel }) => channel === 'dori:respond-approval')
  assert.deepEqual(
    answers.map(({ args }) => args),
    [[{ ...agent, approvalId: 'first', approved: true }]],
  )
  await question.getByText('+1 more').waitFor({ state: 'detached' })
  // The second question must start shortened again and not take over the opened state of the
  // first.
  await question.getByRole('button', { name: 'Show all' }).waitFor()
})

/** A computer with a keyring, whose user is signed in and has no model yet. */
async function prepare(t: TestContext) {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const programs = new FakePrograms(device.home)
  // "store" appends its input to the file keyring, and other calls print that file. While the
  // keyring is locked, a call without --unlock prints nothing and still succeeds.
  programs.install('secret-tool', KEYRING)
  const environment = {
    PATH: `${programs.folder}:${process.env.PATH}`,
    TARVIO_OUTSIDE_BASE: outside.base,
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
  }
  const launch = async () => ({ app: device.launch([], environment), page: await findWindow(t, '/') })
  return { device, outside, launch }
}

/** So many menus are open, and no edge of one lies outside. */
async function expectInWindow(page: Page, count: number) {
  // Menus marked inert are left out, so one that is on its way out does not count as open.
  const openMenus = page.locator('.kit-popover:not([inert])')
  const latest = openMenus.nth(count - 1)
  await latest.waitFor()
  // A menu that still moves would give a passing position, so its box is measured only after it
  // has come to rest.
  await (await latest.elementHandle())!.waitForElementState('stable')
  const menus = await openMenus.all()
  assert.equal(menus.length, count)
  const { width, height } = page.viewportSize()!
  for (const menu of menus) {
    const box = (await menu.boundingBox())!
    // At 700 pixels of height, a menu that starts at 400 and is 320 high ends at 720 and fails.
    assert(box.x >= 0 && box.y >= 0 && box.x + box.width <= width && box.y + box.height <= height, JSON.stringify(box))
  }
}
