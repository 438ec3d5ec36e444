import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Launch } from '../desktop-shell.ts'
import { writeDesktopEntry } from './desktop-entry.ts'
import { mendLoginEntry } from './open-at-login.ts'

/** By this, task bars tell the windows from those of the user's own browser. */
export const WINDOW_CLASS = 'Tarvio'
const ICON = 'renderer/onboarding/pictures/tarvio-logo-large.png'

/**
 * Makes the app the program that opens `scheme:` addresses. Answers false where there is no way to. From the same file, task
 * bars learn the name and the icon of its windows, which else are those of the browser.
 */
export function claimUrlScheme(scheme: string, launch: Launch, appFolder: string): boolean {
  if (process.platform !== 'linux') return false
  mendLoginEntry(launch)
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const fileName = `tarvio-opens-${scheme}.desktop`
  const path = join(folder, fileName)
  const type = `x-scheme-handler/${scheme}`
  const entry = writeDesktopEntry({
    name: 'Tarvio',
    launch,
    takesAddress: true,
    fields: { Icon: join(appFolder, ICON), StartupWMClass: WINDOW_CLASS, NoDisplay: 'true', MimeType: `${type};` },
  })
  if (existsSync(path) && readFileSync(path, 'utf8') === entry) return true

  mkdirSync(folder, { recursive: true })
  writeFileSync(path, entry)
  const claimed = spawnSync('xdg-mime', ['default', fileName, type], { stdio: 'ignore' }).status === 0
  if (!claimed) rmSync(path)
  return claimed
}
