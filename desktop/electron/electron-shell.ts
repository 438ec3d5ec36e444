/**
 * The desktop host for the packaged app: a thin adapter over Electron's API. It is loaded only inside Electron, and before
 * the app is ready, since some of what follows has to be settled by then.
 */
import type { DesktopShell } from '../desktop-shell.ts'
import { createAgentBrowsers } from './agent-browsers.ts'
import { createAppHost } from './app-host.ts'
import { AppWindows } from './app-windows.ts'
import { screenHost } from './screen-host.ts'
import { createSystemHost } from './system-host.ts'

export function createElectronShell(): DesktopShell {
  const windows = new AppWindows()
  const app = createAppHost(windows)
  return { app, windows, screen: screenHost, system: createSystemHost(app), browsers: createAgentBrowsers() }
}
