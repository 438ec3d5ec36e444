import assert from 'node:assert/strict'
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, chat } from '../fakes/outside.ts'
import { strict } from '../fakes/strict-history.ts'
import { expectAccessible } from './accessibility.ts'
import { openApp } from './open-app.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const MODEL = 'POST api.openai.com/v1/chat/completions'
const SHOP = `<title>Shop</title><input aria-label="Size" style="display: block; margin: 40px">
  <button onclick="document.title = 'Bought'">Buy now</button>`

test('an agent buys only what the user allows, and the user watches its browser and works in it', async (t) => {
  const { outside, device, page } = await openApp(t)
  const answers: Answer[] = []
  const done = chat(['Done.'])
  outside.on(
    MODEL,
    strict((call, response) => {
      const isOfRun = (call.body as { stream?: boolean }).stream
      return (isOfRun ? (answers.shift() ?? done) : done)(call, response)
    }),
  )
  outside.on('GET shop', (_call, response) => {
    response.setHeader('content-type', 'text/html')
    response.end(SHOP)
  })
  const agentId = await page.evaluate(async () => {
    const made = await tarvio.spawnAgent({ name: 'Ann', role: 'Buys shoes' })
    if ('error' in made) throw new Error(made.error)
    return made.agentId
  })
  const ask = (text: string) => page.evaluate(([id, task]) => tarvio.messageAgent(id!, task!), [agentId, text])
  const readTitle = () =>
    page.evaluate(async (id) => (await tarvio.embeddedBrowserGetState(id))?.tabs[0]?.title, agentId)

  const browse = (args: object) => chat([{ name: 'browse_web', args }])
  const buy = browse({ action: 'click', interactive_index: 1 })
  answers.push(browse({ action: 'open', url: `${outside.base}/shop` }), browse({ action: 'get_state' }), buy)
  await ask('Buy them')
  assert.equal(await readTitle(), 'Shop')
  await page.getByText('button "Buy now"', { exact: true }).waitFor()
  await expectAccessible(page)
  await page.getByRole('button', { name: 'Confirm' }).click()
  await page.getByText('Browser confirmation required').waitFor({ state: 'hidden' })
  answers.push(buy)
  await ask('Go on')
  assert.equal(await readTitle(), 'Bought')

  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('button', { name: 'Browsers' }).click()
  const card = page.getByRole('button', { name: 'Open the browser of Ann' })
  await card.waitFor()
  await expectAccessible(page)
  await card.click()
  const picture = page.getByRole('button', { name: 'Page in the browser of Ann: Bought' })
  const { x, y, width, height } = (await picture.boundingBox())!
  const scale = Math.min(width / 1_280, height / 800)
  await page.mouse.click(x + (width - 1_280 * scale) / 2 + 100 * scale, y + (height - 800 * scale) / 2 + 50 * scale)
  await page.keyboard.type('42')
  await expectAccessible(page)
  answers.push(browse({ action: 'get_state' }))
  await ask('Which size?')
  const asked = outside.calls.findLast(({ body }) => (body as { stream?: boolean } | undefined)?.stream)!
  assert.match(JSON.stringify(asked.body), /\\"name\\":\\"Size\\",\\"value\\":\\"42\\"/)
  await page.getByRole('button', { name: 'New tab' }).first().click()
  const tabs = page.locator('.browser-tabs [role="tab"]')
  await tabs.nth(1).waitFor()
  const [first, second] = [(await tabs.nth(0).boundingBox())!, (await tabs.nth(1).boundingBox())!]
  await page.mouse.move(first.x + 10, first.y + 10)
  await page.mouse.down()
  await page.mouse.move(first.x + 10, first.y + 200)
  await page.mouse.up()
  await page.mouse.move(first.x + 10, first.y + 10)
  await page.mouse.move(first.x + 20, first.y + 10)
  assert.equal(await page.locator('[data-dragged="true"]').count(), 0, 'dragged without a press')
  await page.mouse.down()
  await page.mouse.move(first.x + 30, first.y + 10)
  await page.mouse.move(second.x + second.width - 5, first.y + 10, { steps: 4 })
  await page.mouse.up()
  await page.waitForFunction(
    async (id) => (await tarvio.embeddedBrowserGetState(id))?.tabs[1]?.title === 'Bought',
    agentId,
  )
  await page.getByRole('tab', { name: 'Bought' }).click()
  const side = page.getByRole('complementary', { name: 'Conversation with Ann' })
  await side.getByText('Which size?').waitFor()
  answers.push(chat(['It is size 42.']))
  await page.getByRole('textbox', { name: /essage/ }).fill('Sure?')
  await page.keyboard.press('Enter')
  await side.getByText('Sure?').waitFor()
  await side.getByText('It is size 42.').waitFor()
  await picture.focus()
  await page.keyboard.press('F6')
  await page.getByRole('button', { name: 'Close the browser panel' }).click()
  await picture.waitFor({ state: 'hidden' })

  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('navigation', { name: 'Dashboard pages' }).getByRole('button', { name: 'Chat' }).click()
  await page.getByRole('button', { name: /^Ann/ }).click()
  await page.getByText("Agent's Browser · Completed").waitFor()
  await page
    .getByRole('radio', { name: 'Browser' })
    .or(page.getByRole('tab', { name: 'Browser' }))
    .click()
  await page.getByRole('button', { name: 'Step 2: click' }).click()
  await page.getByText('Step 2 of 2: click').waitFor()
  await expectAccessible(page)
  await page.keyboard.press('ArrowLeft')
  await page.getByText('Step 1 of 2: navigate').waitFor()

  const recordings = join(device.home, '.tarvio/users/user_1/agents', agentId, 'browser-recordings/index.jsonl')
  const undrawable = { ts: Date.now(), action: 'undrawable', runId: 'odd', pageTitle: {} }
  appendFileSync(recordings, `${JSON.stringify(undrawable)}\n`)
  await page.getByRole('button', { name: '← Back' }).click()
  await page.getByRole('button', { name: 'Step 1: undrawable' }).click()
  await page.getByText("This page can't be shown").waitFor()
  await page.getByRole('button', { name: 'Activity' }).click()
  await page.getByText('0 tasks').waitFor()
})
