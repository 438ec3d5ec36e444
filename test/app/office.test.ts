/*
 * Checks the office view of the dashboard, which runs in a frame of its own inside the page.
 * Agents are created over the bridge, then the division filter of the page must change who is
 * listed in the frame. Furnishing goes the same way: the controls are in the page, while the
 * result is read from the storage of the frame.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

test('the office shows who is there, as soon as its own server runs, and can be furnished', async (t) => {
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  await page.evaluate(async () => {
    const sections = await tarvio.getSections()
    // A failure comes back as a value here, so it is thrown to end the test with its message.
    if ('error' in sections) throw new Error(sections.error)
    const sectionId = sections.find(({ name }) => name === 'Promotion')!.id
    await tarvio.spawnAgent({ name: 'Ada', role: 'writes', sectionId })
    // Has no section, unlike the agent above, so the filter for Promotion must remove this one and
    // keep the other.
    await tarvio.spawnAgent({ name: 'Bob', role: 'counts' })
  })
  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('button', { name: 'Office' }).click()
  const scene = page.frameLocator('iframe[title="Roomlet"]')
  const people = scene.getByRole('listitem')
  await people.filter({ hasText: 'Bob' }).waitFor({ state: 'attached' })
  await page.getByRole('button', { name: 'All Divisions' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Promotion' }).click()
  await people.filter({ hasText: 'Bob' }).waitFor({ state: 'detached' })
  await people.filter({ hasText: 'Ada' }).waitFor({ state: 'attached' })

  await page.getByRole('button', { name: 'Edit office' }).click()
  await page.getByRole('button', { name: 'sofa' }).click()
  await page.getByText('Selected: sofa').waitFor()
  await expectAccessible(page)
  await page.getByRole('button', { name: 'World' }).click()
  await page.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('complementary', { name: 'Office editor' }).waitFor({ state: 'hidden' })
  // Runs inside the frame and therefore reads the storage of the office, not that of the
  // surrounding page.
  const kept = await scene.locator('body').evaluate(() => Object.values(localStorage).join())
  // Three parts mean two sofas: one that was there before and the one just placed.
  assert.equal(kept.split('"prop":"sofa"').length, 3, 'the new sofa is there, too')

  // The filter button carries the name of the current choice, so it has to be looked for under
  // "Promotion" now.
  await page.getByRole('button', { name: 'Promotion' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'All Divisions' }).click()
  await people.filter({ hasText: 'Bob' }).waitFor({ state: 'attached' })
  await page.getByRole('button', { name: 'Edit office' }).click()
  await scene.getByRole('button', { name: '+C' }).click() // the editor of another office has the same tab
})
