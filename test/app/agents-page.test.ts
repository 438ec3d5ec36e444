/*
 * Drives the agent dashboard of a running app through its page, with the model's answers coming
 * from a fake server. One long test takes two agents, Ada and Bob, through their first runs, a
 * trigger between them, a skill that both the user and the model edit, an export and a move to
 * another organisation. Each part builds on what the one before it left behind, so the steps
 * cannot change places. Where work goes on in the background, the test polls the page or the
 * recorded model calls.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, chat, startOutside } from '../fakes/outside.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/**
 * Shared so that the instructions typed into the form and the passage the model asks to replace
 * are the same text.
 */
const PROCEDURE = 'Build it, and then ship it.'

/** Corrects its skill when it is told to, and counts flowers otherwise. */
const model: Answer = (call, response) => {
  const { messages } = call.body as { messages: { role: string; content: unknown }[] }
  // Looks at the last message only. Once the result of the tool call follows the request, the
  // pattern no longer matches, so the model answers with text and the run can end. A search
  // through the whole history would ask for the patch again on each call.
  const isAsked = /Correct your skill/.test(JSON.stringify(messages.at(-1)))
  const args = {
    action: 'patch',
    name: 'deploy',
    old_string: PROCEDURE,
    new_string: `Test it. ${PROCEDURE}`,
    rationale: 'a broken build was shipped',
  }
  return chat(isAsked ? [{ name: 'skill_manage', args }] : ['Three tulips.\n\nThey are red.'])(call, response)
}

