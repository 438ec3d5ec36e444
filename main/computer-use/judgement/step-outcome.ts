/** Why a step has failed, or changed nothing. */
import { oneLine } from '../../../window-bridge/one-line.ts'
import type { CuaAction } from '../actions/cua-action.ts'
import type { CuaObservation } from '../observation/observation.ts'
import { findBlockingSurfaces } from './blocking-surfaces.ts'
import type { StateVerification } from './verify-state-change.ts'

/**
 * Sorts a step into one kind of failure by running a fixed series of tests and returning at the
 * first that fits. Signs of a stale element in the error text come first, then surfaces that block
 * the work, lost focus, unusable targets, a switch of program and poor perception. What remains is
 * told by the raw error or by the verification. The order carries meaning, because several tests
 * can fit the same step and only the first is reported.
 */
const MIN_ELEMENTS = 5

/**
 * The names stand in the order in which they are tested. A name added here also needs an entry in
 * the table of advice.
 */
export type CuaFailureKind =
  | 'stale_target'
  | 'file_picker'
  | 'download_prompt'
  | 'permission_prompt'
  | 'auth_wall'
  | 'modal_blocking'
  | 'window_focus_lost'
  | 'target_unavailable'
  | 'app_switched'
  | 'sparse_perception'
  | 'tool_error'
  | 'unknown'
  | 'no_state_change'

export type StepOutcome = {
  kind: CuaFailureKind
  summary: string
  /** The application that was in front before another one came. */
  leftApp?: string
}

type JudgedStep = {
  before: CuaObservation
  after: CuaObservation
  actions: Pick<CuaAction, 'type'>[]
  verification: StateVerification
  stepError: string | undefined
}

/** The first that applies counts. */
export function classifyStepOutcome(step: JudgedStep): StepOutcome {
  const { before, after, verification, stepError = '' } = step
  // The patterns below are in lower case, so they are tried on this copy. The text as it came is
  // kept for the summary of tool_error.
  const error = stepError.toLowerCase()
  const outcome = (kind: CuaFailureKind, summary: string) => ({ kind, summary })
  // Comes before the search for dialogs: "stale: it is no longer shown" is reported as
  // stale_target even if a dialog is open as well.
  if (/stale|detached|no longer attached|context lost/.test(error)) {
    return outcome('stale_target', 'The previously selected element became stale after the UI changed.')
  }
  const surfaces = findBlockingSurfaces(after)
  if (surfaces.filePicker) return outcome('file_picker', 'A native open/save/file picker dialog is active.')
  if (surfaces.downloadPrompt) {
    return outcome('download_prompt', 'A download or save prompt is blocking the page flow.')
  }
  // The error text counts as much as a visible prompt. As this stands before the sign-in test,
  // "access denied" on a login page becomes permission_prompt and not auth_wall.
  if (surfaces.permissionPrompt || /permission|not authorized|access denied|denied by system|privacy/.test(error)) {
    return outcome('permission_prompt', 'A browser or system permission prompt is blocking progress.')
  }
  if (surfaces.authWall) {
    const summary = 'The current state appears to require sign-in, verification, or re-authentication.'
    return outcome('auth_wall', summary)
  }
  if (surfaces.dialog || hasModalWindow(before, after)) {
    return outcome('modal_blocking', 'A modal, sheet, or dialog is blocking the underlying UI.')
  }
  // Has to stay ahead of the "not found" test. A `focus_window` that failed with "not found" is
  // thus told as lost focus, and not as a missing target.
  const lostFocus = describeLostFocus(step)
  if (lostFocus) return outcome('window_focus_lost', lostFocus)
  if (/not found|disabled|invalid|no bbox|no longer available/.test(error)) {
    const summary = 'The selected target disappeared, was invalid, or could not be interacted with.'
    return outcome('target_unavailable', summary)
  }
  // The owner of the active window is compared only when the frontmost program shows no switch, so
  // a change in both is told once, by the frontmost one.
  const switched =
    judgeSwitch('Frontmost app changed', before.frontmostApp, after.frontmostApp) ??
    judgeSwitch('Active window switched', ownerOf(before), ownerOf(after))
  if (switched) return switched
  // Four elements are too few and five are enough, provided that the tree could be parsed.
  if (after.desktop.a11yNodeCount < MIN_ELEMENTS || !after.desktop.a11yParseOk) {
    return outcome('sparse_perception', 'Perception is sparse or unreliable, so semantic targeting is weak.')
  }
  if (stepError) return outcome('tool_error', stepError)
  // Reached without an error and with a change that was verified, so no reason is left to name.
  if (verification.verified) return outcome('unknown', 'The action failed verification for an unknown reason.')
  return outcome('no_state_change', verification.reasons[0] ?? 'No visible state change was detected.')
}

