import { type ChildProcess, spawn } from 'node:child_process'
import { join } from 'node:path'
import { findInstalledBrowser } from '../../desktop/chromium/installed-browser.ts'

/** The user's own browser, with the app's extension in it. It finds the app by what lies in the home folder. */
export function startUsersBrowser(home: string, extension: string, address: string): ChildProcess {
  const flags = ['--headless=new', '--no-sandbox', '--no-first-run', '--disable-gpu']
  const profile = join(home, '.config/chromium')
  return spawn(
    findInstalledBrowser()!,
    [...flags, `--load-extension=${extension}`, `--user-data-dir=${profile}`, address],
    { env: { ...process.env, HOME: home }, stdio: 'ignore' },
  )
}