test('an agent is run, woken by another, taught, exported and moved on its page', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  outside.on('POST api.openai.com/v1/chat/completions', model)
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  // When several buttons have the name, the last one in document order is pressed.
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).last().click()
  const row = (name: string) => page.getByRole('row').filter({ hasText: name })
  const open = (name: string) => row(name).getByRole('button', { name }).click()
  const see = (text: string) => page.getByText(text).first().waitFor()

  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
  await page.evaluate(() => tarvio.createOrg('Research'))
  await press('Agent Dashboard')
  await press('Agents')
  await see('No agents')
  const agentId = await page.evaluate(async () => {
    const sections = await tarvio.getSections()
    const sectionId = 'error' in sections ? '' : sections.find(({ name }) => name === 'Promotion')!.id
    const make = async (name: string) => {
      const made = await tarvio.spawnAgent({ name, role: 'Counts the flowers', sectionId })
      return 'error' in made ? made.error : made.agentId
    }
    await make('Bob')
    return make('Ada')
  })
  await page.getByRole('button', { name: 'Run', exact: true }).nth(1).waitFor() // both have ended their first run
  await expectAccessible(page)

  await open('Bob')
  await expectBlurOnlyWithGraphicsCard(page)
  await page.getByText('On schedule').click()
  await page.getByRole('combobox').last().selectOption('Every few minutes')
  const minutes = page.getByRole('spinbutton')
  await minutes.fill('20')
  await minutes.hover()
  const height = (await minutes.boundingBox())!.y
  await page.mouse.wheel(0, 100)
  // `height` is the field's vertical position, not its size. The loop ends when the wheel has
  // changed either the number or that position. Without it, the check below could pass simply
  // because the wheel had not taken effect yet.
  while ((await minutes.inputValue()) === '20' && (await minutes.boundingBox())?.y === height) {
    await page.waitForTimeout(20)
  }
  assert.equal(await minutes.inputValue(), '20', 'scrolling on has changed how often the agent runs')
  await page.waitForFunction("document.activeElement.type === 'number'") // where the next digits belong
  await page.getByText('On agent done').click()
  await press('Add')
  await press('Ada')
  await press('Save changes')
  await press('Saved')
  await press('Close')
  // Both agents have called the model before, so the wait below must skip those calls and count
  // only what this run of Ada sets off.
  const before = outside.calls.length
  await row('Ada').getByRole('button', { name: 'Run' }).click()
  // A body with Bob's name followed by Ada's answer shows that Bob was woken and was given her
  // result. Ada's own call does not end the wait just by being made.
  while (!outside.calls.slice(before).some(({ body }) => /Bob.*Three tulips/s.test(JSON.stringify(body)))) {
    await page.waitForTimeout(50)
  }

  await open('Ada')
  const reports = page.getByRole('listitem').filter({ hasText: 'Three tulips.' })
  await reports.first().waitFor()
  // The first call comes before the page is laid out.
  const untilDrawn = () => page.evaluate('new Promise((go) => requestAnimationFrame(() => requestAnimationFrame(go)))')
  await untilDrawn()
  const prompt = page.getByRole('textbox', { name: 'Prompt to follow' })
  await prompt.focus()
  const place = await prompt.boundingBox()
  const known = await reports.count()
  // The position is worth comparing only after a report has been added above or below the form, so
  // runs are started until the count differs from the one taken after the focus.
  while ((await reports.count()) === known) {
    await page.evaluate((id) => tarvio.executeAgent(id, 'Count them again'), agentId)
  }
  // Two animation frames let the new report be laid out before the form is measured again.
  await untilDrawn()
  assert.equal((await prompt.boundingBox())?.y, place?.y, 'the form moves while the user writes in it')
  // In a window only 400 pixels high the menu's button can be scrolled out of view. The height
  // goes back up before the menu is opened for real use.
  await page.setViewportSize({ width: 1_200, height: 400 })
  await press('Add skill')
  const writeSkill = page.getByRole('menuitem', { name: 'Write skill instructions' })
  await writeSkill.waitFor()
  await page.mouse.wheel(0, -2_000) // the menu goes with its button, and the page stays where the user scrolls to
  await writeSkill.waitFor({ state: 'detached' })
  // A negative `y` means that the text is still above the visible area. The loop ends once the
  // scroll has brought it to 0 or more.
  while ((await page.getByText('Created by').boundingBox())!.y < 0) await page.waitForTimeout(20)
  await page.setViewportSize({ width: 1_200, height: 880 })
  await press('Add skill')
  await writeSkill.click()
  await page.getByLabel('Skill name').fill('Deploy')
  await page.getByLabel('Description').fill('Deploy: build and ship')
  await page.getByRole('textbox', { name: 'Instructions' }).fill(PROCEDURE)
  await expectAccessible(page)
  await press('Create skill')
  await see('Deploy: build and ship')
  // This prompt makes `model` ask for the `skill_manage` patch, so the skill changes after the
  // user wrote it. The edit by hand that follows then collides with that change.
  await page.evaluate((id) => tarvio.executeAgent(id, 'Correct your skill'), agentId)
  await see('a broken build was shipped')
  await expectAccessible(page)
  await press('deploy')
  await page.getByRole('textbox', { name: 'Instructions' }).fill('Ship it.')
  await press('Save changes')
  // The first save only brings up this warning. After the history has been viewed, a second save
  // offers the choice, and taking upstream closes the dialog.
  await see('Your edit would overwrite an evolved skill')
  await press('View history')
  await press('Save changes')
  await press('Take upstream')
  await page.getByRole('dialog', { name: 'Edit skill' }).waitFor({ state: 'detached' })

  await press('Export')
  await press('Copy JSON')
  await see('Copied to clipboard')
  // The wait begins before the press, because a download that started earlier would go unnoticed.
  const download = page.waitForEvent('download')
  await press('Save as file')
  assert.equal((await download).suggestedFilename(), 'ada.tarvio-agent.json')
  await press('Close')
  await press('Move to org')
  await press('Research')
  await see('Moved Ada to Research')
  await row('Ada').waitFor({ state: 'detached' })

  await row('Bob').getByRole('button', { name: 'Chat', exact: true }).press('Enter')
  await page.getByRole('navigation', { name: 'Conversations' }).waitFor() // whose code had to be loaded first
  // Opening the chat with Enter must leave the focus inside the dashboard. If it fell back to the
  // body, `closest` would give null and the wait would go on.
  await page.waitForFunction(`document.activeElement.closest('.dashboard-page')`)
})

/** Without one, the page would draw two frames a second while the drawer is open. */
async function expectBlurOnlyWithGraphicsCard(page: Page) {
  // The graphics details belong to the browser as a whole, so the session is opened on the browser
  // and not on the page.
  const browser = await page.context().browser()!.newBrowserCDPSession()
  const { featureStatus } = (await browser.send('SystemInfo.getInfo')).gpu
  const isBlurred = (featureStatus as Record<string, string>)['gpu_compositing'] === 'enabled'
  const backdrop = `getComputedStyle(document.querySelector('.kit-dialog-backdrop')).backdropFilter`
  // Compares two booleans: with compositing enabled it waits for a filter other than `none`, and
  // otherwise for `none`.
  await page.waitForFunction(`(${backdrop} !== 'none') === ${isBlurred}`)
}
