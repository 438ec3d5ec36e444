import { existsSync } from 'node:fs'
import type { AgentConfig } from '../../../agent-config.ts'
import { resolveProjectFolder } from '../../../project-folder.ts'

/** The project that the user has given the agent, else its own folder. */
export function resolveAgentWorkingDir(
  config: Pick<AgentConfig, 'workspace'>,
  workspaceDir: string,
  log: (message: string) => void,
): string {
  const projectPath = resolveProjectFolder(config)
  if (!projectPath) return workspaceDir
  if (existsSync(projectPath)) return projectPath
  log(`[agent-runtime] configured projectPath "${projectPath}" not found, falling back to workspace sandbox`)
  return workspaceDir
}
