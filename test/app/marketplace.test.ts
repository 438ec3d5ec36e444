import assert from 'node:assert/strict'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, chat, startOutside } from '../fakes/outside.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const MODEL = 'POST api.openai.com/v1/chat/completions'

test('skills and agents are found, brought in and used without a network, by keyboard alone', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const skillOf = (cli: string, name: string) => join(device.home, `.${cli}/skills`, name)
  mkdirSync(skillOf('gemini', 'haiku'), { recursive: true })
  writeFileSync(join(skillOf('gemini', 'haiku'), 'SKILL.md'), '---\nname: haiku\ndescription: x\n---\nCount to 5-7-5')
  device.launch([], { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))

  // What only one coding CLI had, all have, and the chat follows it.
  const ask = async (skill: string) => {
    // A question takes two requests to the model: the first is answered with a tool call, the
    // second with a sentence made from the tool's result.
    outside.on(MODEL, chat([{ name: 'invoke_skill', args: { name: skill } }]), answerWithSkill)
    await page.getByRole('textbox', { name: 'Message' }).fill(`Use ${skill}`)
    await page.keyboard.press('Enter')
  }
  await ask('haiku')
  await page.getByText('I read "Count to 5-7-5"').waitFor()
  // The skill was written only for `gemini` above, so these two copies come from the app.
  assert.ok(existsSync(skillOf('claude', 'haiku')) && existsSync(skillOf('codex', 'haiku')))

  await tabTo(page, 'Marketplace')
  await page.keyboard.press('Enter')
  // Waits until the region itself has the focus, so that the Tab presses below start from there.
  await page.getByRole('region', { name: 'Marketplace' }).and(page.locator(':focus')).waitFor()
  await page.getByRole('button', { name: 'pptx' }).waitFor()
  await expectAccessible(page)
  await tabTo(page, 'Search skills...')
  await page.keyboard.type('Word documents')
  await page.getByText('1 result', { exact: true }).waitFor()
  await tabTo(page, 'Install')
  await page.keyboard.press('Enter')
  await page.getByText('~/.claude/skills/docx/SKILL.md').waitFor()
  // The path is already on show, but nothing may be written before the user confirms.
  assert.ok(!existsSync(skillOf('claude', 'docx')))
  await tabTo(page, 'Confirm install')
  await page.keyboard.press('Enter')
  await page.getByText('Installed ✓').waitFor()
  assert.match(await page.evaluate<string>(nameOfFocused), /docx/) // the pressed button is gone, and the focus is still here
  await ask('docx')
  await page.getByText('I read "# Word documents"').waitFor()
  assert.ok(existsSync(skillOf('codex', 'docx')))
  await tabTo(page, 'Uninstall')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Install', exact: true }).waitFor()
  for (const cli of ['claude', 'codex', 'gemini']) assert.ok(!existsSync(skillOf(cli, 'docx')), cli)

  await page.getByRole('tab', { name: 'Agents' }).click()
  await page.getByPlaceholder('Search agents...').fill('email monitor')
  await tabTo(page, 'Import Email Monitor')
  await page.keyboard.press('Enter')
  // Playwright refuses to wait for a locator that matches several elements, hence `last`.
  await page.getByText('Needs: gmail').last().waitFor()
  await expectAccessible(page)
  await tabTo(page, 'Import anyway')
  await page.keyboard.press('Enter')
  await page.getByText('Imported into Operations').waitFor()
  const agents = await page.evaluate(() => tarvio.listAgents())
  assert.partialDeepStrictEqual(agents.at(-1), {
    name: 'Email Monitor',
    departmentName: 'Operations',
    schedule: '*/30 * * * *',
  })
})

/**
 * An expression for the page to evaluate, hence a string. The label goes before the text, so a
 * button that is labelled is known by its label.
 */
const nameOfFocused = `document.activeElement.getAttribute('aria-label') ?? document.activeElement.textContent`

/**
 * The name must match exactly, so `Install` does not stop at `Confirm install`. Tab is pressed
 * before the first look, so an element that already has the focus is found only after a full
 * round. The limit of 60 turns an unreachable control into an error instead of an endless loop.
 */
async function tabTo(page: Page, name: string) {
  for (let steps = 0; steps < 60; steps++) {
    await page.keyboard.press('Tab')
    if ((await page.evaluate(nameOfFocused)) === name) return
  }
  throw new Error(`The keyboard never came to ${name}`)
}

const answerWithSkill: Answer = (call, response) => {
  const { messages } = call.body as { messages: { content: string }[] }
  const { instructions } = JSON.parse(messages.at(-1)!.content)
  return chat([`I read "${instructions.split('\n')[0]}"`])(call, response)
}
