/** How the user stops what works with their mouse and keyboard, and what keeps it within bounds. */
import { isText } from '../../../window-bridge/shapes.ts'

export interface AutomationSafety {
  /** Answers the function that takes it off the list again. */
  registerActiveAutomation(controller: AbortController, label: string): () => void
  /** Resolves when the user's Escape is heard, or can't be; after 5 s at the latest. Answers whether it is heard. */
  startEscapeMonitor(controller: AbortController): Promise<boolean>
  stopEscapeMonitor(): void
  /** Answers how many it has stopped. */
  stopAllAutomation(reason: string): number
  /** The next Escape is pressed by the automation itself. */
  notifyExpectedEscape(): void
  startSleepGuard(): void
  stopSleepGuard(): void
  hasScreenRecordingPermission(): Promise<boolean>
  hasAccessibilityPermission(): Promise<boolean>
  /** Why this desktop can't be controlled whatever is permitted, such as a session of Wayland; null when it can. */
  findMissingDesktop(): Promise<string | null>
  checkAppAllowlist(
    allowedApps: string[] | undefined,
    toolName: string,
    frontmostApp?: string,
    targetApp?: string,
  ): Promise<{ allowed: boolean; app?: string; reason?: string }>
}

/** Who gave the task must not begin it anew when the user has stopped it. */
export function describeCancelled({ reason }: AbortSignal): string {
  return isText(reason) ? `Cancelled. ${reason}.` : 'Cancelled.'
}
