import { join } from 'node:path'
import { app } from 'electron'
import type { AppHost } from '../desktop-shell.ts'
import type { AppWindows } from './app-windows.ts'

export function createAppHost(windows: AppWindows): AppHost {
  // Without a listener Electron quits by itself. The event is no use here: it also waits for the agents' hidden windows.
  app.on('window-all-closed', () => {})
  app.on('web-contents-created', (_event, contents) => {
    // Or any web page that an agent has open could refuse to close and so hold the quit.
    contents.on('will-prevent-unload', (event) => event.preventDefault())
  })
  // A development run is Electron itself, with the folder of the app as its first argument.
  const startArguments = app.isPackaged ? [] : [app.getAppPath()]

  return {
    version: app.getVersion(),
    hostVersion: `Electron ${process.versions.electron}`,
    packaged: app.isPackaged,
    appFolder: app.getAppPath(),
    resourcesFolder: app.isPackaged ? process.resourcesPath : join(app.getAppPath(), 'resources'),
    get userDataFolder() {
      return app.getPath('userData')
    },
    set userDataFolder(folder) {
      app.setPath('userData', folder)
    },
    staysReachable: true,
    ready: () => app.whenReady(),
    quit: () => app.quit(),
    exit: (code) => app.exit(code),
    onBeforeQuit: (run) => {
      app.on('before-quit', (event) => run({ hold: () => event.preventDefault() }))
    },
    onWillQuit: (run) => {
      app.on('will-quit', run)
    },
    onAllWindowsClosed: (run) => windows.onAllClosed(run),
    onActivate: (run) => {
      app.on('activate', () => run())
    },
    holdSingleInstance: () => app.requestSingleInstanceLock(),
    onSecondInstance: (run) => {
      app.on('second-instance', (_event, argv) => run(argv))
    },
    claimScheme: (scheme) => app.setAsDefaultProtocolClient(scheme, process.execPath, startArguments),
    onOpenUrl: (run) => {
      app.on('open-url', (event, url) => {
        if (run(url)) event.preventDefault()
      })
    },
    selfCommand: (flags) => ({ command: process.execPath, args: [...startArguments, ...flags], env: {} }),
    scriptCommand: (script, args) => ({
      command: process.execPath,
      args: [script, ...args],
      env: { ELECTRON_RUN_AS_NODE: '1' },
    }),
  }
}
