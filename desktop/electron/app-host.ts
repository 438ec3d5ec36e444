import { join } from 'node:path'
import { app } from 'electron'
import type { AppHost, Launch } from '../desktop-shell.ts'
import { sessionVariables } from '../linux/session-variables.ts'
import { claimUrlScheme } from '../linux/url-scheme.ts'
import { keepPageStorage } from '../page-storage.ts'
import { SingleInstance } from '../single-instance/single-instance.ts'
import type { AppWindows } from './app-windows.ts'

export function createAppHost(windows: AppWindows): AppHost {
  // Where every other process of the app looks for its data; by itself Electron takes the name of the package.
  const usualFolder = join(app.getPath('appData'), 'Tarvio')
  app.setPath('userData', usualFolder)
  // Without a listener Electron quits by itself. The event is no use here: it also waits for the agents' hidden windows.
  app.on('window-all-closed', () => {})
  app.on('web-contents-created', (_event, contents) => {
    // Or any web page that an agent has open could refuse to close and so hold the quit.
    contents.on('will-prevent-unload', (event) => event.preventDefault())
  })
  const executable = lastingExecutable()
  // A development run is Electron itself, with the folder of the app as its first argument.
  const startArguments = app.isPackaged ? [] : [app.getAppPath()]
  const selfCommand = (flags: string[]): Launch => {
    return { command: executable, args: [...startArguments, ...flags], env: sessionVariables() }
  }
  const startCommand = () => {
    const folder = app.getPath('userData')
    return selfCommand(folder === usualFolder ? [] : ['--tarvio-user-data', folder])
  }
  // The app may already run in a plain browser, on the same data, and Electron's own lock says nothing of that.
  const instance = new SingleInstance({ locateFolder: () => app.getPath('userData'), argv: process.argv })
  // A window that opened while the last work is saved would close again, so a later start waits for the end of this process.
  app.on('before-quit', () => {
    instance.close()
    app.releaseSingleInstanceLock()
  })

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
      app.on('will-quit', () => run())
    },
    onAllWindowsClosed: (run) => windows.onAllClosed(run),
    onActivate: (run) => {
      app.on('activate', () => run())
    },
    holdSingleInstance: () => {
      if (!app.requestSingleInstanceLock() || !instance.hold()) return false
      keepPageStorage(app.getPath('userData'))
      return true
    },
    onSecondInstance: (run) => {
      app.on('second-instance', (_event, argv) => run(argv))
      instance.onSecondInstance(run)
    },
    claimScheme: (scheme) => {
      const launch = startCommand()
      // On Linux, Electron itself only names a desktop entry, which somebody would have to write.
      if (process.platform === 'linux') return claimUrlScheme(scheme, launch, app.getAppPath())
      return app.setAsDefaultProtocolClient(scheme, launch.command, launch.args)
    },
    onOpenUrl: (run) => {
      app.on('open-url', (event, url) => {
        if (run(url)) event.preventDefault()
      })
    },
    startCommand,
    selfCommand,
    scriptCommand: (script, args, flags = []) => ({
      command: process.execPath,
      args: [...flags, script, ...args],
      env: { ELECTRON_RUN_AS_NODE: '1' },
    }),
  }
}

/** An AppImage unpacks itself into a folder that goes with the process, but the app is to be found again after that. */
function lastingExecutable(): string {
  const { APPIMAGE, APPDIR } = process.env
  return APPIMAGE && APPDIR && process.execPath.startsWith(APPDIR) ? APPIMAGE : process.execPath
}
