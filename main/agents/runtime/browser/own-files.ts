/** An agent's browser must not show it what `file_read` refuses, whoever leads there: the agent, a link or a script. */
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { fileAddressOf } from '../../../browser/file-address.ts'
import type { AgentConfig } from '../../agent-config.ts'
import { isPathInside } from '../../tools/files/path-inside.ts'
import { resolveAgentWorkingDir } from '../run/tools/agent-working-dir.ts'

type Agent = { config: Pick<AgentConfig, 'workspace' | 'adapterType'>; agentDir: string }

/** True for every address that is no file, and for agents that work through a coding CLI, which reads all files. */
export function mayBrowse(url: string, { config, agentDir }: Agent, log: (message: string) => void): boolean {
  const address = fileAddressOf(url)
  if (!address || (config.adapterType ?? 'openai_inprocess') !== 'openai_inprocess') return true
  const workspaceDir = join(agentDir, 'workspace')
  try {
    const path = fileURLToPath(address)
    const folders = [workspaceDir, resolveAgentWorkingDir(config, workspaceDir, log)]
    return folders.some((folder) => isPathInside(folder, path))
  } catch {
    return false // of another computer
  }
}
