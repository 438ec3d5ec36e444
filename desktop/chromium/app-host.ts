/*
 * Builds the AppHost for an app that runs in plain Node with a Chromium for its windows. Quitting,
 * windows and the single instance are passed on to the parts given; what remains here is where
 * data lies and how the app or one of its scripts is started again. The start commands build on
 * each other: launchNode() repeats this Node, selfCommand() adds the app's script and session
 * variables, and startCommand() adds the data folder and browser.
 */
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AppHost, Launch } from '../desktop-shell.ts'
import { sessionVariables } from '../linux/session-variables.ts'
import { claimUrlScheme } from '../linux/url-scheme.ts'
import type { SingleInstance } from '../single-instance/single-instance.ts'
import type { AppLife } from './app-life.ts'
import type { ChromiumWindows } from './app-windows.ts'
import type { WindowBrowser } from './window-browser.ts'

type Parts = {
  appFolder: string
  life: AppLife
  windows: ChromiumWindows
  browser: WindowBrowser
  instance: SingleInstance
}

export function createAppHost({ appFolder, life, windows, browser, instance }: Parts): AppHost {
  const { version } = JSON.parse(readFileSync(join(appFolder, 'package.json'), 'utf8'))
  const selfCommand = (flags: string[]): Launch => {
    return { ...launchNode([process.argv[1]!, ...flags]), env: sessionVariables() }
  }
  const host: AppHost = {
    version,
    // Read anew each time, because the version is known only once the browser has started.
    get hostVersion() {
      return `${browser.version ?? 'Chromium, not started'} with Node ${process.versions.node}`
    },
    packaged: false,
    appFolder,
    resourcesFolder: join(appFolder, 'resources'),
    userDataFolder: defaultUserDataFolder(),
    staysReachable: false,
    ready: async () => {},
    quit: life.quit,
    // Ends at once, without the listeners and the closing of windows that quit goes through.
    exit: (code) => process.exit(code),
    onBeforeQuit: life.onBeforeQuit,
    onWillQuit: life.onWillQuit,
    onAllWindowsClosed: (run) => windows.onAllClosed(run),
    onActivate: () => {},
    holdSingleInstance: () => instance.hold(),
    onSecondInstance: (run) => instance.onSecondInstance(run),
    claimScheme: (scheme) => claimUrlScheme(scheme, host.startCommand(), appFolder),
    onOpenUrl: () => {}, // an address arrives as an argument of a second start
    startCommand() {
      // Taken from the host at the time of the call, so a folder that was changed after creation
      // travels along as a flag.
      const { userDataFolder } = host
      const isUsual = userDataFolder === defaultUserDataFolder()
      return withOwnBrowser(selfCommand(isUsual ? [] : ['--tarvio-user-data', userDataFolder]))
    },
    selfCommand,
    // The flags stand before the script and so go to Node; the arguments after it go to the
    // script.
    scriptCommand: (script, args, flags = []) => launchNode([...flags, script, ...args]),
  }
  return host
}

function launchNode(args: string[]): Launch {
  return { command: process.execPath, args: [...process.execArgv, ...args], env: {} }
}

/** The user may have named it only for their terminal, and without it there would be no window. */
function withOwnBrowser(launch: Launch): Launch {
  const { CHROME_PATH } = process.env
  if (!CHROME_PATH) return launch
  // With CHROME_PATH=/opt/chrome this runs 'env CHROME_PATH=/opt/chrome node …', so the variable
  // is part of the command line itself.
  return { ...launch, command: 'env', args: [`CHROME_PATH=${CHROME_PATH}`, launch.command, ...launch.args] }
}

function defaultUserDataFolder(): string {
  // An empty variable counts as unset below, or the folder would become a relative path.
  const { APPDATA, XDG_CONFIG_HOME } = process.env
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', 'Tarvio')
  if (process.platform === 'win32') return join(APPDATA || join(homedir(), 'AppData', 'Roaming'), 'Tarvio')
  return join(XDG_CONFIG_HOME || join(homedir(), '.config'), 'Tarvio')
}
