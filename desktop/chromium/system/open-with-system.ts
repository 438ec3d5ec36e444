/** Hands addresses, files and folders to the programs that the user's system has for them. */
import { spawn } from 'node:child_process'
import { dirname } from 'node:path'

const OPENERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['open'],
  win32: ['rundll32.exe', 'url.dll,FileProtocolHandler'],
}
const XDG_OPEN_ERRORS: Record<number, string> = {
  2: 'The file does not exist',
  3: 'No program is installed that opens it',
  4: 'The program for it could not open it',
}
/** On some desktops the opener lasts as long as the program it has started. */
const STARTED_AFTER_MS = 3_000

/** Answers an empty text once the target is handed over, else the reason why not. The target is an address or a whole path. */
export function openWithSystem(target: string): Promise<string> {
  const [command = '', ...args] = OPENERS[process.platform] ?? ['xdg-open']
  return start(command, [...args, target])
}

/** In its folder; answers the same. On a Mac, a folder may be a program, which would start when it is opened. */
export function showWithSystem(path: string): Promise<string> {
  return process.platform === 'darwin' ? start('open', ['-R', path]) : openWithSystem(dirname(path))
}

function start(command: string, args: string[]): Promise<string> {
  const { promise, resolve } = Promise.withResolvers<string>()
  const opener = spawn(command, args, {
    detached: true,
    stdio: 'ignore',
    env: withoutOwnSettings(process.env),
  })
  const timer = setTimeout(resolve, STARTED_AFTER_MS, '').unref()
  opener.unref()
  opener.on('error', (error) => resolve(error.message))
  opener.on('exit', (code) => {
    clearTimeout(timer)
    resolve(code === 0 ? '' : (XDG_OPEN_ERRORS[code ?? 0] ?? `${command} failed with code ${code}`))
  })
  return promise
}

/**
 * The app's own variables name the folder of the account in use. A browser started with them would pass them on to the next
 * start of the app, by way of a sign-in address, and that would look for its data in the wrong place.
 */
function withoutOwnSettings(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !name.startsWith('TARVIO_')))
}
