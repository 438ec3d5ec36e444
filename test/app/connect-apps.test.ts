import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { FakePrograms } from '../fakes/local-programs.ts'
import { json, startOutside } from '../fakes/outside.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

test('an app that is connected in the browser shows so everywhere, and is cut off for good', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  const device = new Device(t)
  device.signIn()
  const programs = new FakePrograms(device.home)
  programs.install('xdg-open', 'echo "$1" > "$HOME/opening" && mv "$HOME/opening" "$HOME/opened"')
  let accounts: object[] = []
  outside.on('GET worker/pipedream/accounts', (call, response) => json({ items: accounts })(call, response))
  outside.on('GET worker/pipedream/apps', json({ items: [] }))
  const link = 'https://connect.example/link?token=t'
  outside.on('POST worker/pipedream/connect-token', json({ token: 't', connectLinkUrl: link }))
  outside.on('DELETE worker/pipedream/accounts/a1', (call, response) => {
    accounts = []
    return json({ ok: true })(call, response)
  })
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
  assert.equal(readFileSync(opened, 'utf8').trim(), `${link}&app=notion`)
  accounts = [{ id: 'a1', app_slug: 'notion' }]
  await notion.getByText('Connected', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'Open connectors' }).getByRole('img', { name: 'Notion' }).waitFor()

  await page.getByRole('button', { name: 'More connectors' }).click()
  await page.getByPlaceholder('Search integrations…').fill('notion')
  await page.getByText('Results (1)').waitFor()
  await expectAccessible(page)
  await page.getByRole('button', { name: 'Disconnect Notion' }).click()
  await page.getByRole('button', { name: 'Connect Notion' }).waitFor()
  while (accounts.length) await page.waitForTimeout(50)

  await firstRun.terminate()
  device.launch([], environment)
  const again = await openPopover(await findWindow(t, '/'))
  await again.getByRole('button', { name: 'Connect Notion' }).waitFor()
})

/** Answers the row of Notion. */
async function openPopover(page: Page) {
  await page.getByRole('textbox', { name: 'Message' }).click()
  await page.getByRole('button', { name: 'Open connectors' }).click()
  return page.locator('.kit-list-row', { hasText: 'Notion' })
}
