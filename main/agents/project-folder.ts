import { homedir } from 'node:os'
import { resolve } from 'node:path'
import type { AgentConfig } from './agent-config.ts'

/** Where the agent is to work, if somebody has said so. Users and models write "~" for the home folder, and begin paths there. */
export function resolveProjectFolder({ workspace }: Pick<AgentConfig, 'workspace'>): string | undefined {
  const path = workspace?.projectPath?.trim()
  return (
    path &&
    resolve(
      homedir(),
      path.replace(/^~(?=$|\/)/, () => homedir()),
    )
  )
}
