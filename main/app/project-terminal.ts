import { realpathSync, statSync } from 'node:fs'
import type { LocalPrograms } from '../programs/local-programs.ts'

const TIMEOUT_MS = 10_000

type Dependencies = {
  programs: Pick<LocalPrograms, 'run'>
  platform: NodeJS.Platform
  logMain: (message: string) => void
}

/** Opens a terminal window in the folder, or in the app's own working folder when there is none. Answers whether it opened. */
export async function openInTerminal(projectPath: unknown, dependencies: Dependencies): Promise<boolean> {
  const { programs, platform, logMain } = dependencies
  const refuse = (reason: string) => {
    logMain(`Failed to open terminal: ${reason}`)
    return false
  }
  if (platform !== 'darwin') return refuse('Tarvio can do this on macOS only')
  const folder = typeof projectPath === 'string' && projectPath !== '~' ? projectPath : process.cwd()
  if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) return refuse('project path is not a directory')
  const path = realpathSync(folder)
  const opened = await programs.run('/usr/bin/open', ['-a', 'Terminal', path], TIMEOUT_MS)
  if (!opened.ok) return refuse(opened.error)
  logMain(`Opened terminal in: ${path}`)
  return true
}
