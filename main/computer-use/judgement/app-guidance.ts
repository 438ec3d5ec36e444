/** What a model should know of a kind of program when something went wrong in it. */
import { type AppFamily, appFamilyOf } from '../../../window-bridge/app-family.ts'
import type { CuaObservation } from '../observation/observation.ts'
import type { CuaFailureKind } from './step-outcome.ts'

/**
 * For each family, pairs of failure kinds and the advice for them. The pairs are searched from the
 * top and the first that holds the kind wins, so a kind that stood in two pairs of one family
 * would show only the upper text. Families and kinds may be left out: a browser has nothing for
 * `no_state_change`, for example, and then there is no advice. Parts of the editor texts are
 * matched word for word in judgement.test.ts, such as "trust, workspace" and "Command+P", so
 * rewording them means changing the test too.
 */
const GUIDANCE: Partial<Record<AppFamily, [kinds: CuaFailureKind[], text: string][]>> = {
  finder: [
    [
      ['file_picker', 'modal_blocking'],
      'In Finder sheets and open/save dialogs, prefer Tab or Shift+Tab to move focus, use Command+Shift+G to jump to a path, then press Enter to confirm.',
    ],
    [
      ['window_focus_lost', 'no_state_change'],
      'Finder often keeps the real work in a sheet or sibling window, so re-check the window list before clicking again.',
    ],
    [
      ['download_prompt'],
      'Finder save sheets usually expose the destination via keyboard navigation before they expose a stable click target.',
    ],
  ],
  browser: [
    [
      ['auth_wall', 'permission_prompt'],
      'In browsers, auth and permission prompts often live in browser chrome, popups, or sheets rather than inside the page DOM, so prefer window/tab inspection and keyboard navigation before retrying page clicks.',
    ],
    [
      ['download_prompt'],
      'Check the browser download shelf, tab-modal prompt, or save sheet before trying the page again.',
    ],
    [['modal_blocking'], 'Stay inside the blocking browser surface first instead of clicking the underlying page.'],
  ],
  terminal: [
    [
      ['no_state_change', 'target_unavailable'],
      'Terminal-style apps are keyboard-first, so re-focus the window, type the exact command, and press Enter instead of searching for new click targets.',
    ],
    [
      ['window_focus_lost'],
      'Terminal windows often look similar across monitors, so confirm the title and active tab before typing again.',
    ],
  ],
  system_settings: [
    [
      ['permission_prompt', 'target_unavailable', 'window_focus_lost'],
      'System Settings frequently opens nested panes and scroll containers, so re-focus the pane, use search or the sidebar when possible, and expect toggles to live inside grouped sections.',
    ],
    [
      ['no_state_change'],
      'System Settings often ignores imprecise clicks inside grouped sections, so prefer search, Tab navigation, arrow keys, and Space to toggle the focused control.',
    ],
    [
      ['modal_blocking'],
      'System Settings and macOS preference panes often raise confirmation sheets or admin-auth dialogs; resolve that blocking sheet before trying to reach the underlying toggle again.',
    ],
  ],
  editor: [
    [
      ['window_focus_lost'],
      'Editors often keep multiple similar windows open, so confirm the project or file title before typing or running commands.',
    ],
    [
      ['no_state_change'],
      'Editors usually respond more reliably to keyboard shortcuts, command palettes, and direct typing than repeated coordinate clicks.',
    ],
    [
      ['file_picker', 'modal_blocking'],
      'Editors frequently route open/save actions through native sheets or quick-open palettes, so try keyboard-first flows such as Command+P, Command+Shift+P, or direct path entry before more clicks.',
    ],
    [
      ['permission_prompt'],
      'Editors may surface trust, workspace, or file-access prompts as native dialogs; resolve the prompt before continuing with file or project actions.',
    ],
  ],
  communication: [
    [
      ['auth_wall', 'permission_prompt'],
      'Communication apps often open sign-in, SSO, or permissions in separate popups or modal sheets, so inspect windows first and re-focus the intended workspace before retrying the underlying channel or thread.',
    ],
    [
      ['window_focus_lost'],
      'Communication apps keep multiple workspaces, channels, and threads open at once, so confirm the active workspace/thread title before typing or sending anything.',
    ],
    [
      ['no_state_change'],
      'Message composers and search bars are keyboard-first in communication apps, so re-focus the intended composer, then type directly instead of repeating the same click.',
    ],
    [
      ['modal_blocking', 'file_picker'],
      'Attachment pickers, share sheets, and confirmation dialogs often take focus away from the message surface, so resolve the blocking popup first and only then return to the thread.',
    ],
  ],
}

/**
 * Gives null both for a family without an entry and for a kind that none of its pairs holds, so a
 * caller has to do without the text in either case. With `editor` and `file_picker`, the pairs for
 * `window_focus_lost` and `no_state_change` are passed over and the third one gives its text,
 * which it also gives for `modal_blocking`.
 */
export function appFamilyGuidance(family: AppFamily, kind: CuaFailureKind): string | null {
  return GUIDANCE[family]?.find(([kinds]) => kinds.includes(kind))?.[1] ?? null
}

/**
 * Finds the family by the name of one program, taken from the first source that has one. It needs
 * only two fields, so a whole observation will do as well as a small object.
 */
export function observedAppFamily({
  desktop,
  frontmostApp,
}: Pick<CuaObservation, 'desktop' | 'frontmostApp'>): AppFamily {
  // The owner of the active window comes first, then the program whose elements were read, then
  // the one reported as frontmost. With `||` an empty name is passed over like a missing one,
  // where `??` would stop at it. If the first two are both missing or empty, `frontmostApp` is
  // handed on as it is.
  return appFamilyOf(desktop.activeWindow?.ownerName || desktop.a11yAppName || frontmostApp)
}
