import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { findInstalledBrowser } from '../../desktop/chromium/installed-browser.ts'

/** Of the extension. */
declare const chrome: { tabs: { discard: (id: number) => Promise<unknown> } }

/** The user's own browser, with the app's extension in it. It finds the app by what lies in the home folder. */
export function startUsersBrowser(home: string, extension: string, address: string, name?: string): ChildProcess {
  const flags = ['--headless=new', '--no-sandbox', '--no-first-run', '--disable-gpu', '--remote-debugging-port=0']
  const profile = locateProfile(home, name)
  const preferences = { extensions: { ui: { developer_mode: true } } } // nobody can load an extension from a folder without it
  mkdirSync(join(profile, 'Default'), { recursive: true })
  writeFileSync(join(profile, 'Default/Preferences'), JSON.stringify(preferences))
  return spawn(
    findInstalledBrowser()!,
    [...flags, `--load-extension=${extension}`, `--user-data-dir=${profile}`, address],
    { env: { ...process.env, HOME: home }, stdio: 'ignore' },
  )
}

/** In place of the browser, which only does so after hours. */
export async function putTabToSleep(home: string, tabId: number): Promise<void> {
  const [port] = readFileSync(join(locateProfile(home), 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const [context] = browser.contexts()
  const extension = context!.serviceWorkers()[0] ?? (await context!.waitForEvent('serviceworker'))
  await extension.evaluate((id) => chrome.tabs.discard(id), tabId)
  await browser.close()
}

const locateProfile = (home: string, name = 'chromium') => join(home, '.config', name)
