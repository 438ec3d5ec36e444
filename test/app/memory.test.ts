/*
 * Drives the running app through Playwright along one path in the memory map. Two pages are seeded
 * over the page's own bridge, a lint finding leads to a page that does not exist yet, and this
 * page is written, saved and reached again from the map. After the opening clicks the steps are
 * key presses, so many of them rely on the focus the step before has left. The end switches to a
 * new organisation and expects an empty map.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

test('the keyboard leads from a finding of the lint panel to a page that is written, linked and found again', async (t) => {
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  await page.evaluate(async () => {
    const memory = { scope: 'user', scopeId: 'user' } as const
    // This link points at a page nobody has written, which gives the lint its "Project Atlas"
    // finding further down.
    await tarvio.memoryUpdate({ ...memory, key: 'home', value: 'See [[Project Atlas]]' })
    await tarvio.memoryUpdate({ ...memory, key: 'garden', value: 'Roses' })
  })
  const press = (name: string | RegExp) => page.getByRole('button', { name }).press('Enter')
  const map = page.getByRole('img', { name: /^Map of/ })

  await page.getByRole('button', { name: 'Agent Dashboard' }).click() // as the window opens, the keys are the composer's
  await page.getByRole('button', { name: 'Memory', exact: true }).click()
  await map.waitFor()
  await page.keyboard.press('Tab') // from now on, this person uses the keyboard
  await press(/^Filters/)
  await expectAccessible(page)
  await press('Run lint')
  await page.keyboard.press('Escape')
  assert.match(await page.evaluate('document.activeElement.textContent'), /^Filters/)
  await press(/^Filters/)
  await press('Run lint')
  // Leaving with Tab instead of Escape must move the focus on to Refresh, not back to Filters as
  // above.
  await page.keyboard.press('Tab')
  assert.match(await page.evaluate('document.activeElement.textContent'), /^Refresh/)
  await press(/^Project Atlas/)
  await press('Shared')
  await page.getByRole('heading', { name: 'Project Atlas', level: 2 }).waitFor()
  await press('Edit')
  // Nothing is clicked first, so this works only if Edit has put the focus into the text, behind
  // the heading.
  await page.keyboard.type('Ends with [[garden]].')
  assert.match(await page.getByLabel('Text of the page').inputValue(), /^# Project Atlas\s+Ends with/)
  await expectAccessible(page)
  await press('Save')
  await page.getByText('Ends with [[garden]].').waitFor()
  await press('Close panel')

  await press('Close dashboard')
  await map.waitFor({ state: 'detached' })
  await press('Agent Dashboard')
  // The nodes are home, garden and Project Atlas. The edges are home to Project Atlas and Project
  // Atlas to garden, the link just saved.
  await page.getByText('3 nodes · 2 edges').waitFor()
  await page.getByRole('button', { name: 'Memory', exact: true }).focus()
  await map.press('Enter')
  // The editor stays open during the switch of organisation, so that the last check can show it is
  // gone.
  await press('Edit')

  // What is written for one organisation must not get into another.
  await press(/^My Organization/)
  await press('New organization')
  await page.keyboard.type('Second')
  await page.keyboard.press('Enter')
  await page.getByText('0 nodes · 0 edges').waitFor()
  assert.equal(await page.getByLabel('Text of the page').count(), 0)
})
