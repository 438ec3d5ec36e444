/** Which of the windows that were open at the start of a run was the one to work in. */
import type { TraceWindow } from '../../../window-bridge/automation-traces.ts'
import type { WorkspaceNode, WorkspaceRole, WorkspaceSnapshot } from '../observation/observation.ts'
import { buildWorkspaceSnapshot, nameInSummary } from '../observation/window-workspace.ts'

export type RunWorkspace = {
  primary: TraceWindow | null
  modal: TraceWindow | null
  attention: TraceWindow | null
  summary: string
  taskSummary: string
}

/** Of these windows only the names are known. */
export function describeRunWorkspace(active: TraceWindow, visible: TraceWindow[]): RunWorkspace {
  // Bounds, display and earlier observation go in as null, so the roles rest on the names alone.
  // The `!` is a promise to the type checker; nothing tests it at run time.
  const workspace = buildWorkspaceSnapshot({
    activeWindow: { ...active, bounds: null },
    visibleWindows: visible.map((window) => ({ ...window, bounds: null })),
    targetDisplay: null,
    previousObservation: null,
  })!
  const { primary, modal, attention } = nameWorkWindows(workspace)
  const { attentionReason, transition, taskSummary } = workspace
  // A window that was not found leaves null here, and the filter below drops it. With just a
  // primary window the text has three parts: primary, transition and task.
  const summary = [
    attention && `attention=${nameInSummary(attention)}(${attentionReason})`,
    primary && `primary=${nameInSummary(primary)}`,
    modal && `modal=${nameInSummary(modal)}`,
    `transition=${transition.kind}`,
    `task=${taskSummary}`,
  ]
  return { primary, modal, attention, summary: summary.filter(Boolean).join(' | '), taskSummary }
}

export function nameWorkWindows({ nodes, attentionWindowKey }: WorkspaceSnapshot) {
  const first = (role: WorkspaceRole) => nameWindow(nodes.find((node) => node.role === role))
  // Found by key and not by role, so this may be the same window as the primary or the modal one.
  const attention = nameWindow(nodes.find(({ key }) => key === attentionWindowKey))
  return { primary: first('primary'), modal: first('modal'), attention }
}

/**
 * Copies the two names alone, so a node's key and role don't get into the trace.
 */
function nameWindow(node: WorkspaceNode | undefined): TraceWindow | null {
  return node ? { ownerName: node.ownerName, title: node.title } : null
}
