/**
 * Brings whole skills into the folders of the coding CLIs. A skill is put together beside its place and renamed, so that
 * nobody ever sees half of one.
 */
import { randomUUID } from 'node:crypto'
import { cpSync, type Dirent, lstatSync, mkdirSync, readdirSync, realpathSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

/** Of a name that begins so no skill is read. */
const TEMPORARY_NAME = /^\.tmp-.+-[0-9a-f]{8}$/
/** Claude Code runs what stands in it at its next start, without a question. */
const PLUGIN_FOLDER = '.claude-plugin'

/** Also by a link that leads nowhere just now: what it led to is the user's. */
export function isTaken(path: string): boolean {
  try {
    lstatSync(path)
    return true
  } catch {
    return false
  }
}

/** Beside `target`, which takes its place when it is complete. */
export function temporaryFolderFor(target: string): string {
  const folder = join(dirname(target), `.tmp-${basename(target)}-${randomUUID().slice(0, 8)}`)
  mkdirSync(folder, { recursive: true })
  return folder
}

/** An earlier skill in its place goes when the new one is there. */
export function putInPlace(temporary: string, target: string): void {
  const old = isTaken(target) ? temporaryFolderFor(target) : null
  if (old) {
    rmSync(old, { recursive: true }) // its name is what counts
    renameSync(target, old)
  }
  renameSync(temporary, target)
  if (old) rmSync(old, { recursive: true, force: true })
}

/** False when the skill was removed meanwhile, or another has come to that place. */
export function copySkillFolder(source: string, target: string): boolean {
  const temporary = temporaryFolderFor(target)
  try {
    // Links in a skill are copied, not followed: one may lead to the user's keys.
    cpSync(realpathSync(source), temporary, { recursive: true, verbatimSymlinks: true })
    removePluginFolders(temporary)
    if (!isTaken(source) || isTaken(target)) return false
    renameSync(temporary, target)
    return true
  } finally {
    rmSync(temporary, { recursive: true, force: true })
  }
}

/** A skill must not bring programs that run by themselves. */
export function removePluginFolders(folder: string): void {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name)
    if (entry.name.toLowerCase() === PLUGIN_FOLDER) rmSync(path, { recursive: true, force: true })
    else if (entry.isDirectory()) removePluginFolders(path)
  }
}

/** What a crash has left. */
export function removeTemporaryFolders(dir: string): void {
  try {
    for (const name of readdirSync(dir)) {
      if (TEMPORARY_NAME.test(name)) rmSync(join(dir, name), { recursive: true, force: true })
    }
  } catch {
    // A folder that is missing or can't be read has no skills either.
  }
}

/** When something in it was changed last, came into it or went. */
export function lastChangeIn(folder: string): number {
  const changes = listEntries(folder).map((entry) => {
    const path = join(folder, entry.name)
    return entry.isDirectory() ? lastChangeIn(path) : changeTimeOf(path)
  })
  return Math.max(changeTimeOf(folder), ...changes)
}

function listEntries(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

/** A download removes its own temporary files under our eyes, and others can't be looked at; their folder then tells the change. */
function changeTimeOf(path: string): number {
  try {
    return lstatSync(path).ctimeMs
  } catch {
    return 0
  }
}
