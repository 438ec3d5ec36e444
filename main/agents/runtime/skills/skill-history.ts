/** Earlier texts of a skill, numbered, in a folder for each skill beside the skills themselves. */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { SkillHistoryVersion } from '../../../../window-bridge/agent-skills.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'

/**
 * Accepts v1.md up to v999999999.md. Names such as v0.md or v01.md are passed over, so a number
 * belongs to one file name and stays an exact integer.
 */
const COPY_NAME = /^v([1-9]\d{0,8})\.md$/

type HistoryCopy = { ok: true; version: number; path: string } | { ok: false; error: string }

/** Keeps the text that stands there now. The skills' folder must be locked, or two processes may take the same number. */
export function copyToHistory(skillsFolder: string, skill: string): HistoryCopy {
  // Moves along with the work, so that the catch below can say which part failed.
  let step = 'read'
  try {
    const source = join(skillsFolder, `${skill}.md`)
    if (!existsSync(source)) return { ok: false, error: `skill not found: ${skill}` }
    // Read without an encoding, so the copy has the same bytes even where they are not valid
    // UTF-8.
    const content = readFileSync(source)
    step = 'mkdir'
    const folder = locateHistory(skillsFolder, skill)
    mkdirSync(folder, { recursive: true })
    step = 'history write'
    // One above the highest number, not the count: with v1 and v3 present the next is 4, and the
    // gap stays. The 0 makes the first version 1, as Math.max of nothing is -Infinity.
    const version = Math.max(0, ...versionsIn(folder)) + 1
    const path = locateVersion(folder, version)
    writeFileAtomically(path, content)
    return { ok: true, version, path }
  } catch (error) {
    return { ok: false, error: `${step} failed: ${errorMessage(error)}` }
  }
}

/** The oldest version first. */
export function listHistoryVersions(skillsFolder: string, skill: string): SkillHistoryVersion[] {
  const folder = locateHistory(skillsFolder, skill)
  return versionsIn(folder)
    .sort((a, b) => a - b)
    .flatMap((version) => {
      const path = locateVersion(folder, version)
      const stats = statSync(path, { throwIfNoEntry: false })
      // A copy that vanished after the folder was listed is left out and does not fail the whole
      // list.
      return stats ? [{ version, path, mtimeMs: stats.mtimeMs }] : []
    })
}

export function readHistoryVersion(skillsFolder: string, skill: string, version: number): string | null {
  const folder = locateHistory(skillsFolder, skill)
  // The version must be a number found in the folder before it becomes part of a path. So 0, 1.5,
  // NaN or a string that slipped past the types gives null.
  if (!versionsIn(folder).includes(version)) return null
  try {
    return readFileSync(locateVersion(folder, version), 'utf8')
  } catch {
    return null
  }
}

/**
 * The skill is the file name without its ending, the same value to which copyToHistory adds ".md".
 */
export function locateHistory(skillsFolder: string, skill: string): string {
  return join(skillsFolder, '.history', skill)
}

function locateVersion(folder: string, version: number) {
  return join(folder, `v${version}.md`)
}

function versionsIn(folder: string): number[] {
  try {
    return readdirSync(folder).flatMap((name) => {
      const number = COPY_NAME.exec(name)?.[1]
      return number ? [Number(number)] : []
    })
  } catch {
    // A skill that was never changed has no folder yet, which counts as having no versions.
    return []
  }
}
