/*
 * Follows one user through the onboarding wizard, a browser sign-in, a second launch and the
 * logout. Programs placed first in the PATH take the place of the system's own, so opening an
 * address writes it to a file and installers fail. The test reads that file and completes the
 * sign-in in a separate browser, after which the wizard can go on. Both launches share one home,
 * which is why the second can lead straight to the main window.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { findInstalledBrowser } from '../../desktop/chromium/installed-browser.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

test('a new user comes to their own account, straight there the next time, and out again', async (t) => {
  const device = new Device(t)
  const programs = new FakePrograms(device.home)
  programs.install('xdg-open', 'echo "$1" > "$HOME/opened"')
  // The wizard has to remain passable even though each of these programs fails.
  for (const installer of ['curl', 'npm', 'brew', 'secret-tool']) programs.install(installer, 'exit 1')
  mkdirSync(join(device.home, '.local/bin'), { recursive: true })
  programs.install('../.local/bin/claude', `echo '{"loggedIn":false}'`) // this user has only an API key
  const environment = {
    PATH: `${programs.folder}:${process.env.PATH}`,
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
  }

  const first = device.launch([], environment)
  const wizard = await findWindow(t, '/?window=onboarding')
  const press = (name: string) => wizard.getByRole('button', { name }).click()
  await expectAccessible(wizard, ['light'])
  await press('Continue')
  await wizard.getByText('Waiting for sign-in').waitFor()
  const opened = join(device.home, 'opened')
  // The shell creates the file before echo has written to it. The line break at the end shows that
  // the address is complete.
  while (!existsSync(opened) || !readFileSync(opened, 'utf8').endsWith('\n')) await wait(20)
  await signInWithBrowser(readFileSync(opened, 'utf8').trim())
  await press('Continue')
  for (const [headline, button] of [
    ['Let’s get you set up.', 'Continue'],
    ['Hook up your browser.', 'Continue without browser'],
    ['Setup needs attention.', 'Continue'],
    ['Connect your AI accounts.', 'Continue with an API key'],
    ['Keep Tarvio awake.', 'Continue'],
    ["You're good to go.", 'Open Tarvio'],
  ] as const) {
    // Several steps have a button called "Continue". Waiting for the new heading keeps a press
    // from landing on the step before, and its focus shows that keyboard users are taken along.
    await wizard.getByRole('heading', { name: headline }).and(wizard.locator(':focus')).waitFor()
    await expectAccessible(wizard, ['light'])
    await press(button)
  }
  await findWindow(t, '/')
  // Ended properly before the second launch, which uses the same home and must not ask for a
  // sign-in.
  assert.equal((await first.terminate()).exitCode, 0)

  device.launch([], environment)
  const overlay = await findWindow(t, '/')
  // A stranger who made this link could ask for the outcome of the sign-in.
  const link = 'http://127.0.0.1:18790/desktop-auth.html?session=chosen'
  // Opening the link through the app must not make its session valid: the page fetched afterwards
  // still counts as expired.
  await overlay.evaluate(`tarvio.openExternal('${link}')`)
  assert.match(await (await fetch(link)).text(), /This page has expired/)
  await overlay.getByRole('button', { name: 'Menu' }).click()
  await overlay.getByRole('menuitem', { name: 'Log out' }).click()
  const welcome = await findWindow(t, '/?window=onboarding')
  await welcome.getByRole('heading', { name: 'Welcome to Tarvio.' }).waitFor()
})

/**
 * Returns only after the page has confirmed the sign-in, so the wizard can be continued right
 * away. The browser is closed even when a step fails.
 */
async function signInWithBrowser(address: string) {
  const browser = await chromium.launch({ executablePath: findInstalledBrowser()! })
  try {
    const page = await browser.newPage()
    await page.goto(address)
    await expectAccessible(page, ['light'])
    await page.getByLabel('E-mail').fill('ada@example.com')
    await page.getByRole('button', { name: 'Continue' }).click()
    await page.getByText('You can return to Tarvio').waitFor()
  } finally {
    await browser.close()
  }
}
