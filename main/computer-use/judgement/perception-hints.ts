/** By which means a model had better reach its target, the best one first. */
import { oneLine } from '../../../window-bridge/one-line.ts'
import type { CuaObservation, WorkspaceSnapshot } from '../observation/observation.ts'

/**
 * Ranks the ways in which a target can be reached for the observed desktop, and renders that
 * ranking as numbered text. One of two constant lists is the base, picked by whether a browser
 * page can be worked with. An entry about windows goes in front of it when there are several
 * windows, a modal one or a recent transition. The text is built from that same ranking, so its
 * numbers follow the order of the array.
 */
export type PerceptionHint = {
  kind: 'window_control' | 'browser_dom' | 'a11y' | 'coordinates' | 'pixels'
  reason: string
}

const IN_PAGES: PerceptionHint[] = [
  {
    kind: 'browser_dom',
    reason: 'Browser DOM is available, so page actions can use semantic selectors and navigation.',
  },
  { kind: 'a11y', reason: 'Use AX for browser chrome, native sheets, file pickers, and non-DOM controls.' },
  { kind: 'coordinates', reason: 'Fallback only when DOM and AX cannot reach the target.' },
  { kind: 'pixels', reason: 'Last resort for visually ambiguous targets after verification.' },
]
const ON_DESKTOP: PerceptionHint[] = [
  { kind: 'a11y', reason: 'Desktop actions should use the accessibility tree first.' },
  { kind: 'coordinates', reason: 'Fallback when AX cannot resolve or press the target.' },
  { kind: 'pixels', reason: 'Use only when structure is missing and screenshots are required.' },
]

export function buildPerceptionHints({ mode, browser, desktop }: CuaObservation): PerceptionHint[] {
  const { workspace, visibleWindows } = desktop
  const hints = mode === 'browser' && browser?.available ? IN_PAGES : ON_DESKTOP
  // Once there is a workspace its nodes alone are counted, even when there are none. The visible
  // windows stand in only when it is null.
  const hasSeveralWindows = (workspace?.nodes ?? visibleWindows).length > 1
  const hasMoved = workspace !== null && !['stable', 'initial'].includes(workspace.transition.kind)
  // Here the constant array itself is returned, not a copy, so a caller that sorts it or adds to
  // it would change the hints of later calls.
  if (!hasSeveralWindows && !workspace?.modalWindowKey && !hasMoved) return hints
  return [{ kind: 'window_control', reason: adviseOnWindows(workspace) }, ...hints]
}

export function buildActionLadder(observation: CuaObservation): string {
  // On a desktop with two windows this gives 1. window_control, 2. a11y, 3. coordinates, 4.
  // pixels. With a single stable window a11y moves up to 1.
  const steps = buildPerceptionHints(observation).map(({ kind, reason }, at) => `${at + 1}. ${kind}: ${reason}`)
  return ['## Action Ladder', ...steps].join('\n')
}

function adviseOnWindows(workspace: WorkspaceSnapshot | null): string {
  if (workspace?.modalWindowKey) {
    return 'A modal or secondary window is present, so inspect the workspace with list_windows and focus the correct surface before acting.'
  }
  const attention = workspace?.nodes.find(({ key }) => key === workspace.attentionWindowKey)
  // When the window that holds the attention is also the active one, naming it would help nobody,
  // so the general sentence below is used.
  if (attention && attention.key !== workspace?.activeKey) {
    const name = oneLine(`${attention.ownerName || 'the target app'} — ${attention.title || '[untitled]'}`)
    return `The task anchor appears to be ${name}, not the active window. Re-check the workspace with list_windows and focus that target before acting.`
  }
  return 'Multiple visible windows or a recent window transition exist, so re-check them with list_windows and focus the correct one before acting.'
}
