/** What a model is told to do differently when a step has failed or changed nothing. */
import { oneLine } from '../../../window-bridge/one-line.ts'
import { wordForDesktop } from '../loop/desktop-wording.ts'
import type { CuaObservation } from '../observation/observation.ts'
import { appFamilyGuidance, observedAppFamily } from './app-guidance.ts'
import type { CuaFailureKind, StepOutcome } from './step-outcome.ts'

/**
 * Turns the judged outcome of a step into the text a model is told next, with two flags about how
 * the next observation is to be made. A table holds one entry for each kind of failure, with
 * variants for browsers and placeholders for names. The builder picks the variant from the
 * observation after the step, fills in the names of windows and programs, and then adds guidance
 * for the program's family where the entry asks for it. The flags come from the same entry, and
 * one of them also depends on the platform and on whether a browser is in front.
 */
type Advice = {
  message: string
  /** In its place where a page can be worked with. */
  inPage?: string
  /** In its place where a browser is in front. */
  inBrowser?: string
  /** Added when the task came from a window that is gone. */
  wayBack?: string
  /** With what holds for this kind of program. */
  isGuided?: boolean
  forceScreenshot?: boolean
  /** Outside browsers. The system's own dialogs of macOS can't be worked by their elements, those of Linux can. */
  distrustsTree?: 'always' | 'on macOS'
}

/**
 * The Record type demands an entry for each kind, so a new kind of failure does not compile until
 * it has its advice here. The placeholders that get filled are {anchor}, {app} and {origin};
 * another name in braces would reach the model as it stands. Keep {origin} to `wayBack`, because
 * that text is added only when an origin is known.
 */
const ADVICE: Record<CuaFailureKind, Advice> = {
  no_state_change: {
    inPage:
      'The page did not change after your last action. Do not repeat it. Use a different browser_* strategy first, then fall back to AX or coordinates only if the DOM path is unavailable.',
    message:
      'The UI did not change after your last action. Do not repeat it. Try a different element, a keyboard shortcut, a different interaction mode, or if the target may be on another monitor use list_displays and select_display first.',
    isGuided: true,
  },
  sparse_perception: {
    message:
      'Perception is sparse or unreliable. Request a screenshot and prefer a different strategy until structure returns.',
    forceScreenshot: true,
    distrustsTree: 'always',
  },
  app_switched: {
    message:
      'The frontmost app changed unexpectedly. Use list_windows and focus_window to switch back to "{app}" before continuing. If the work moved to another monitor, inspect displays with list_displays and pin the right one with select_display.',
    isGuided: true,
    forceScreenshot: true,
  },
  window_focus_lost: {
    message:
      'The active work is in another window or monitor. The task anchor appears to be {anchor}. Use list_windows to inspect the visible set, use focus_window to raise that target, and if monitor targeting is ambiguous use list_displays plus select_display before taking any more actions.',
    isGuided: true,
    forceScreenshot: true,
  },
  stale_target: {
    inPage:
      'The target went stale. Re-read the current DOM or browser elements and acquire a fresh selector before acting again. Do not reuse the previous element reference.',
    message:
      'The target went stale. Re-read the live accessibility tree and pick a fresh target instead of repeating the same action.',
    isGuided: true,
  },
  target_unavailable: {
    message:
      'The target is gone or invalid. Re-read the current state and choose a different reachable element. If the UI moved to another window, use list_windows and focus_window first. If it moved to another monitor, use list_displays and select_display.',
    isGuided: true,
  },
  auth_wall: {
    inBrowser:
      'The current page is asking for sign-in or verification. Stop trying to interact with underlying content. Complete the auth flow first, and if credentials or 2FA are required, wait for the user to supply them.',
    message:
      'This flow appears to require authentication or identity verification. Complete that gate before continuing with downstream actions.',
    wayBack: ' When the gate clears, return to {origin}.',
    isGuided: true,
    forceScreenshot: true,
  },
  modal_blocking: {
    inBrowser:
      'A modal or sheet is blocking the page. Interact with the blocking surface first. Use browser_* tools only inside the modal, or switch to keyboard/AX for native sheets.',
    message:
      'A modal or sheet is blocking the UI. Focus the modal first. Use list_windows and focus_window if needed, or list_displays and select_display if it opened on another monitor, then try Enter, Escape, Tab, or target buttons inside the blocking dialog before doing anything else.',
    isGuided: true,
    forceScreenshot: true,
  },
  permission_prompt: {
    message:
      'A permission prompt is active. Resolve it before proceeding. Use keyboard/AX rather than DOM if this is a native dialog, and be prepared to stop if the prompt requires explicit user approval.',
    wayBack: ' After granting or dismissing it, return to {origin}.',
    isGuided: true,
    forceScreenshot: true,
    distrustsTree: 'on macOS',
  },
  file_picker: {
    message:
      'A native file picker is open. Browser DOM tools will not help here. Use keyboard navigation, type the path directly if possible, or choose the file through the picker before resuming.',
    wayBack: ' After the picker closes, return to {origin}.',
    isGuided: true,
    forceScreenshot: true,
    distrustsTree: 'on macOS',
  },
  download_prompt: {
    message:
      'A download or save prompt is blocking the flow. Confirm, dismiss, or route the file to the intended destination first, then continue from the updated state.',
    wayBack: ' When the prompt clears, return to {origin}.',
    isGuided: true,
    forceScreenshot: true,
  },
  tool_error: {
    message: 'The last tool call failed directly. Change strategy instead of repeating the same call.',
  },
  unknown: {
    message: 'The last action failed verification. Re-observe the state and choose a different strategy.',
  },
}

