import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { FakeDesktopShell } from '../../test/fakes/desktop-shell.ts'
import type { Services } from '../services.ts'
import { AccountProfiles } from './accounts/account-profiles.ts'
import { createAttempt } from './attempt.ts'
import { createApp, startApp } from './startup.ts'

/** What a window needs; everything else fails in this test. */
const WORKING = ['gate', 'overlay', 'pageCalls', 'sendToMainWindow', 'connectedApps']
const fail = () => {
  throw new Error('broken')
}
const broken = new Proxy(fail, { get: () => fail })

for (const { mode, windows } of [
  { mode: 'desktop', windows: 1 },
  { mode: 'headless', windows: 0 },
] as const) {
  test(`with every other service broken, ${mode} mode still starts and opens ${windows} windows`, async (t) => {
    const folder = mkdtempSync(join(tmpdir(), 'tarvio-start-'))
    t.after(() => rmSync(folder, { recursive: true }))
    t.mock.timers.enable({ apis: ['setInterval'] }) // what the app repeats would outlive the test
    const shell = new FakeDesktopShell()
    shell.app.userDataFolder = folder
    shell.app.start()
    const lines: string[] = []
    const logMain = (line: string) => void lines.push(line)
    const accounts = new AccountProfiles({
      shellUserDataFolder: () => folder,
      homeFolder: folder,
      environment: {},
      log: logMain,
    })
    const frame = { shell, accounts, log: logMain, logMain, attempt: createAttempt(logMain), spacesDebug: false }

    const app = createApp(frame, mode)
    const services = Object.entries(app.services).map(([name, service]) => [
      name,
      WORKING.includes(name) ? service : broken,
    ])
    await startApp(frame, { ...app, services: Object.fromEntries(services) as Services }, mode)
    assert.equal(shell.windows.opened.length, windows)
    assert.ok(lines.includes('likes init failed: broken'))
  })
}
