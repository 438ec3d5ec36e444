/** What a run works with. */
import type { ExecuteTieredAction } from '../actions/cua-action.ts'
import type { DesktopApps, DesktopWindows } from '../desktop/desktop.ts'
import type { AccessibilityReader, AxBridge } from '../desktop/elements.ts'
import type { TurnObserver } from '../observation/turn-observer.ts'
import type { AutomationSafety } from '../safety/automation-safety.ts'
import type { CuaStepRecord } from './cua-session.ts'
import type { LoopModels } from './loop-models.ts'
import type { CuaModel } from './model-answer.ts'

export type LoopServices = {
  apps: DesktopApps
  windows: DesktopWindows
  reader: AccessibilityReader
  bridge: AxBridge
  safety: Pick<AutomationSafety, 'checkAppAllowlist'>
  executeTieredAction: ExecuteTieredAction
  observer: TurnObserver
  model: CuaModel
  models: LoopModels
  allowedApps: string[] | undefined
  isMac: boolean
  /** Aborts when the user stops the run. */
  signal: AbortSignal
  onScreenshot?: (dataUrl: string, stepNumber: number) => void
  onStep?: (step: CuaStepRecord) => void
  log: (message: string) => void
}
