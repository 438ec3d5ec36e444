/*
 * Registers the app on Linux by writing a desktop entry to the user's applications folder and
 * naming it to `xdg-mime` as the default.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Launch } from '../../desktop-shell.ts'
import { writeDesktopEntry } from '../../linux/desktop-entry.ts'

/** Makes the app the program that opens `scheme:` addresses. Answers false where there is no way to. */
export function claimUrlScheme(scheme: string, launch: Launch): boolean {
  if (process.platform !== 'linux') return false
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const fileName = `tarvio-opens-${scheme}.desktop`
  const path = join(folder, fileName)
  const type = `x-scheme-handler/${scheme}`
  const entry = writeDesktopEntry({
    name: 'Tarvio',
    launch,
    takesAddress: true,
    fields: { NoDisplay: 'true', MimeType: `${type};` },
  })
  // The same text means that an earlier claim succeeded, because a failed one leaves no file.
  // `xdg-mime` is not run again then.
  if (existsSync(path) && readFileSync(path, 'utf8') === entry) return true

  mkdirSync(folder, { recursive: true })
  writeFileSync(path, entry)
  const claimed = spawnSync('xdg-mime', ['default', fileName, type], { stdio: 'ignore' }).status === 0
  // If the entry stayed, the next call would find it unchanged and answer true.
  if (!claimed) rmSync(path)
  return claimed
}
