/** The tools that a model works the desktop with, and which of them it is offered. */
import { isText } from '../../../window-bridge/shapes.ts'
import type { CuaObservation } from '../observation/observation.ts'
import type { CuaToolDefinition } from './cua-session.ts'
import { wordForDesktop } from './desktop-wording.ts'

type Properties = Record<string, object>

const text = (description: string) => ({ type: 'string', description })
const number = (description: string) => ({ type: 'number', description })
const flag = (description: string) => ({ type: 'boolean', description })
const upOrDown = { type: 'string', enum: ['up', 'down'] }
const clickType = { ...text('Click type (default: single)'), enum: ['single', 'double', 'right'] }
const units = number('Scroll units 1-10 (default: 3)')
const point = { x: number('X coordinate'), y: number('Y coordinate') }

/** In the words for macOS. */
export const CUA_TOOLS: CuaToolDefinition[] = [
  tool('list_displays', 'List the available displays and their local coordinate spaces. Read-only.'),
  tool(
    'select_display',
    'Pin subsequent coordinate actions and screenshots to a specific display. Use display_id from list_displays(), or pass "auto" to clear the pin and return to automatic targeting.',
    { display_id: text('Display id from list_displays(), or "auto" to return to automatic targeting.') },
    ['display_id'],
  ),
  tool(
    'list_windows',
    'List the currently visible windows, including the active window and other windows on screen. Read-only.',
  ),
  tool(
    'focus_window',
    'Bring a visible macOS window or app to the front. Use when the target work is in another window or on another monitor.',
    {
      index: number(
        '1-based index from the current window list. 1 is the active window, 2+ are additional visible windows.',
      ),
      window_id: number('Optional macOS window id from list_windows.'),
      owner_name: text('Application name, such as "Finder" or "Google Chrome".'),
      title: text('Window title to raise if multiple windows exist for the same app.'),
    },
    [],
  ),
  tool(
    'click_element',
    'Click a UI element by its accessibility tree ID. Preferred over click_coordinate.',
    { element_id: text('Accessibility tree element ID (e.g. "0.2.1")'), click_type: clickType },
    ['element_id'],
  ),
  tool(
    'type_text',
    'Type text. If element_id is provided, focuses that element first. If omitted, types into whatever currently has keyboard focus (use after cmd+space for Spotlight, or when typing into system dialogs not in the a11y tree).',
    {
      element_id: text('Text field element ID from the tree (optional — omit to type into current focus)'),
      text: text('Text to type'),
      clear_first: flag('Clear existing text first (default: false)'),
    },
    ['text'],
  ),
  tool(
    'press_key',
    'Press keyboard key(s). For combos use "+" separator (e.g. "cmd+s", "cmd+shift+p"). Single keys: enter, tab, escape, space, delete, up, down, left, right, f1-f12.',
    { keys: text('Key or combo string (e.g. "enter", "cmd+s")') },
    ['keys'],
  ),
  tool(
    'scroll',
    'Scroll within a UI element or screen center.',
    { element_id: text('Scrollable element ID (omit for screen center)'), direction: upOrDown, amount: units },
    ['direction'],
  ),
  tool(
    'click_coordinate',
    'Click at coordinates relative to the active target display. ONLY use when the target element has no accessibility tree ID.',
    { x: number('X coordinate (0 = left edge)'), y: number('Y coordinate (0 = top edge)'), click_type: clickType },
    ['x', 'y'],
  ),
  tool(
    'drag',
    'Click-and-drag between coordinates relative to the active target display. Use for drawing selections, moving objects, resizing, or slider adjustment.',
    {
      startX: number('Start X coordinate'),
      startY: number('Start Y coordinate'),
      endX: number('End X coordinate'),
      endY: number('End Y coordinate'),
    },
    ['startX', 'startY', 'endX', 'endY'],
  ),
  tool(
    'zoom_region',
    'Capture a zoomed-in screenshot of a region on the active target display. Use to see fine details (small text, icons, tool palettes) that are hard to read in the full screenshot.',
    {
      x: number('Left edge X coordinate'),
      y: number('Top edge Y coordinate'),
      width: number('Region width in pixels'),
      height: number('Region height in pixels'),
    },
    ['x', 'y', 'width', 'height'],
  ),
  tool(
    'triple_click',
    'Triple-click at coordinates on the active target display. Selects an entire paragraph or line in most text editors.',
    point,
    ['x', 'y'],
  ),
  tool(
    'middle_click',
    'Middle-click at coordinates on the active target display. Used for opening links in new tabs or paste-from-clipboard in some apps.',
    point,
    ['x', 'y'],
  ),
  tool('cursor_position', 'Get the current mouse cursor position. Read-only, no side effects.'),
  tool(
    'computer_batch',
    'Execute multiple actions sequentially in one call. Use when you have a predictable sequence (e.g., click field, type text, press enter). All actions run in order; if one fails, remaining are skipped.',
    {
      actions: {
        type: 'array',
        description: 'Array of {tool, args} to execute sequentially',
        items: {
          type: 'object',
          properties: {
            tool: text('Tool name (click_element, type_text, press_key, click_coordinate, scroll, drag)'),
            args: { type: 'object', description: 'Arguments for the tool' },
          },
          required: ['tool', 'args'],
        },
      },
    },
    ['actions'],
  ),
  tool(
    'browser_open',
    'Open or attach to a browser session. Use for web-first tasks when no page context exists yet.',
    { url: text('Optional URL to open immediately.') },
  ),
  tool(
    'browser_navigate',
    'Navigate the active browser page to a URL. Prefer this over desktop clicks when a Browser DOM Snapshot is available.',
    { url: text('Absolute URL to visit.') },
    ['url'],
  ),
  tool(
    'browser_click',
    'Click a browser page element semantically. Prefer selector or visible text; use coordinates only as a last resort inside the page.',
    {
      selector: text('CSS selector for the target element.'),
      text: text('Visible text to search for and click.'),
      x: number('Fallback page-relative X coordinate.'),
      y: number('Fallback page-relative Y coordinate.'),
    },
  ),
  tool(
    'browser_type',
    'Type into a browser page element semantically. Prefer selector when you know the field.',
    {
      selector: text('CSS selector for the input field.'),
      text: text('Text to type.'),
      clear: flag('Clear existing value first.'),
    },
    ['text'],
  ),
  tool('browser_scroll', 'Scroll the active browser page.', {
    direction: upOrDown,
    amount: number('Pixel amount to scroll (default: 500).'),
  }),
  tool(
    'browser_read',
    'Read the current browser page text and URL without mutating state. Use this to inspect content before acting.',
  ),
  tool('browser_elements', 'List clickable browser page elements and selectors without mutating state.'),
  tool(
    'request_screenshot',
    'Request a screenshot of the current screen. Use when the accessibility tree lacks visual context needed to proceed.',
  ),
  tool('done', 'Call when the task is complete.', { summary: text('What was accomplished') }, ['summary']),
  tool(
    'fail',
    'Call when the task cannot be completed after trying multiple approaches.',
    { reason: text('Why it failed') },
    ['reason'],
  ),
]

