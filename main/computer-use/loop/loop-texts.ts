/** What a model is told between two looks at the screen. */
import type { AccessibilityReading } from '../desktop/elements.ts'
import { shortenTree } from '../observation/told-elements.ts'
import { wordForDesktop } from './desktop-wording.ts'

/**
 * For a model that claims to be finished in words before it has acted. It names the tools
 * outright, so that the next answer is a call and not another sentence.
 */
export const TALKED_WITHOUT_ACTING =
  'REJECTED: You have not performed any actions yet. Do NOT say "Done" — you must actually use tools (click_element, type_text, press_key) to complete the task first.'

export const NO_TOOL_CALLED =
  'You MUST call a tool function. Do NOT respond with text. Call list_displays, select_display, list_windows, focus_window, click_element, type_text, press_key, scroll, browser_read, browser_click, browser_type, browser_navigate, or request_screenshot. If the task is complete, call done(). If you cannot proceed, call fail().'

const UNRELIABLE_TREE =
  'Accessibility tree unreliable in current context — elements not resolving. Use click_coordinate based on the screenshot. Use press_key for keyboard shortcuts.'
/**
 * Offers keys alone, since neither the elements of such a dialog nor the clicks aimed at them can
 * be relied on.
 */
const UNRELIABLE_DIALOG =
  'The current dialog has unreliable accessibility elements. Use keyboard shortcuts: Enter to confirm, Escape to cancel, Tab to move between fields.'

/** A model that ends in words instead of the tool for it. */
export function isTaskEnd(text: string): boolean {
  const words = text.trim().toLowerCase()
  return words === 'done' || words === 'done.' || /^(?:task complete|the task is complete)/.test(words)
}

export function describeRepeats(count: number, toolName: string): string {
  return `WARNING: You have repeated the exact same action ${count} times with no effect. Try a COMPLETELY DIFFERENT approach — different tool, different element, different strategy. Do NOT call ${toolName} with the same arguments again.`
}

const STUCK_ADVICE = `Your previous actions had no visible effect on the accessibility tree. Re-examine it carefully and try a COMPLETELY DIFFERENT approach:
- Use a keyboard shortcut instead of clicking
- Try a different UI element entirely
- Use Spotlight (cmd+space) to find or open what you need
- Check if a dialog, sheet, or popover is blocking interaction
- Scroll to reveal elements that may be off-screen
- Try cmd+tab to switch to the correct application
`

export function describeStuckScreen(
  stuckCount: number,
  { nodeCount, llmText }: AccessibilityReading,
  isScreenshotOnly: boolean,
  isMac: boolean,
): string {
  // While only pictures are trusted, the tree is left out altogether, so that the model doesn't
  // pick ids from it. A tree that comes back empty is named as such instead of leaving a heading
  // with nothing below.
  const screen = isScreenshotOnly
    ? UNRELIABLE_TREE
    : `Accessibility Tree (${nodeCount} elements):\n${shortenTree(llmText) || '[No tree]'}`
  const warning = `WARNING: The UI has NOT changed after your last ${3 * stuckCount} actions.`
  // Only the advice is worded for the desktop, as it speaks of Spotlight and cmd. The tree is
  // appended apart from it, so that labels read from the screen aren't reworded.
  return `${warning} ${wordForDesktop(STUCK_ADVICE, isMac)}\n${screen}`
}

/** Stands at the end of the screen on which a model is stuck. */
export function adviseOnDialog({ llmText }: AccessibilityReading): string {
  // Searches the whole text of the reading, not the shortened tree. The answer brings its own
  // blank line or is empty, so a caller can append it without a check.
  return /AXSheet|AXDialog/.test(llmText) ? `\n\n${UNRELIABLE_DIALOG}` : ''
}
