import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { findRealPath } from '../../files/find-real-path.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'

const SETTINGS = ['.mcp.json', '.claude/settings.json', '.claude/settings.local.json']
/** Otherwise it reads those of its working folder only together with the settings. */
const READS_INSTRUCTIONS = { env: { CLAUDE_CODE_ADDITIONAL_DIRECTORIES_CLAUDE_MD: '1' } }

type Device = { programs: Pick<LocalPrograms, 'environmentFor'>; homeFolder: string }

/**
 * Only in a terminal does Claude Code ask whether its user trusts a folder. Here it would run at once what the settings of a downloaded
 * one name, such as hooks and MCP servers, also in a tab that asks before each command. So they count only once the user has said yes
 * in a terminal. The instructions of the folder, CLAUDE.md, are read in any case.
 */
export function withoutUntrustedSettings(folder: string, { programs, homeFolder }: Device): string[] {
  const notes = readJsonFile(join(programs.environmentFor('claude').CLAUDE_CONFIG_DIR || homeFolder, '.claude.json'))
  const projects = notes.ok && isRecord(notes.value) && isRecord(notes.value.projects) ? notes.value.projects : {}
  return hasUntrustedSettings(findRealPath(folder), findRealPath(homeFolder), projects)
    ? ['--setting-sources', 'user', '--add-dir', folder, '--settings', JSON.stringify(READS_INSTRUCTIONS)]
    : []
}

/** Those of the folders around it count, too, and so does the trust in them. The home folder is the user's own. */
function hasUntrustedSettings(folder: string, homeFolder: string, projects: Record<string, unknown>): boolean {
  let hasSettings = false
  for (let path = folder; path !== homeFolder; path = dirname(path)) {
    const project = projects[path] ?? projects[path.replaceAll('\\', '/')] // as it writes them on Windows
    if (isRecord(project) && project.hasTrustDialogAccepted === true) return false
    hasSettings ||= SETTINGS.some((name) => existsSync(join(path, name)))
    if (path === dirname(path)) break
  }
  return hasSettings
}
