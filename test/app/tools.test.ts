/*
 * Plays a single chat turn in the opened app against a scripted model, which first asks for two
 * commands and then closes with a sentence. The page is followed as the steps appear, fold away
 * and are opened again.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { chat } from '../fakes/outside.ts'
import { strict } from '../fakes/strict-history.ts'
import { expectAccessible } from './accessibility.ts'
import { openApp } from './open-app.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const MODEL = 'POST api.openai.com/v1/chat/completions'
const run = (command: string) => ({ name: 'execute_command', args: { command } })

test('tools tell what they do while they run, fold away when the answer comes, and open again with their results', async (t) => {
  const { outside, page } = await openApp(t)
  outside.on(MODEL, strict(chat([run('echo first'), run('sleep 1; echo second')])), strict(chat(['Both are done.'])))

  await page.getByRole('textbox').fill('Do both')
  await page.keyboard.press('Enter')
  // The `sleep 1` keeps the second command running long enough for its line to be seen.
  const step = page.getByText('Running: sleep 1; echo second')
  await step.waitFor()
  await page.getByText('Both are done.').waitFor()
  await step.waitFor({ state: 'hidden' })

  const opener = page.getByRole('button', { name: 'Thought' })
  await opener.click()
  // Without `exact`, `first` would also match a line that merely contains it, such as one naming
  // the command `echo first`.
  for (const output of ['first', 'second']) await page.getByText(output, { exact: true }).waitFor()
  assert.equal(await page.getByText('exit 0').count(), 2)
  await page.waitForTimeout(500) // until they have their full height
  const [top, bottomOfTabs] = [await opener.boundingBox(), await page.getByRole('tab').boundingBox()]
  assert(top!.y > bottomOfTabs!.y + bottomOfTabs!.height, 'what was opened is read from its beginning')
  await expectAccessible(page)
})
