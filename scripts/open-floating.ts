/**
 * Opens the app in Electron in place of a browser: only its windows can do without a frame, let the desktop shine through and
 * stay on top. Its program is fetched the first time that somebody asks for this.
 */
import { spawn, spawnSync } from 'node:child_process'
import { createRequire } from 'node:module'
import { resolve } from 'node:path'
import { endWithChild } from './end-with-child.mjs'

const require = createRequire(import.meta.url)

export function openFloating(flags: string[]) {
  const electron = findElectron() ?? fetchElectron()
  console.log('Starting Tarvio…')
  const { NODE_COMPILE_CACHE: _, ...env } = process.env // or the user's own programs would fill the app's cache
  const child = spawn(electron, [resolve('.'), ...flags], { stdio: 'inherit', env })
  child.on('error', ({ message }) => giveUp(`does not start here (${message})`))
  child.on('exit', (_code, signal) => {
    if (signal && !child.killed) giveUp(`has ended by itself (${signal})`)
  })
  endWithChild(child)
}

/** null before it was fetched. */
function findElectron(): string | null {
  try {
    return require('electron') // outside of Electron, this is the path of its program
  } catch {
    return null
  }
}

function fetchElectron(): string {
  console.log('Fetching Electron, about 120 MB, this once…')
  const installer = require.resolve('electron/install.js')
  const { stderr } = spawnSync(process.execPath, [...process.execArgv, installer], {
    stdio: ['ignore', 'inherit', 'pipe'],
    encoding: 'utf8',
    env: { ...process.env, ELECTRON_GET_USE_PROXY: '1' },
  })
  return findElectron() ?? giveUp(`could not be fetched (${stderr.trim().split('\n', 1)[0]})`)
}

function giveUp(what: string): never {
  console.error(`Electron, which shows the floating window, ${what}; "npm start" works without it.`)
  process.exit(1)
}
