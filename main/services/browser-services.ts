/** The browsers that agents drive, and the way into the user's own Chrome. */
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import type { ChromeBridgeStatus } from '../../window-bridge/browser.ts'
import type { AgentBrowsing } from '../agents/runtime/run/agent-parts.ts'
import type { Attempt } from '../app/attempt.ts'
import { notBuiltYet } from '../not-built-yet.ts'

export interface ChromeExtensionBridge {
  start(): void
  stop(): void
  setStatusChangeCallback(run: (status: ChromeBridgeStatus) => void): void
  getStatus(): ChromeBridgeStatus
  /** False when the extension did not connect again in time. */
  restart(longestWaitMs: number): Promise<boolean>
}

export interface BrowserExtensionFiles {
  /** Answers the folder that holds the extension. */
  copyExtensionBundle(): string
  /** Copies the extension only when it is not there yet. */
  getExtensionBundleInfo(): { bundlePath: string; extensionId: string }
  installNativeHostManifests(): void
}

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
    chromeExtensionBridge: notBuiltYet<ChromeExtensionBridge>('chromeExtensionBridge'),
    browserExtensionFiles: notBuiltYet<BrowserExtensionFiles>('browserExtensionFiles'),
  }
}
