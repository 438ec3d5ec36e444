import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import type { ComputerUseTaskResult } from '../../main/computer-use/dispatcher/computer-use-dispatcher.ts'
import { callMainProcess } from '../../main/local-bridge/call-main-process.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow, pushToPage } from './app-window.ts'
import { Device } from './device.ts'

const CLAUDE = join(import.meta.dirname, '../fakes/terminal-claude.mjs')

test('the user sees what Claude Code does on their desktop, and ends it; the next task waits for that', async (t) => {
  const device = new Device(t)
  device.signIn()
  const programs = new FakePrograms(device.home)
  device.launch([], {
    TMPDIR: device.home,
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
    PATH: `${programs.folder}:${process.env.PATH}`,
  })
  const page = await findWindow(t, '/')
  // With `auth` as first argument the shell's test succeeds and the script ends with 0 at once;
  // any other call is replaced by the Node script.
  programs.install('claude', `[ "$1" = auth ] || exec '${process.execPath}' '${CLAUDE}'`) // as the wizard does, after the start
  const controlComputer = (task: string) =>
    callMainProcess(join(device.home, '.tarvio'), 'control_computer', { task }, new AbortController().signal)

  // Not awaited here: the promise settles only after the click on Cancel below.
  const first = controlComputer('Wait until the mail has come')
  await device.waitForLog('task-started')
  // Sent only once the first has started, or the two could change places.
  const second = controlComputer('Copy it')
  await device.waitForLog('queued task')
  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('navigation', { name: 'Dashboard pages' }).getByRole('button', { name: 'Chat' }).click()
  const banner = page.getByText(/^Claude Code is using your/)
  await banner.getByText('Wait until the mail has come · 1 queued').waitFor()
  await expectAccessible(page)
  await pushToPage(page, 'computer-use:permission', { type: 'permission-needed', missing: ['Accessibility'] })
  await page.getByText('Missing: Accessibility').waitFor()
  await pushToPage(page, 'computer-use:event', { type: 'task-started' })
  await page.getByRole('button', { name: 'Cancel' }).click()
  assert.deepEqual(((await first) as ComputerUseTaskResult).errors, ['aborted by user'])
  assert.equal(((await second) as ComputerUseTaskResult).success, true)
  await banner.waitFor({ state: 'detached' })
})