const WITHOUT_ELEMENTS = [
  'list_displays',
  'select_display',
  'list_windows',
  'focus_window',
  'press_key',
  'click_coordinate',
  'request_screenshot',
  'done',
  'fail',
]

/** For when the elements that are told can't be found. */
export const SCREENSHOT_ONLY_TOOLS: CuaToolDefinition[] = [
  ...CUA_TOOLS.filter((offered) => WITHOUT_ELEMENTS.includes(offered.function.name)),
  tool('scroll', 'Scroll at screen center.', { direction: upOrDown, amount: units }, ['direction']),
  // A text of some length could not be typed key by key within the steps of a task.
  tool(
    'type_text',
    'Type text into whatever currently has keyboard focus.',
    { text: text('Text to type'), clear_first: flag('Clear existing text first (default: false)') },
    ['text'],
  ),
]

/** A page in a browser can be worked with whatever the accessibility service says. */
export function selectCuaTools(
  isScreenshotOnly: boolean,
  observation: Pick<CuaObservation, 'mode' | 'browser'>,
  hasBrowserIntent = false,
  isMac = process.platform === 'darwin',
): CuaToolDefinition[] {
  const hasPage = hasBrowserIntent || (observation.mode === 'browser' && observation.browser?.available === true)
  const tools = isScreenshotOnly && !hasPage ? SCREENSHOT_ONLY_TOOLS : CUA_TOOLS
  if (isMac) return tools
  return JSON.parse(JSON.stringify(tools), (_, value) => (isText(value) ? wordForDesktop(value, isMac) : value))
}

function tool(name: string, description: string, properties: Properties = {}, required?: string[]): CuaToolDefinition {
  const parameters = { type: 'object', properties, ...(required && { required }) }
  return { type: 'function', function: { name, description, parameters } }
}
