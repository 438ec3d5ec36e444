/*
 * Drives the automatic updates with a fake updater, a mocked interval and a temporary folder for
 * the preference. The fake updater and the fake quit write into one shared list of steps, which is
 * how the tests see the order between preparing the quit and installing. Events are emitted by
 * hand, so a test decides when an update counts as downloaded, and the pushes to the overlay are
 * collected for comparison.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { UpdateEvent, Updater } from '../../../desktop/desktop-shell.ts'
import { AutoUpdates } from './auto-updates.ts'

const HOUR_MS = 3_600_000

/**
 * A test sets found, checkError or installError before the call that should meet it, and resets
 * them to let a later call succeed.
 */
class FakeUpdater implements Updater {
  autoDownload = true
  checks = 0
  found: { version: string } | null = { version: '2.0.0' }
  checkError: Error | null = null
  installError: Error | null = null
  readonly steps: string[]
  /**
   * Does nothing until on() puts the listener in its place, so events emitted before the setup are
   * lost.
   */
  emit: (event: UpdateEvent) => void = () => {}

  constructor(steps: string[]) {
    this.steps = steps
  }

  async check() {
    // Counted before the error is thrown, so failed checks count too.
    this.checks++
    if (this.checkError) throw this.checkError
    return this.found
  }

  /** Like the real one, reports a failure as an event and does not throw. */
  installAndRestart() {
    if (this.installError) this.emit({ type: 'error', error: this.installError })
    else this.steps.push('install')
  }

  on(run: (event: UpdateEvent) => void) {
    this.emit = run
  }
}

/**
 * Returns after the setup has run, so the check at start is already counted as 1 in every test
 * with an updater.
 */
function startUpdates(
  t: TestContext,
  { preference, packaged = true }: { preference?: string; packaged?: boolean } = {},
) {
  // Has to come before the setup, which starts the hourly interval; otherwise a tick would not
  // reach it.
  t.mock.timers.enable({ apis: ['setInterval'] })
  t.mock.method(console, 'error', () => {})
  const userDataFolder = mkdtempSync(join(tmpdir(), 'updates-'))
  t.after(() => rmSync(userDataFolder, { recursive: true }))
  const preferenceFile = join(userDataFolder, 'auto-update-pref.json')
  // Without a preference no file is written, which is the state of a first start.
  if (preference !== undefined) writeFileSync(preferenceFile, preference)

  const pushed: unknown[] = []
  const steps: string[] = []
  const updater = new FakeUpdater(steps)
  const updates = new AutoUpdates({
    system: { updater: packaged ? updater : null },
    userDataFolder,
    pushToOverlay: (channel, ...args) => pushed.push([channel, ...args]),
    quit: {
      async prepareQuit() {
        steps.push('prepare')
      },
      cancelQuit: () => steps.push('stay'),
    },
  })
  updates.setupAutoUpdater()
  return { updates, updater, pushed, steps, preferenceFile }
}

/**
 * Only a stored boolean counts. A missing file, text in place of a boolean, null and JSON that
 * breaks off all leave updates on.
 */
const preferences = [
  { stored: undefined, enabled: true },
  { stored: '{"enabled":false}', enabled: false },
  { stored: '{"enabled":"no"}', enabled: true },
  { stored: 'null', enabled: true },
  { stored: '{"enab', enabled: true },
]
for (const { stored, enabled } of preferences) {
  test(`the stored preference ${stored} ${enabled ? 'leaves' : 'switches'} downloads and hourly checks ${enabled ? 'on' : 'off'}`, (t) => {
    const { updater } = startUpdates(t, { preference: stored })
    assert.equal(updater.autoDownload, enabled)
    t.mock.timers.tick(HOUR_MS)
    // One check at start, and a second after the hour if updates are on.
    assert.equal(updater.checks, enabled ? 2 : 1)
  })
}

test('switching automatic updates off takes effect at once and is remembered', (t) => {
  const { updates, updater, preferenceFile } = startUpdates(t)
  updates.setAutoUpdateEnabled(false)
  t.mock.timers.tick(HOUR_MS)
  // The interval still fires after the hour but does not check, so the count stays at the 1 from
  // the start.
  assert.deepEqual([updater.autoDownload, updater.checks], [false, 1])
  assert.equal(readFileSync(preferenceFile, 'utf8'), '{"enabled":false}')
})

test('the overlay hears of each step of an update', (t) => {
  const { updater, pushed } = startUpdates(t)
  updater.emit({ type: 'checking' })
  updater.emit({ type: 'available', version: '2.0.0', releaseDate: '2026-05-01' })
  updater.emit({ type: 'progress', percent: 41.6, transferred: 416, total: 1000, bytesPerSecond: 50 })
  updater.emit({ type: 'error', error: new Error('secret details') })
  // The percentage is rounded, 41.6 to 42, and the overlay gets a fixed sentence in place of the
  // error's own text.
  assert.deepEqual(pushed, [
    ['update:checking', {}],
    ['update:available', { version: '2.0.0', releaseDate: '2026-05-01' }],
    ['update:download-progress', { percent: 42, transferred: 416, total: 1000, bytesPerSecond: 50 }],
    ['update:error', { message: 'Could not check for updates.' }],
  ])
})

test('a check on request answers the version, that there is none, or what went wrong', async (t) => {
  const { updates, updater } = startUpdates(t)
  assert.deepEqual(await updates.checkForUpdatesNow(), { ok: true, version: '2.0.0' })
  updater.found = null
  assert.deepEqual(await updates.checkForUpdatesNow(), { ok: false, reason: 'no_result' })
  updater.checkError = new Error('x'.repeat(300))
  // A reason is cut to its first 200 characters.
  assert.deepEqual(await updates.checkForUpdatesNow(), { ok: false, reason: 'x'.repeat(200) })
})

test('an update is installed once, after everything that could hold the quit', async (t) => {
  const { updates, updater, steps } = startUpdates(t)
  assert.equal((await updates.installUpdateNow()).ok, false, 'nothing is downloaded yet')
  updater.emit({ type: 'downloaded', version: '2.0.0' })
  // The second call starts while the first still waits for the quit to be prepared. It finds an
  // installation under way and answers ok without a second one.
  const answers = await Promise.all([updates.installUpdateNow(), updates.installUpdateNow()])
  assert.deepEqual(answers, [{ ok: true }, { ok: true }])
  assert.deepEqual(steps, ['prepare', 'install'])
})

test('an installer that fails leaves the app open, and the user can try again', async (t) => {
  const { updates, updater, steps } = startUpdates(t)
  updater.emit({ type: 'downloaded', version: '2.0.0' })
  updater.installError = new Error('the disk is full')
  // The error event arrives while installAndRestart is still running, so the same call can already
  // answer with the reason.
  assert.deepEqual(await updates.installUpdateNow(), { ok: false, reason: 'the disk is full' })
  updater.installError = null
  assert.deepEqual(await updates.installUpdateNow(), { ok: true })
  // The failure takes back the prepared quit, hence 'stay', and the next try has to prepare it
  // again.
  assert.deepEqual(steps, ['prepare', 'stay', 'prepare', 'install'])
})

test('an installation without an updater says so', async (t) => {
  // Unpackaged, the system offers null as its updater; both requests are refused and do not throw.
  const { updates } = startUpdates(t, { packaged: false })
  assert.equal((await updates.checkForUpdatesNow()).ok, false)
  assert.equal((await updates.installUpdateNow()).ok, false)
})