function hasModalWindow(before: CuaObservation, after: CuaObservation): boolean {
  const { workspace, visibleWindows } = after.desktop
  if (workspace?.modalWindowKey) return true
  // Without a modal key, three signs must agree: another stack of windows, a transition that says
  // a modal opened, and more than one visible window.
  const hasNewStack = before.fingerprint.windowStackHash !== after.fingerprint.windowStackHash
  return hasNewStack && workspace?.transition.kind === 'modal_opened' && visibleWindows.length > 1
}

/** null when the work is still where it was. */
function describeLostFocus({ before, after, actions, verification }: JudgedStep): string | null {
  if (actions.some(({ type }) => type === 'focus_window')) {
    return 'The requested window or monitor did not become active.'
  }
  // A verified change means the step had its effect, so a window that moved along with it is not
  // held against it.
  if (verification.verified || !hasMovedWithinApp(before, after)) return null
  const { workspace } = after.desktop
  const attention = workspace?.nodes.find(({ key }) => key === workspace.attentionWindowKey)
  if (!attention) return 'The active work appears to have shifted to another window or monitor.'
  const title = attention.title ? ` (${attention.title})` : ''
  return oneLine(`Task focus drifted away from ${attention.ownerName || 'the target app'}${title}.`)
}

function hasMovedWithinApp(before: CuaObservation, after: CuaObservation): boolean {
  // Two unknown names do not count as the same program. If neither the owner nor the frontmost
  // program can be matched, this is no move within a program, and the test for a switch decides
  // later.
  const isSameApp = isSame(appOf(before), appOf(after))
  if (!isSameApp && !isSame(before.frontmostApp, after.frontmostApp)) return false
  const { workspace, activeWindow } = after.desktop
  const title = activeWindow?.title
  // One sign is enough. If the owner stays "Mail" and the title goes from "Inbox" to "Draft", the
  // work has moved. Without a workspace both keys of the last comparison are undefined, and it
  // adds nothing.
  return (
    before.fingerprint.displayId !== after.fingerprint.displayId ||
    before.fingerprint.windowStackHash !== after.fingerprint.windowStackHash ||
    workspace?.transition.kind === 'window_switched' ||
    (isSameApp && !!title && title !== before.desktop.activeWindow?.title) ||
    workspace?.attentionWindowKey !== workspace?.activeKey
  )
}

function judgeSwitch(what: string, from: string | null, to: string | null): StepOutcome | null {
  // A name missing on either side proves no switch, so an observation without one can't cause a
  // false report.
  if (!from || !to || from === to) return null
  return { kind: 'app_switched', summary: oneLine(`${what} from "${from}" to "${to}".`), leftApp: from }
}

/**
 * An empty owner becomes null here, so that the ?? in `appOf` goes on to the frontmost program.
 */
const ownerOf = ({ desktop }: CuaObservation) => desktop.activeWindow?.ownerName || null
const appOf = (observation: CuaObservation) => ownerOf(observation) ?? observation.frontmostApp
const isSame = (one: string | null, other: string | null) => !!one && one === other
