import { join } from 'node:path'
import { setJsonMember } from '../../files/set-json-member.ts'

const ANSWERS = {
  hasTrustDialogAccepted: true,
  hasCompletedProjectOnboarding: true,
  enabledMcpServers: ['computer-use'],
}

/**
 * Lets Claude Code start in a folder of ours without questions, and use the desktop there. Throws where the file in which it keeps
 * what its user has answered can't be read: it holds their other projects, too.
 */
export function preTrustClaudeProject(homeFolder: string, folder: string): void {
  for (const [name, value] of Object.entries(ANSWERS)) {
    setJsonMember(join(homeFolder, '.claude.json'), ['projects', folder, name], value)
  }
}
