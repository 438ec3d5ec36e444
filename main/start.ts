/** Settles what role this process plays and gives it what every role needs; then the tool mode or the app takes over. */
import { homedir } from 'node:os'
import { createShell } from '../desktop/create-shell.ts'
import { notifyOfFailedStart } from '../desktop/linux/start-notice.ts'
import { AccountProfiles } from './app/accounts/account-profiles.ts'
import { createAttempt } from './app/attempt.ts'
import type { Frame } from './app/frame.ts'
import { LogWriter } from './app/log.ts'
import {
  logUncaughtErrors,
  moveUserDataFolder,
  prepareProcess,
  readDebugSettings,
  requireDataFolder,
} from './app/process-setup.ts'
import { type AppMode, isToolMode, readRunMode } from './app/run-mode.ts'
import { ONBOARDING_LOOK, OVERLAY_LOOK } from './app/window-looks.ts'

const MAX_TIMER_MS = 2 ** 31 - 1

const mode = readRunMode(process.argv)
prepareProcess(mode)
const logWriter = new LogWriter(homedir())
process.on('exit', () => logWriter.flushLogSync())
const logMain = (message: string) => logWriter.log('main', message)

const frame = await createFrame().catch(fail)
// Without `await`: Electron gets ready only when the app's first modules have been evaluated.
start(frame).catch(fail)

function fail(error: Error): never {
  logMain(`[app] start failed: ${error.stack}`)
  console.error(error.message)
  if (mode === 'desktop' && !process.env.TERM) notifyOfFailedStart(error.message)
  process.exit(1)
}

async function start(frame: Frame) {
  const { app, system } = frame.shell
  if (isToolMode(mode)) {
    if (mode !== 'native-host') await app.ready()
    system.hideDock()
    const { runToolMode } = await import('./tool-modes.ts')
    await runToolMode(mode, frame)
  } else if (mode === 'desktop' && !app.holdSingleInstance()) {
    logMain('[app] another Tarvio UI instance already owns the single-instance lock; exiting duplicate')
    console.log(
      'Tarvio is already running. For a newer version, quit it first. ' +
        'If no window of it comes up, it runs headless and has to be ended first. ' +
        'Or its data folder lies on a drive without file locks: then choose another one with --tarvio-user-data.',
    )
    app.quit()
  } else {
    await runApp(mode, frame)
  }
}

async function createFrame(): Promise<Frame> {
  const shell = await createShell()
  moveUserDataFolder(shell.app, (message) => {
    logMain(message)
    console.error(message)
  })
  const accounts = new AccountProfiles({
    shellUserDataFolder: () => shell.app.userDataFolder,
    homeFolder: homedir(),
    environment: process.env,
    log: logMain,
  })
  const attempt = createAttempt(logMain)
  return { shell, accounts, log: logWriter.log, logMain, attempt, ...readDebugSettings(process.env) }
}

async function runApp(mode: AppMode, frame: Frame) {
  logUncaughtErrors(logMain)
  requireDataFolder(frame.shell.app.userDataFolder)
  setInterval(() => {}, MAX_TIMER_MS) // the app runs until it is told to quit, also when it has nothing to do
  // Before any service is loaded, or one would read the files of nobody's account and later save them over the user's.
  const { accounts } = frame
  accounts.restoreActiveProfileAtBoot('boot')
  // After a backup was put back as administrator they may be nobody's here: all that is in them would seem to be gone.
  for (const folder of [accounts.getTarvioHome(), accounts.getAccountTarvioRoot(), accounts.getAccountUserDataRoot()]) {
    requireDataFolder(folder)
  }
  // A browser takes as long to start as all the services, so the two do it side by side.
  if (mode === 'desktop') frame.shell.windows.expect(accounts.getActiveProfile() ? OVERLAY_LOOK : ONBOARDING_LOOK)
  const { createApp, startApp } = await import('./app/startup.ts')
  const app = createApp(frame, mode)
  try {
    await startApp(frame, app, mode)
  } catch (error) {
    app.shutdown.stopServices()
    throw error
  }
}
