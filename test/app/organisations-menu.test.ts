/*
 * Makes, renames and deletes a second organisation through the menu of the switcher, with the
 * first one staying throughout. The name on the switcher is what each step waits for, so it also
 * tells which organisation is open.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

test('the user keeps several organisations, and deletes one only by writing the word', async (t) => {
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('button', { name: 'Org Chart' }).click()
  const switcher = page.getByTitle('Switch organization')
  const menu = page.getByRole('dialog', { name: 'Organizations' })
  const shows = (name: string) => switcher.filter({ hasText: name }).waitFor()
  await shows('My Organization')

  const seat = page.locator('[data-variant="owner"]')
  // Measured before zooming out. The seat in the new chart must have this width again, which shows
  // that the zoom of one chart isn't taken along to the next.
  const atFirst = await seat.boundingBox()
  await page.getByRole('button', { name: 'Zoom out' }).click()
  await switcher.click()
  await menu.getByRole('button', { name: 'New organization' }).click()
  await page.keyboard.type('  Second  ')
  await page.keyboard.press('Enter')
  await shows('Second')
  await page.getByRole('button', { name: '+ Assign chief' }).waitFor()
  assert.equal((await seat.boundingBox())?.width, atFirst?.width, 'each chart begins as one can read it')
  await switcher.click()
  await menu.getByText('Second').hover()
  // The new organisation stands last in the menu.
  await menu.getByRole('button', { name: 'Rename' }).last().click()
  // The cursor goes to the end first, so the typing adds to 'Second'.
  await page.keyboard.press('End')
  await page.keyboard.type(' company')
  await page.keyboard.press('Enter')
  await shows('Second company')

  await menu.getByText('Second company').hover()
  await menu.getByRole('button', { name: 'Delete' }).click()
  await expectAccessible(page)
  const confirm = menu.getByRole('button', { name: 'Delete everything' })
  await page.keyboard.type('delete')
  await page.keyboard.press('Enter')
  // The word in small letters doesn't count, and the Enter before has deleted nothing.
  assert.equal(await confirm.isDisabled(), true)
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('DELETE')
  await page.keyboard.press('Enter')
  // With the open organisation gone, the app falls back to the one that is left.
  await shows('My Organization')
})
