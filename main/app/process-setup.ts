/** What has to be settled in a process before anything of the app is loaded. */
import { Console } from 'node:console'
import { accessSync, constants, existsSync, mkdirSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { AppHost } from '../../desktop/desktop-shell.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isLoopback } from '../outside-address.ts'
import { isToolMode, type RunMode, readFlagValue } from './run-mode.ts'

const APP_FOLDER = resolve(import.meta.dirname, '../..')

export function prepareProcess(mode: RunMode): void {
  if (isToolMode(mode)) {
    // Whoever started such a process reads its protocol or the command's result there; libraries print to the console too.
    Object.assign(console, new Console(process.stderr, process.stderr))
  } else {
    readEnvironmentFile()
    forgetInheritedAccount()
  }
  for (const stream of [process.stdout, process.stderr]) {
    stream.on('error', (error: NodeJS.ErrnoException) => {
      // A reader that has gone must not end the process; nor, in the app itself, a full disk that takes the console's lines.
      if (isToolMode(mode) && error.code !== 'EPIPE') throw error
    })
  }
}

/**
 * Variables that are already set keep their values. The file counts only in the user's home folder and the app's own: in a
 * downloaded one it could name programs for the app to run, or decide where its keys and data are. Tool modes read none, since
 * coding CLIs start them in any project.
 */
function readEnvironmentFile() {
  if (!existsSync('.env')) return
  try {
    const folder = realpathSync('.')
    if ([homedir(), APP_FOLDER].some((trusted) => existsSync(trusted) && realpathSync(trusted) === folder)) {
      process.loadEnvFile()
    } else {
      console.error(`${join(folder, '.env')} is left out: only the one in your home folder or in Tarvio's own counts.`)
    }
  } catch (error) {
    console.error(`The file .env is left out, because it cannot be read: ${errorMessage(error)}`)
  }
}

/**
 * The app tells its child processes which account they work for. The app itself, started again from such a process, would
 * take that account's folder for the device's.
 */
function forgetInheritedAccount() {
  if (!process.env.TARVIO_TARVIO_ROOT) return
  delete process.env.TARVIO_USER_DATA_PATH
  delete process.env.TARVIO_TARVIO_ROOT
  delete process.env.TARVIO_CLERK_USER_ID
}

/** The user may keep the app's data elsewhere. Where that fails, the usual folder stays. */
export function moveUserDataFolder(app: AppHost, complain: (message: string) => void): void {
  const folder = readFlagValue(process.argv, '--tarvio-user-data') ?? process.env.TARVIO_USER_DATA_PATH
  if (!folder) {
    if (process.argv.includes('--tarvio-user-data')) complain('--tarvio-user-data is ignored: no folder follows it')
    return
  }
  const path = resolve(folder)
  try {
    createWritableFolder(path)
    app.userDataFolder = path
  } catch (error) {
    complain(`failed to override userData path: ${errorMessage(error)}`)
  }
}

/** Without it the app would seem to work and forget everything. */
export function requireDataFolder(folder: string): void {
  try {
    createWritableFolder(folder)
  } catch (error) {
    throw new Error(`Tarvio cannot write to its data folder ${folder}: ${errorMessage(error)}`, { cause: error })
  }
}

function createWritableFolder(path: string) {
  mkdirSync(path, { recursive: true })
  accessSync(path, constants.W_OK)
}

/** A mistake in one corner must not end the app under the user's hands; it is logged here, once. */
export function logUncaughtErrors(logMain: (message: string) => void): void {
  process.on('uncaughtException', (error, origin) => {
    logMain(`[app] ${origin}: ${error instanceof Error ? error.stack : String(error)}`)
    console.error(error)
  })
}

/** For work on the app itself. */
export function readDebugSettings(environment: NodeJS.ProcessEnv) {
  const pages = environment.TARVIO_DEV_PAGES
  return {
    devAddress: pages && isLoopback(pages) ? pages : undefined, // the app's pages can reach everything that the app can
    spacesDebug: environment.TARVIO_DEBUG === '1' || environment.TARVIO_SPACES_DEBUG === '1',
  }
}
