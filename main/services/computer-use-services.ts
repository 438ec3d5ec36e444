/** Control of the programs on the user's screen. */

import type { AppWindow } from '../../desktop/desktop-shell.ts'
import type { EventOfType, NormalizedEvent } from '../../window-bridge/chat.ts'
import type { ComputerUsePermissionEvent, ComputerUseStatus } from '../../window-bridge/computer-use.ts'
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
  /** The program that prints what the front window shows; null while it is not there. */
  getAccessibilityReader(): string | null
  /** The windows of other programs, the front one first. */
  listWindows(exceptOwnerPID: number): Promise<OpenWindow[]>
  bringProcessToFront(pid: number): Promise<void>
  setComputerUseOverlayWindow(window: AppWindow | null): void
}

export interface ComputerUseDispatcher {
  dispatch(task: string, options: { returnScreenshot: unknown; timeoutMs: unknown }): Promise<object>
  status(): ComputerUseStatus
  abortCurrent(): boolean
  shutdown(): Promise<void>
  on(run: (event: unknown) => void): void
}

/** What was learnt of each program while controlling it. */
export interface AppPatternMemory {
  /** Empty while nothing is known. */
  buildMemoryBlock(limit: number): string
}

/** Where a run found the desktop. */
export type AutomationPlace = {
  frontmostApp: string | null
  browserTabId: string | null
  displayId: number | null
  displayOrigin: { x: number; y: number } | null
  displaySize: { width: number; height: number } | null
  windowOwner: string | null
  windowTitle: string | null
  visibleWindows: { ownerName: string | null; title: string | null }[]
}

/** What a run was asked to do with the desktop or a browser. */
export type AutomationTraceRequest = Partial<AutomationPlace> & {
  source: 'control_screen' | 'control_browser'
  instruction: string
  model: string
  assistantMode: string
  requestId?: string
  ownerKind?: string
  agentId?: string
  agentName?: string
  tabId?: string
}

export type AutomationRunner = 'claude_code' | 'codex' | 'gemini_cli'

export interface AutomationTraces {
  /** Looks at the desktop now. The hints stand in for what cannot be seen. */
  buildAutomationTraceContext(
    source: AutomationTraceRequest['source'],
    hints: Partial<AutomationPlace>,
  ): Promise<AutomationPlace>
  /** Notes a run of a coding CLI from its events. */
  begin(request: AutomationTraceRequest, runner: AutomationRunner): AutomationRecording
  /** Keeps a run that was noted by whoever did it. */
  save(run: AutomationRun, labels: AutomationLabels): { id: string; path: string }
}

export type AutomationRun = {
  success: boolean
  summary: string
  steps: object[]
  interactionTrace: object[]
  metrics: Record<string, number | Record<string, number>>
}

export type AutomationLabels = AutomationTraceRequest & { runner: string; plannerModel: string; maxSteps: number }

export interface AutomationRecording {
  record(event: NormalizedEvent): void
  /** While nothing of what was recorded was a step. */
  readonly isEmpty: boolean
  /** Once, at the end of the run. */
  save(result: string): EventOfType<'automation_trace'>
}

export function createComputerUseServices() {
  return {
    computerUse: notBuiltYet<ComputerUse>('computerUse'),
    appPatternMemory: notBuiltYet<AppPatternMemory>('appPatternMemory'),
    automationTraces: notBuiltYet<AutomationTraces>('automationTraces'),
  }
}
