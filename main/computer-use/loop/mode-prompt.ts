/** What opens each observation: how the model perceives the desktop at this moment, and what follows from it. */
import { wordForDesktop } from './desktop-wording.ts'

/**
 * Says "may be present", because the caller's flag tells of a browser and not of a snapshot that
 * has arrived.
 */
const BROWSER_AUGMENTED_MODE =
  'CURRENT MODE: Browser-augmented. A Browser DOM Snapshot may be present alongside the accessibility tree. When it is available, prefer browser_read, browser_elements, browser_click, browser_type, and browser_navigate for page content. Use accessibility actions for browser chrome, native sheets, downloads, and file pickers.'

const DISPLAY_CONTROL_NOTE =
  'DISPLAY CONTROL: When multiple monitors exist and the target work is not on the currently inferred display, use list_displays to inspect them and select_display(display_id) to pin subsequent coordinate tools and screenshots to the correct display. Use select_display("auto") to return to automatic targeting.'

const WINDOW_CONTROL_NOTE =
  'WINDOW CONTROL: Observations may include multiple visible windows. Use list_windows to refresh the current window set. Use focus_window before acting if the target work is in another window or on another monitor.'

const ACCESSIBILITY_FIRST_MODE =
  'CURRENT MODE: Accessibility-first. The accessibility tree is your PRIMARY perception. Use element IDs for all interactions. Only call request_screenshot when the tree is too sparse (<5 elements) or you need visual context (colors, images, layout).'

/**
 * Has to contradict ACCESSIBILITY_FIRST_MODE on element ids: earlier turns of the conversation may
 * still hold that text, and ids along with it.
 */
const SCREENSHOT_ONLY_MODE =
  'CURRENT MODE: Screenshot-only. The accessibility tree is unreliable in the current context — elements are not resolving correctly. Use click_coordinate based on what you see in the screenshot. Use press_key for keyboard shortcuts. Do NOT use click_element or type_text with element IDs.'

/**
 * Written for macOS and reworded by wordForDesktop for other systems. The tests look for its
 * opening words, "DIALOG DETECTED".
 */
const DIALOG_DETECTED_NOTE = `DIALOG DETECTED: The current UI contains a dialog or sheet. Dialog buttons (Save, Replace, Cancel, OK, Don't Save) often DON'T respond to coordinate clicks on macOS. ALWAYS use keyboard shortcuts instead:
- Enter or Return = click the DEFAULT (blue/highlighted) button (Save, Replace, OK)
- Escape = Cancel
- Cmd+D = Don't Save (in save confirmation dialogs)
- Tab = move between fields
Do NOT try to click dialog buttons with click_element or click_coordinate — use press_key('enter') or press_key('escape').`

/** No "Replace", which stands in the tool bar of many an editor: a model would press Enter into the user's text. */
const DIALOG_SIGNS = /AXSheet|AXDialog|already exists|Don't Save/i

/**
 * `treeText` is searched for signs of a dialog and is not itself part of the answer. `isMac` can
 * be passed in so that both wordings can be had on one machine.
 */
export function buildModePrompt(
  isScreenshotOnly: boolean,
  treeText: string,
  hasBrowser = false,
  isMac = process.platform === 'darwin',
): string {
  // Conditions that don't hold leave `false` in the list, which the filter below drops. Exactly
  // one of the two perception modes is in it. With (true, 'AXSheet') three texts remain: displays,
  // windows, screenshot-only. With (false, 'AXDialog', true) all five do. The dialog note is held
  // back in screenshot-only mode, where the tree that it would be based on isn't trusted.
  const texts = [
    hasBrowser && BROWSER_AUGMENTED_MODE,
    DISPLAY_CONTROL_NOTE,
    WINDOW_CONTROL_NOTE,
    isScreenshotOnly ? SCREENSHOT_ONLY_MODE : ACCESSIBILITY_FIRST_MODE,
    !isScreenshotOnly && DIALOG_SIGNS.test(treeText) && DIALOG_DETECTED_NOTE,
  ]
  // Worded after joining, so that a note added to the list is covered without further ado.
  return wordForDesktop(texts.filter(Boolean).join('\n\n'), isMac)
}
