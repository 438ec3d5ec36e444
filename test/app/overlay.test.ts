/*
 * Checks how the overlay window shares the screen with what lies behind it, by real mouse moves,
 * by files dragged in over the devtools protocol and by moving the window itself. The page's
 * messages about its window are the evidence for the mouse, and each look at them must start from
 * none left over.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { DEVTOOLS_PORT, findWindow, hearPage } from './app-window.ts'
import { Device } from './device.ts'

/**
 * A point where the page draws nothing. The files are dropped here, too.
 */
const DESKTOP = { x: 600, y: 200 }

test('the overlay is in the way only where it draws something, moves by its surfaces and takes files anywhere', async (t) => {
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const page = await findWindow(t, '/')
  const tab = page.getByRole('tab').last()
  await tab.waitFor()
  const told = await hearWindow(page)
  // Goes on until a whole second has passed without a message.
  do await page.waitForTimeout(1_000)
  while ((await told()).length > 0) // a window that was just shown takes the mouse a few times
  const press = async () => {
    await page.mouse.down()
    await page.mouse.up()
  }

  await page.getByRole('textbox').focus()
  await page.mouse.move(DESKTOP.x, DESKTOP.y)
  // While the textbox has the focus, the window keeps the mouse even over an empty place.
  assert.deepEqual(await told(), [])
  await page.evaluate('document.activeElement.blur()')
  // One pixel further, because a mouse that stays where it is sends no move.
  await page.mouse.move(DESKTOP.x, DESKTOP.y + 1)
  await press()
  assert.deepEqual(await told(), ['tarvio:set-ignore-mouse-events true'])
  await tab.hover()
  assert.deepEqual(await told(), ['tarvio:set-ignore-mouse-events false'])
  await page.getByTitle('Drag window').hover()
  await press()
  assert.deepEqual((await told()).slice(0, 2), ['tarvio:start-drag', 'tarvio:stop-drag'])

  // An umlaut, an emoji and a blank have to survive the way from the path to the name shown.
  const files = ['Grüße 🌷.txt', 'photo.png'].map((name) => join(device.home, name))
  for (const path of files) writeFileSync(path, 'content')
  const devtools = await page.context().newCDPSession(page)
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    devtools.send('Input.dispatchDragEvent', { type, ...DESKTOP, data: { items: [], files, dragOperationsMask: 1 } })
  const hint = page.getByText('Drop files to attach')
  await drag('dragEnter')
  await hint.waitFor()
  await drag('dragOver')
  await drag('drop')
  await hint.waitFor({ state: 'hidden' })
  for (const name of ['Grüße 🌷.txt', 'photo.png']) await page.getByText(name).waitFor()

  // The chat stands at the upper edge of the screen, and its menu would open above it.
  const { windowId } = await devtools.send('Browser.getWindowForTarget')
  // The check below adds the window's own position to that of the menu: with the window at -700,
  // the menu must begin at 700 or lower in the page to be on the screen.
  await devtools.send('Browser.setWindowBounds', { windowId, bounds: { top: -700 } })
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByText('Log out').waitFor()
  await page.waitForFunction('document.querySelector(".kit-popover").getBoundingClientRect().top + screenY >= 0')
})

/** What the page tells about its window, with the first argument. */
async function hearWindow(page: Page): Promise<() => Promise<string[]>> {
  // A message without arguments gives the bare channel, such as 'tarvio:start-drag', since the
  // empty slice adds nothing to join.
  const heard = await hearPage(page)
  return async () =>
    (await heard())
      .filter(({ channel }) => /mouse-events|drag/.test(channel))
      .map(({ channel, args }) => [channel, ...args.slice(0, 1)].join(' '))
}
