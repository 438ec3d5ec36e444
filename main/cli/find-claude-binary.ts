import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { LocalPrograms } from '../programs/local-programs.ts'

/** The newest Claude Code of this computer, which controls the desktop for the other models. */
export function findClaudeBinary(programs: LocalPrograms, homeFolder: string): string | null {
  const folder = join(homeFolder, '.local/share/claude/versions')
  const newest = listVersions(folder)
    .sort((one, other) => one.localeCompare(other, 'en', { numeric: true }))
    .at(-1)
  return newest ? join(folder, newest) : programs.find('claude')
}

function listVersions(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => /^\d+\.\d+\.\d+$/.test(name))
  } catch {
    return []
  }
}
