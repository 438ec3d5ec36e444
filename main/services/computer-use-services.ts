/** Control of the programs on the user's screen. */
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import type { OpenWindow } from '../../window-bridge/prompt-context.ts'
import { notBuiltYet } from '../not-built-yet.ts'

export interface ComputerUse {
  /**
   * Drives Claude Code in a terminal of its own, null when it is not installed. Each session works in the folder that
   * belongs to the mounted account by then, and creates it. The permission events come from the menus that it shows while
   * it runs.
   */
  createDispatcher(options: {
    locateSessionFolder(): string
    onPermissionEvent(event: ComputerUsePermissionEvent): void
  }): ComputerUseDispatcher | null
  /** The one that was created; null when there is none. */
  getComputerUseDispatcher(): ComputerUseDispatcher | null
  /** Answers how many it has stopped. */
  stopAllAutomation(reason: string): number
  captureScreenshot(): Promise<string>
  /** The windows of other programs, the front one first. */
  listWindows(exceptOwnerPID: number): Promise<OpenWindow[]>
  bringProcessToFront(pid: number): Promise<void>
  setComputerUseOverlayWindow(window: AppWindow | null): void
}

export type ComputerUsePermissionEvent =
  | { type: 'permission-needed'; missing: string[] }
  | { type: 'permission-granted-and-retried' }
  | { type: 'per-task-approval-confirmed' }
  | { type: 'permission-blocked'; reason: string }

export interface ComputerUseDispatcher {
  dispatch(task: string, options: { returnScreenshot: unknown; timeoutMs: unknown }): Promise<object>
  status(): object
  abortCurrent(): boolean
  shutdown(): Promise<void>
  on(run: (event: unknown) => void): void
}

export function createComputerUseServices() {
  return { computerUse: notBuiltYet<ComputerUse>('computerUse') }
}
