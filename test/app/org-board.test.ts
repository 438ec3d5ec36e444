/*
 * Staffs the organisation chart by mouse and keyboard, then starts the app again on the same
 * device and looks for the same people in the same seats. The steps build on each other: the
 * agents are spawned through the bridge, a division and a department are made for them, and the
 * drag and the renaming work on what is there by then. Names that are too long, a lost focus and a
 * drag without an end come in between and must not spoil the result.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Locator, Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/**
 * Needed after each start, since a new window doesn't begin at the chart.
 */
async function openBoard(page: Page) {
  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('button', { name: 'Org Chart' }).click()
}

/**
 * Both boxes are read before the button goes down, so a layout that shifts during the drag doesn't
 * change the target. It grips 4 pixels from the left edge at half height: a box at x 100, y 50
 * with height 40 is taken at 104, 70. An element that isn't visible has no box, and the drag then
 * throws.
 */
async function drag(page: Page, what: Locator, where: Locator) {
  const [from, to] = [await what.boundingBox(), await where.boundingBox()]
  await page.mouse.move(from!.x + 4, from!.y + from!.height / 2)
  await page.mouse.down()
  await page.mouse.move(to!.x + to!.width / 2, to!.y + to!.height / 2, { steps: 3 })
  await page.mouse.up()
}

test('on a new account the user staffs the organisation chart, and finds it again after a restart', async (t) => {
  const device = new Device(t)
  device.signIn()
  const start = () => device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const app = start()
  const page = await findWindow(t, '/')
  await page.evaluate(async () => {
    for (const name of ['Ada', 'Bob', 'Cyd']) await tarvio.spawnAgent({ name, role: 'helps' })
  })
  await openBoard(page)
  const columns = page.locator('.board-division')
  await columns.getByText('Office of owner').waitFor()
  // count() doesn't wait, so the text of a column is awaited first.
  assert.equal(await columns.count(), 8)
  const dialog = page.getByRole('dialog')
  const choose = async (name: string) => {
    await dialog.getByPlaceholder('Search agents…').fill(name)
    await dialog.getByRole('button', { name }).click()
    // Without this wait, the next choice could fill the search field of the dialog that is just
    // closing.
    await dialog.waitFor({ state: 'hidden' })
  }
  await page.getByRole('button', { name: '+ Assign executive' }).click()
  await choose('Ada')
  await page.locator('[data-variant="owner"]').getByText('Ada').waitFor()

  await page.getByRole('button', { name: 'Add division' }).first().click()
  // 61 characters are refused while the field stays open, so selecting all and typing on replaces
  // the name.
  await page.keyboard.type('x'.repeat(61))
  await page.keyboard.press('Enter')
  await dialog.getByText('too long').waitFor()
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('research')
  await page.keyboard.press('Enter')
  const research = columns.filter({ hasText: 'Research' })
  await research.getByRole('button', { name: 'Add department' }).click()
  // Here the entry is begun anew after the refusal, with another click on the button.
  await page.keyboard.type('x'.repeat(61))
  await page.keyboard.press('Enter')
  await page.getByText('Department name too long').waitFor()
  await research.getByRole('button', { name: 'Add department' }).click()
  // The letters before and after the focusout make up 'lab' only if the entry outlives it.
  await page.keyboard.type('l')
  await page.dispatchEvent(':focus', 'focusout') // the user looks at another program
  await page.keyboard.type('ab')
  await page.keyboard.press('Enter')
  const lab = research.getByRole('group', { name: 'Lab' })
  for (const name of ['Bob', 'Cyd']) {
    await lab.getByRole('button', { name: 'Add worker' }).click()
    await choose(name)
  }
  const worker = (name: string) => lab.locator('[data-worker-card]').filter({ hasText: name })
  // No pointerup follows, so a drag of Cyd is left begun when the one of Bob starts, and it is Bob
  // who must arrive in the seat.
  await worker('Cyd').dispatchEvent('pointerdown', { isPrimary: true }) // another window gets the release
  await drag(page, worker('Bob'), lab.locator('.board-empty-seat'))
  await lab.locator('[data-variant="dept"]').getByText('Bob').waitFor()

  // The menu is opened by key so that the focus has a place to return to: the Enter after the
  // renaming opens it again only from this button.
  await lab.getByRole('button', { name: 'Open department actions' }).focus()
  await page.keyboard.press('Enter')
  await page.getByRole('menuitem', { name: 'Rename' }).press('Enter')
  await page.keyboard.type('Workshop')
  await page.keyboard.press('Enter')
  await research.getByText('Workshop').waitFor()
  await page.keyboard.press('Enter') // the focus is where it was
  await page.getByRole('menuitem', { name: 'Delete' }).press('Enter')
  // The two are Bob, who now has the manager's seat, and Cyd.
  await dialog.getByText('Move 2 agents to General').waitFor() // its manager, too
  await page.getByRole('button', { name: 'Cancel' }).press('Enter')
  await expectAccessible(page)

  await app.terminate()
  start()
  const again = await findWindow(t, '/')
  await openBoard(again)
  const workshop = again.locator('.board-department').filter({ hasText: 'Workshop' })
  await workshop.locator('[data-variant="dept"]').getByText('Bob').waitFor()
  await workshop.locator('[data-worker-card]').getByText('Cyd').waitFor()
  await again.locator('[data-variant="owner"]').getByText('Ada').waitFor()
})
