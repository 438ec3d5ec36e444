import { existsSync } from 'node:fs'
import type { AgentConfig } from '../../../agent-config.ts'

/** The project that the user has given the agent, else its own folder. */
export function resolveAgentWorkingDir(
  { workspace }: Pick<AgentConfig, 'workspace'>,
  workspaceDir: string,
  log: (message: string) => void,
): string {
  const projectPath = workspace?.projectPath?.trim()
  if (!projectPath) return workspaceDir
  if (existsSync(projectPath)) return projectPath
  log(`[agent-runtime] configured projectPath "${projectPath}" not found, falling back to workspace sandbox`)
  return workspaceDir
}
