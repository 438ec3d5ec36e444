/**
 * The desktop host for a plain Node process: it drives an installed Chromium or Chrome. Nothing starts a browser before the
 * first window or agent page.
 */
import { join, resolve } from 'node:path'
import { errorMessage } from '../../window-bridge/result.ts'
import type { DesktopShell } from '../desktop-shell.ts'
import { newestBuild } from '../newest-build.js'
import { SingleInstance } from '../single-instance/single-instance.ts'
import { AgentBrowsers } from './agent-browsers/index.ts'
import { createAppHost } from './app-host.ts'
import { AppLife } from './app-life.ts'
import { ChromiumWindows } from './app-windows.ts'
import { isHeadless } from './headless.ts'
import { findInstalledBrowser } from './installed-browser.ts'
import { locateProfiles } from './profile-place.ts'
import { ChromiumScreen } from './screen.ts'
import { createSystemHost } from './system/index.ts'
import { WindowBrowser } from './window-browser.ts'
import { WindowGround } from './window-ground.ts'

const NO_DISPLAY =
  'Tarvio runs, but there is no display for its windows. Start it on a desktop, or with --tarvio-headless if you want none.'

/**
 * Builds the parts of the shell and ties them together. They need each other in a circle, so the
 * earlier ones get functions that mention `app`, `life` or `system` before these exist. None of
 * those functions may run until the constant it uses is set, or it throws a ReferenceError.
 */
export function createChromiumShell(): DesktopShell {
  const appFolder = resolve(import.meta.dirname, '../..')
  // Looks up the browser and the folder at each call, so that creating the shell does neither.
  const inProfiles = (name: string) => join(locateProfiles(app.userDataFolder, findInstalledBrowser()), name)

  const browser = new WindowBrowser({
    findBrowser: findInstalledBrowser,
    profileFolder: () => inProfiles('windows'),
  })
  // Agents get a folder apart from the windows' one, because two browser processes cannot share a
  // user-data folder.
  const browsers = new AgentBrowsers({ findBrowser: findInstalledBrowser, locateFolder: () => inProfiles('agents') })
  const screen = new ChromiumScreen()
  const windows = new ChromiumWindows({
    browser,
    screen,
    ground: new WindowGround(() => inProfiles('window-ground')),
    buildFolder: newestBuild('window-pages'),
    // Each failure is printed, but only one of the first window ends the app, with exit code 1.
    // That code also silences the calls that follow.
    cannotOpen(error, first) {
      if (process.exitCode) return // the app ends already, but may have tried once more
      console.error(`Tarvio cannot show its window: ${errorMessage(error)}`)
      if (!first) return
      process.exitCode = 1
      life.quit()
    },
  })
  // Runs for one load only, as it unsubscribes itself first. This relies on `onLoaded` returning
  // before it calls back, since `stopWaiting` has no value until then.
  const stopWaiting = windows.onLoaded(() => {
    stopWaiting()
    if (isHeadless() && !process.env.TARVIO_DEVTOOLS_PORT) console.error(NO_DISPLAY)
  })
  // The system host closes before the browsers do. Windows and agent browsers then close side by
  // side, and the work is finished when both are.
  const life = new AppLife(async () => {
    system.close()
    await Promise.all([windows.closeAll(), browsers.close()])
  })
  const instance = new SingleInstance({ locateFolder: () => app.userDataFolder, argv: process.argv })
  life.onBeforeQuit(() => instance.close()) // at once: a window that opened while the last work is saved would close again
  const app = createAppHost({ appFolder, life, windows, browser, instance })
  // Unlike the functions above, this reads `app.startCommand` and `app.userDataFolder` right away,
  // so it has to come after `app`.
  const system = createSystemHost({ pages: windows, startCommand: app.startCommand, userFolder: app.userDataFolder })
  return { app, windows, screen, system, browsers }
}
