/** The browsers that agents drive, and the way into the user's own Chrome. */
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import type { AgentBrowsing } from '../agents/runtime/run/agent-parts.ts'
import type { Attempt } from '../app/attempt.ts'
import { notBuiltYet } from '../not-built-yet.ts'

export interface EmbeddedBrowserManager extends AgentBrowsing {
  setMainWindow(window: AppWindow | null): void
  setOrgResolver(resolve: (agentId: string) => string | null): void
  startHttpService(): Promise<{ port: number }>
  destroyAll(): void
}

type Dependencies = { getAgentOrg: (agentId: string) => string | null; attempt: Attempt }

export function createBrowserServices({ getAgentOrg, attempt }: Dependencies) {
  const embeddedBrowserManager = notBuiltYet<EmbeddedBrowserManager>('embeddedBrowserManager')
  attempt('[browser] not wired', () => embeddedBrowserManager.setOrgResolver(getAgentOrg))
  return {
    embeddedBrowserManager,
  }
}
