/** Whether the actions of a turn have changed anything that can be seen. */
import type { CuaAction, CuaActionType } from '../actions/cua-action.ts'
import type { CuaObservation, ObservationFingerprint } from '../observation/observation.ts'

const CHANGING_ACTIONS: CuaActionType[] = [
  'focus_window',
  'click',
  'double_click',
  'right_click',
  'type',
  'key',
  'key_combo',
  'drag',
  'scroll',
  'browser_open',
  'browser_click',
  'browser_type',
  'browser_scroll',
  'browser_navigate',
]

/** By what is compared for them. */
const SIGNALS = {
  frontmost_app: 'frontmostApp',
  display_id: 'displayId',
  a11y_tree: 'a11yTreeHash',
  window_owner: 'windowOwner',
  window_title: 'windowTitle',
  window_bounds: 'windowBoundsHash',
  window_stack: 'windowStackHash',
  window_workspace: 'workspaceHash',
  attention_window: 'attentionWindowKey',
  task_origin: 'taskOriginKey',
  workspace_task: 'workspaceTaskHash',
  window_transition: 'workspaceTransitionKind',
  browser_url: 'browserUrl',
  browser_title: 'browserTitle',
  browser_dom: 'browserDomHash',
  screenshot: 'screenshotHash',
} satisfies Record<string, keyof ObservationFingerprint>
type Signal = keyof typeof SIGNALS
/** These follow from the windows, and from what was there a turn before: that fades also when nothing happens. */
const DERIVED_SIGNALS: Signal[] = ['window_workspace', 'attention_window', 'task_origin', 'workspace_task']
const WINDOW_SIGNALS: Signal[] = ['display_id', 'window_owner', 'window_title', 'window_bounds', 'window_stack']
const STRONG_SIGNALS: Signal[] = [
  'browser_url',
  'browser_dom',
  'a11y_tree',
  'frontmost_app',
  'window_owner',
  'window_title',
  'window_workspace',
  'attention_window',
  'task_origin',
  'workspace_task',
  'window_transition',
]

export type StateVerification = {
  verified: boolean
  confidence: 'low' | 'medium' | 'high'
  reasons: string[]
  changedSignals: string[]
}

type JudgedAction = Pick<CuaAction, 'type' | 'keys' | 'windowId'>
type Turn = { before: CuaObservation; after: CuaObservation; actions: JudgedAction[] }

/** What these move is often told by no element, such as the rows of a spreadsheet. */
export function isSeenInPictures(actions: Pick<CuaAction, 'type'>[]): boolean {
  return actions.some(({ type }) => type === 'scroll' || type === 'drag')
}

export function verifyStateChange({ before, after, actions }: Turn): StateVerification {
  const { screenshotDataUrl, isScreenshotNew } = before.desktop
  const isUnknown = screenshotDataUrl && !isScreenshotNew && isSeenInPictures(actions)
  if (isUnknown || !actions.some((action) => changesScreen(action, before))) {
    const reasons = ['No visible-state verification required for this action set.']
    return { verified: true, confidence: 'low', reasons, changedSignals: [] }
  }
  const differing = (Object.keys(SIGNALS) as Signal[]).filter((signal) => hasChanged(signal, before, after))
  const hasOtherWindows = differing.some((signal) => WINDOW_SIGNALS.includes(signal))
  const changedSignals = differing.filter((signal) => hasOtherWindows || !DERIVED_SIGNALS.includes(signal))
  if (changedSignals.length === 0) {
    const reasons = ['No observable state change detected after a mutating action.']
    return { verified: false, confidence: 'high', reasons, changedSignals }
  }
  const isStrong = changedSignals.some((signal) => STRONG_SIGNALS.includes(signal))
  const kind = isStrong ? 'strong state' : 'weaker visual-only state'
  const reasons = [`Observed ${kind} changes: ${changedSignals.join(', ')}.`]
  return { verified: true, confidence: isStrong ? 'high' : 'medium', reasons, changedSignals }
}

/** Copying and selecting all change nothing that the elements tell, nor does choosing the window that is in front already. */
function changesScreen({ type, keys, windowId }: JudgedAction, { desktop }: CuaObservation): boolean {
  if (windowId !== undefined && windowId === desktop.activeWindow?.id) return false
  return CHANGING_ACTIONS.includes(type) && !/^(?:cmd|ctrl)\+[ac]$/.test(keys?.join('+') ?? '')
}

function hasChanged(signal: Signal, before: CuaObservation, after: CuaObservation): boolean {
  const now = after.fingerprint[SIGNALS[signal]]
  // An older picture also differs by what the turns since then have changed. That of a page is always new.
  const { screenshotDataUrl, isScreenshotNew } = before.desktop
  if (signal === 'screenshot' && screenshotDataUrl && !isScreenshotNew) return false
  if (signal === 'window_transition') return now !== null && now !== 'stable' && now !== 'initial'
  // The hash knows the elements only, and a form that is filled in keeps them.
  const hasNewText = signal === 'a11y_tree' && before.desktop.a11yText !== after.desktop.a11yText
  return hasNewText || now !== before.fingerprint[SIGNALS[signal]]
}
