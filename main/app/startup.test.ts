/*
 * Starts the app on a fake shell and a temporary folder, with most services swapped for ones that
 * throw, to show that a broken step does not stop the later ones. `start` builds the real
 * services, replaces them and hands back the shell and the log lines. Each test mocks its timers
 * before it calls `start`, because the app sets them while it starts.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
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
/**
 * Reading any property gives a function that throws, so a step fails when it calls the service.
 * The target is a function as well, because `syncUnifiedSkills` is itself called like one.
 */
const broken = new Proxy(fail, { get: () => fail })

async function start(
  t: TestContext,
  mode: 'desktop' | 'headless',
  working: Partial<Record<keyof Services, object>> = {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-start-'))
  t.after(() => rmSync(folder, { recursive: true }))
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
  // `working` is spread last, so a test's own object wins over the broken one.
  await startApp(frame, { ...app, services: { ...Object.fromEntries(services), ...working } as Services }, mode)
  return { shell, lines }
}

for (const { mode, windows } of [
  { mode: 'desktop', windows: 1 },
  { mode: 'headless', windows: 0 },
] as const) {
  test(`with every other service broken, ${mode} mode still starts and opens ${windows} windows`, async (t) => {
    t.mock.timers.enable({ apis: ['setInterval'] }) // what the app repeats would outlive the test
    const { shell, lines } = await start(t, mode)
    assert.equal(shell.windows.opened.length, windows)
    assert.ok(lines.includes('likes init failed: broken'))
  })
}

test("agents begin their work though the user's login shell hangs", async (t) => {
  t.mock.timers.enable({ apis: ['setInterval', 'setTimeout'] })
  const begun = Promise.withResolvers<void>()
  const agentManager = { loadAll: (modelsReachable: Promise<unknown>) => modelsReachable.then(() => begun.resolve()) }
  // The terminal's settings never arrive here, so only the time limit can let the agents go on.
  await start(t, 'headless', { agentManager, programs: { takeSettingsOfTerminal: () => new Promise(() => {}) } })
  t.mock.timers.tick(20_000)
  await begun.promise
})
