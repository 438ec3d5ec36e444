import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import type { Launch } from '../desktop-shell.ts'
import { writeDesktopEntry } from './desktop-entry.ts'

/** Settings programs switch an entry off with one of these lines instead of removing it. */
const SWITCHED_OFF = /^(Hidden\s*=\s*true|X-GNOME-Autostart-enabled\s*=\s*false)\s*$/m
/** The first word that is a path. Variables may stand before it. */
const PROGRAM = /(?<=^Exec=(?:.* )?)(?:"(\/[^"]+)"|(\/\S+))/m

export function opensAtLogin(): boolean {
  try {
    return !SWITCHED_OFF.test(readFileSync(entryPath(), 'utf8'))
  } catch {
    return false
  }
}

/** null: no longer. */
export function openAtLogin(launch: Launch | null) {
  if (!launch) return rmSync(entryPath(), { force: true })
  mkdirSync(dirname(entryPath()), { recursive: true })
  writeFileSync(entryPath(), writeDesktopEntry({ name: 'Tarvio', launch }))
}

/** Since it was switched on, the app may have moved, or the home folder to another computer. */
export function mendLoginEntry(launch: Launch) {
  if (!opensAtLogin()) return
  const [, quoted, bare] = PROGRAM.exec(readFileSync(entryPath(), 'utf8')) ?? []
  const program = quoted ?? bare
  if (program && !existsSync(program)) openAtLogin(launch)
}

function entryPath() {
  return join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart', 'tarvio.desktop')
}
