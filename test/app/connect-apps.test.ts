/*
 * Two end-to-end tests drive the launched program through its window with Playwright, while fakes
 * stand in for the services and programs it reaches. The first connects and disconnects Notion;
 * the second adds a custom MCP server, lets the chat call its tool and removes it again. Both end
 * their first run and launch again on the same device, so the second run shows what has outlasted
 * the program. The routes of the fake have to be registered before the step that needs them, and
 * the helpers at the end only open the views from which the tests go on.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { startMcpServer } from '../../main/mcp/mcp-server-fixture.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { chat, json, startOutside } from '../fakes/outside.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

test('an app that is connected in the browser shows so everywhere, and is cut off for good', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const programs = new FakePrograms(device.home)
  // Writes the address to one file and then renames it, so `opened` appears with its whole
  // content. The loop below waits only for the file to exist and could otherwise read it half
  // written.
  programs.install('xdg-open', 'echo "$1" > "$HOME/opening" && mv "$HOME/opening" "$HOME/opened"')
  let accounts: object[] = []
  // The closure reads `accounts` anew for each request. With a plain `json({ items: accounts })`
  // the later assignments to the variable would not reach the answer.
  outside.on('GET worker/pipedream/accounts', (call, response) => json({ items: accounts })(call, response))
  outside.on('GET worker/pipedream/apps', json({ items: [] }))
  const link = 'https://connect.example/link?token=t'
  outside.on('POST worker/pipedream/connect-token', json({ token: 't', connectLinkUrl: link }))
  // Changes what the GET route above answers, so the account stays gone for the second run too.
  outside.on('DELETE worker/pipedream/accounts/a1', (call, response) => {
    accounts = []
    return json({ ok: true })(call, response)
  })
  // The folder of the fakes comes first in PATH, so its `xdg-open` is found before one of the
  // system.
  const environment = {
    PATH: `${programs.folder}:${process.env.PATH}`,
    TARVIO_WORKER_URL: `${outside.base}/worker`,
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
  }
  const firstRun = device.launch([], environment)
  const page = await findWindow(t, '/')
  const notion = await openPopover(page)
  await expectAccessible(page)
  await notion.getByRole('button', { name: 'Connect Notion' }).click()
  const opened = join(device.home, 'opened')
  while (!existsSync(opened)) await page.waitForTimeout(50)
  // The link already has a query, so the app is appended with an ampersand: `?token=t` becomes
  // `?token=t&app=notion`. The trim takes off the newline that `echo` writes.
  assert.equal(readFileSync(opened, 'utf8').trim(), `${link}&app=notion`)
  // Plays the part of the user who finishes in the browser. Nothing is clicked or reloaded
  // afterwards, so the page has to find the new account by itself.
  accounts = [{ id: 'a1', app_slug: 'notion' }]
  await notion.getByText('Connected', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'Open connectors' }).getByRole('img', { name: 'Notion' }).waitFor()

  await page.getByRole('button', { name: 'More connectors' }).click()
  await page.getByPlaceholder('Search integrations…').fill('notion')
  await page.getByText('Results (1)').waitFor()
  await expectAccessible(page)
  await page.getByRole('button', { name: 'Disconnect Notion' }).click()
  await page.getByRole('button', { name: 'Connect Notion' }).waitFor()
  // The button can change before the DELETE has reached the fake. Ending the program earlier could
  // leave the account listed, and the next run would show Notion as connected.
  while (accounts.length) await page.waitForTimeout(50)

  await firstRun.terminate()
  device.launch([], environment)
  const again = await openPopover(await findWindow(t, '/'))
  await again.getByRole('button', { name: 'Connect Notion' }).waitFor()
})

test("a user's own MCP server serves the chat, also after a restart, until it is removed", async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const server = await startMcpServer('streamable-http')
  t.after(server.stop)
  const device = new Device(t)
  device.signIn()
  const environment = { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }
  const firstRun = device.launch([], environment)
  const page = await findWindow(t, '/')
  await openMarketplace(page)
  await page.getByPlaceholder('Search integrations…').fill('echo')
  await page.getByText('No integrations match your search').waitFor()
  await page.getByRole('button', { name: 'Add custom connector' }).press('Enter')
  await page.getByLabel('Name').waitFor()
  // Goes to whatever has the focus: the dialog must have put it on the name, and Tab must lead to
  // the address. Filling the fields by their labels would not notice a wrong order.
  await page.keyboard.type('Echoes')
  await page.keyboard.press('Tab')
  await page.keyboard.type(server.url)
  await expectAccessible(page)
  // Who does not wait for the server has another dialog open when it answers.
  await page.getByRole('dialog').evaluate((dialog) => {
    // Both clicks happen in one task of the page, so the server's answer cannot come between them.
    const buttons = [...dialog.querySelectorAll('button')]
    for (const name of ['Add', 'Cancel']) buttons.find(({ textContent }) => textContent === name)!.click()
  })
  await page.getByRole('button', { name: 'Add custom connector' }).press('Enter')
  await page.getByLabel('Name').fill('Another')
  await page.getByText('1 tool', { exact: true }).waitFor()
  // The answer for Echoes has arrived by now, as its tool is counted. It must neither close the
  // second dialog nor empty its field.
  assert.equal(await page.getByLabel('Name').inputValue(), 'Another')
  await page.getByRole('button', { name: 'Cancel' }).press('Enter')

  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
  const [added] = await page.evaluate(() => tarvio.customMcpList())
  // The colon of the id becomes an underscore in the tool's name: an id `x:1` would give
  // `mcp_x_1_echo`.
  const echo = { name: `mcp_${added!.id.replace(':', '_')}_echo`, args: { text: 'hello there' } }
  // The first request is answered with the tool call, the next by the function. If that request
  // does not hold the text, the chat says `Nothing.` and the wait below runs out.
  outside.on('POST api.openai.com/v1/chat/completions', chat([echo]), (call, response) => {
    const isAnswered = JSON.stringify(call.body).includes('hello there')
    return chat([isAnswered ? 'It has answered.' : 'Nothing.'])(call, response)
  })
  await page.getByRole('textbox', { name: 'Message' }).fill('Ask the echo')
  await page.keyboard.press('Enter')
  await page.getByText('It has answered.').waitFor()

  await firstRun.terminate()
  device.launch([], environment)
  const nextPage = await findWindow(t, '/')
  await nextPage.getByRole('tab', { name: 'New Tab' }).click() // with a model, the card is closed at first
  await openMarketplace(nextPage)
  await nextPage.getByText('1 tool', { exact: true }).waitFor()
  await nextPage.getByRole('button', { name: 'Remove Echoes' }).press('Enter')
  await nextPage.getByRole('region', { name: 'Your custom connectors' }).waitFor({ state: 'hidden' })
  assert.deepEqual(await nextPage.evaluate(() => tarvio.customMcpList()), [])
})

/** Answers the row of Notion. */
async function openPopover(page: Page) {
  await page.getByRole('textbox', { name: 'Message' }).click()
  await page.getByRole('button', { name: 'Open connectors' }).click()
  // A locator is resolved again at each use, so the caller can keep it while the row changes from
  // Connect to Connected.
  return page.locator('.kit-list-row', { hasText: 'Notion' })
}

/**
 * Returns once the search field is there, so callers can fill it at once.
 */
async function openMarketplace(page: Page) {
  await openPopover(page)
  await page.getByRole('button', { name: 'More connectors' }).press('Enter')
  await page.getByPlaceholder('Search integrations…').waitFor()
}
