/** The installs of the developer tools, as the screens count and name them. */
import type { BootstrapJobId, BootstrapJobs, BootstrapJobView } from '../../window-bridge/onboarding.ts'
import { IS_MAC } from '../is-mac.ts'

/** What Tarvio needs, as it stands in the list until the main process reports on it. */
const REQUIRED_JOBS: (BootstrapJobView & { id: BootstrapJobId })[] = [
  { id: 'install-homebrew', label: 'Homebrew', message: 'Checking package manager', status: 'queued' },
  { id: 'install-node', label: 'Node.js', message: 'Installing runtime when Homebrew is ready', status: 'queued' },
  { id: 'install-bun', label: 'Bun', message: 'Installing user-scoped runtime', status: 'queued' },
  { id: 'install-claude-code', label: 'Claude Code', message: 'Installing CLI', status: 'queued' },
  { id: 'install-codex', label: 'Codex CLI', message: 'Installing CLI', status: 'queued' },
  { id: 'install-gemini', label: 'Gemini CLI', message: 'Installing CLI', status: 'queued' },
]

export function requiredBootstrapJobs(jobs: BootstrapJobs): BootstrapJobView[] {
  const required = REQUIRED_JOBS.map((job) => jobs[job.id] ?? job)
  // Elsewhere than on a Mac, Homebrew is there only for Node.js.
  const hasNode = isCompleteBootstrapStatus(jobs['install-node']?.status ?? 'idle')
  return IS_MAC || !hasNode ? required : required.filter(({ id }) => id !== 'install-homebrew')
}

export function isCompleteBootstrapStatus(status: BootstrapJobView['status']): boolean {
  return status === 'succeeded' || status === 'skipped'
}

export function isActiveBootstrapStatus(status: BootstrapJobView['status']): boolean {
  return status === 'queued' || status === 'running' || status === 'waiting-for-user'
}

/** Terminal installs always can; the others only when they have failed, since they begin by themselves. */
export function canStartJob({ status, requiresTerminal }: BootstrapJobView): boolean {
  return requiresTerminal === true || status === 'failed'
}
