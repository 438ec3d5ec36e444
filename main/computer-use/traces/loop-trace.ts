/** The steps of a run on the desktop, for its record and for the model that goes on with it. */
import type { InteractionTraceEntry } from '../../../window-bridge/automation-traces.ts'
import type { CuaAction } from '../actions/cua-action.ts'
import { observedAppFamily } from '../judgement/app-guidance.ts'
import type { CuaFailureKind } from '../judgement/step-outcome.ts'
import type { StateVerification } from '../judgement/verify-state-change.ts'
import type { CuaObservation } from '../observation/observation.ts'
import { nameInSummary } from '../observation/window-workspace.ts'
import { nameWorkWindows } from './run-workspace.ts'

const WINDOWS_NAMED = 5

type Step = {
  stepNumber: number
  /** What the model saw when it chose the actions. */
  before: CuaObservation
  actions: CuaAction[]
  verification: Pick<StateVerification, 'verified' | 'changedSignals'>
  failureKind: CuaFailureKind | undefined
}

export function buildInteractionTraceEntry(step: Step): InteractionTraceEntry {
  const { stepNumber, before, actions, verification, failureKind } = step
  const { mode, frontmostApp, targetDisplay: display, desktop, fingerprint } = before
  const { a11yAppName, activeWindow, visibleWindows, workspace } = desktop
  const windows = workspace ? nameWorkWindows(workspace) : { primary: null, modal: null, attention: null }
  const origin = workspace?.taskOriginWindow
  return {
    stepNumber,
    timestamp: Date.now(),
    mode,
    frontmostApp: frontmostApp || a11yAppName,
    appFamily: observedAppFamily(before),
    displayId: display?.id ?? null,
    displayOrigin: display && { x: display.originX, y: display.originY },
    displaySize: display && { width: display.width, height: display.height },
    windowOwner: activeWindow?.ownerName ?? null,
    windowTitle: activeWindow?.title ?? null,
    ...(fingerprint.windowStackHash && { windowStackHash: fingerprint.windowStackHash }),
    visibleWindows: visibleWindows.slice(0, WINDOWS_NAMED).map(({ ownerName, title }) => ({ ownerName, title })),
    workspaceSummary: workspace && summarizeWindows(windows, workspace.transition.kind),
    workspaceTaskSummary: workspace?.taskSummary ?? null,
    workspaceTransitionKind: workspace?.transition.kind ?? null,
    primaryWindow: windows.primary,
    modalWindow: windows.modal,
    attentionWindow: windows.attention,
    taskOriginWindow: origin ? { ownerName: origin.ownerName, title: origin.title } : null,
    taskFlowKind: workspace?.taskFlowKind ?? null,
    actions,
    verified: verification.verified,
    changedSignals: verification.changedSignals,
    ...(failureKind && { failureKind }),
  }
}

function summarizeWindows(windows: ReturnType<typeof nameWorkWindows>, transition: string): string {
  const named = (['attention', 'primary', 'modal'] as const).flatMap((role) => {
    const window = windows[role]
    return window ? `${role}=${nameInSummary(window)}` : []
  })
  return [...named, `transition=${transition}`].join(' | ')
}

/** For the model: what its last steps have come to. */
export function summarizeRecentTrace(
  entries: Pick<InteractionTraceEntry, 'stepNumber' | 'actions' | 'verified' | 'changedSignals' | 'failureKind'>[],
  count = 5,
): string {
  const lines = entries.slice(-count).map(({ stepNumber, actions, verified, changedSignals, failureKind }) => {
    const outcome = verified ? `verified via ${changedSignals.join(', ') || 'no explicit signal'}` : 'unverified'
    const failure = failureKind ? ` (${failureKind})` : ''
    return `${stepNumber}. ${actions.map(({ type }) => type).join(', ')} — ${outcome}${failure}`
  })
  return lines.join('\n')
}
