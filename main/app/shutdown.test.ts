/*
 * Exercises `Shutdown` with a fake shell and with services that are proxies, so a test spells out
 * just those whose behaviour matters to it. The others write their calls into one shared list,
 * from which the tests read what was stopped and in which order. `shell.app.ended` stays null
 * while the app runs and holds the exit code after a quit.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { FakeDesktopShell } from '../../test/fakes/desktop-shell.ts'
import type { Services } from '../services.ts'
import { createAttempt } from './attempt.ts'
import type { AppMode } from './run-mode.ts'
import { Shutdown } from './shutdown.ts'

/** Every service notes what is asked of it, and then fails, but for those that matter to the test. */
function runningApp(mode: AppMode, working: Record<string, object> = {}) {
  const shell = new FakeDesktopShell()
  const calls: string[] = []
  const failing = (service: string) =>
    new Proxy(
      {},
      {
        get: (_target, method: string) => () => {
          calls.push(`${service}.${method}`)
          throw new Error('broken')
        },
      },
    )
  // A service given in `working` is used as it is; any other name yields one that records the call
  // and throws.
  const services = new Proxy(working, { get: (known, name: string) => known[name] ?? failing(name) })
  const shutdown = new Shutdown({
    shell,
    mode,
    services: () => services as unknown as Services,
    attempt: createAttempt(() => {}),
    logMain() {},
  })
  return { shell, shutdown, calls }
}

test('every service is stopped, whatever the others do', () => {
  const { shutdown, calls } = runningApp('desktop')
  shutdown.stopServices()
  assert.equal(calls[0], 'dreamScheduler.stopDreamScheduler')
  assert.equal(calls.at(-1), 'creditTracker.destroy')
})

/**
 * The flush stays pending until a test settles it, so a quit can be observed while it is held
 * back.
 */
function appWithUnsavedWork() {
  const flush = Promise.withResolvers<void>()
  const app = runningApp('desktop', {
    distillSweep: { isRunning: () => true, flush: () => flush.promise, stopDistillSweep() {} },
    externalChannelWatcher: { stopExternalChannelWatcher() {} },
  })
  app.shutdown.installBeforeQuitSteps()
  return { ...app, flush }
}

test('agents stop before the coding CLIs that they wait for, or the end of those would count as their failure', () => {
  const { shell, calls } = appWithUnsavedWork()
  shell.app.quit()
  const order = ['agentManager.shutdown', 'codexManager.endAllSessions', 'cliProcesses.cleanupAll']
  assert.deepEqual(
    calls.filter((call) => order.includes(call)),
    order,
  )
})

// The first quit stops the background work and is held for the flush. A failed flush must not trap
// the user in the app: the memory services are still stopped, and `Shutdown` then quits again by
// itself.
test('a quit waits until what the agents learned is saved', async () => {
  const { shell, shutdown, calls, flush } = appWithUnsavedWork()
  shell.app.quit()
  assert.deepEqual([shell.app.ended, shutdown.isQuitting], [null, true])
  assert.ok(calls.includes('desktopSafety.stopAllAutomation'))
  flush.reject(new Error('disk full'))
  await nextTurn()
  assert.equal(shell.app.ended, 0)
  assert.ok(calls.includes('vaultRpc.stopVaultRpc'))
})

// The first request has marked the flush as started, so the second finds no work to wait for and
// is not held, though the flush is still pending.
test('a second request to quit does not wait', () => {
  const { shell } = appWithUnsavedWork()
  shell.app.quit()
  shell.app.quit()
  assert.equal(shell.app.ended, 0)
})

// `prepareQuit` marks the flush as started as well, so the quit that follows goes through at once.
test('an update saves first and is then not held back', async () => {
  const { shell, shutdown, flush } = appWithUnsavedWork()
  const prepared = shutdown.prepareQuit()
  flush.resolve()
  await prepared
  shell.app.quit()
  assert.equal(shell.app.ended, 0)
})

const lastWindowClosed = [
  { mode: 'desktop', next: 'nothing', quits: true },
  { mode: 'desktop', next: 'another window', quits: false },
  { mode: 'desktop', next: 'a toggle after a crash', quits: false },
  { mode: 'headless', next: 'nothing', quits: false },
] as const

for (const { mode, next, quits } of lastWindowClosed) {
  test(`in ${mode} mode, closing the last window with ${next} to follow ${quits ? 'quits' : 'keeps running'}`, async () => {
    const { shell, shutdown } = runningApp(mode, {
      overlay: { awaitsToggleAfterCrash: next === 'a toggle after a crash' },
    })
    shell.app.staysReachable = false // so that macOS decides like every other system
    const decided = shutdown.quitWithoutWindows()
    // The call above has run as far as its wait for the next turn, so a window that appears now
    // must still count. Only the length of the list is looked at.
    if (next === 'another window') shell.windows.all = () => [shell.windows.latest]
    await decided
    assert.equal(shell.app.ended, quits ? 0 : null)
  })
}