export type SituationAdvice = {
  message: string
  /** The next observation must show the screen. */
  forceScreenshot: boolean
  /**
   * Stays false in browser mode, whatever the kind of failure.
   */
  switchToScreenshotOnlyMode: boolean
}

/**
 * The platform is a parameter with a default, so a caller can ask for the wording and flags of
 * either system without running on it.
 */
export function buildSituationAdvice(
  { kind, leftApp }: StepOutcome,
  after: CuaObservation,
  isMac = process.platform === 'darwin',
): SituationAdvice {
  const { mode, browser, frontmostApp, desktop } = after
  const { workspace, a11yAppName } = desktop
  const advice = ADVICE[kind]
  // The mode alone is enough for `inBrowser`, while `inPage` also needs a browser that is
  // available. A stale_target in browser mode without an available browser therefore gets the
  // general message about the accessibility tree.
  const isInBrowser = mode === 'browser'
  const message =
    (isInBrowser && (advice.inBrowser ?? (browser?.available ? advice.inPage : undefined))) || advice.message
  // With || an empty name is passed over just as null is, so the sentence never ends up with a gap
  // where the program should be.
  const app = frontmostApp || a11yAppName || 'the target app'
  const attention = workspace?.nodes.find(({ key }) => key === workspace.attentionWindowKey)
  // A window without an owner borrows the name of the frontmost program. If no window holds the
  // attention, the program alone is the anchor.
  const anchor = attention ? nameWindow(attention, frontmostApp || 'the target app') : app
  const origin = workspace?.taskOriginWindow && nameWindow(workspace.taskOriginWindow, 'the previous app')
  // After a switch the frontmost program is the new one, so `leftApp` has to win for {app}: the
  // model is to go back to the program it left. The origin gets a key only when there is one,
  // which is the same condition under which `wayBack` is added below, so the lookup finds a name
  // for each placeholder used.
  const names: Record<string, string> = { anchor, app: oneLine(leftApp ?? app), ...(origin && { origin }) }
  // All names go in during one pass and through a function. A window title that contains "{app}"
  // is therefore not filled in again, and a "$&" in a title stays plain text instead of being read
  // as a replacement pattern.
  const told = (origin && advice.wayBack ? message + advice.wayBack : message).replace(
    /\{(anchor|app|origin)\}/g,
    (_, name: string) => names[name]!,
  )
  // Entries without `isGuided`, such as tool_error, skip the lookup and keep their bare message.
  // The guidance is joined on after the names are filled in, so placeholders in it would not be
  // replaced.
  const guidance = advice.isGuided && appFamilyGuidance(observedAppFamily(after), kind)
  // Outside a browser, file_picker gives true on macOS and false on Linux, while sparse_perception
  // gives true on both.
  const distrustsTree = advice.distrustsTree === 'always' || (isMac && advice.distrustsTree === 'on macOS')
  return {
    message: guidance ? `${told} ${wordForDesktop(guidance, isMac)}` : told,
    forceScreenshot: advice.forceScreenshot === true,
    switchToScreenshotOnlyMode: distrustsTree && !isInBrowser,
  }
}

function nameWindow({ ownerName, title }: { ownerName: string | null; title: string | null }, unnamed: string): string {
  return oneLine(`${ownerName || unnamed}${title ? ` (${title})` : ''}`)
}
