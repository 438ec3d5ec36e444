/** What a coding CLI is told of the tools with which it sees and operates the user's desktop. */
import type { McpTool } from '../../mcp-stdio/serve-mcp.ts'

/**
 * Read once when the module loads. It changes only the wording of descriptions here, not which
 * tools are offered or what arguments they take.
 */
const IS_MAC = process.platform === 'darwin'

/**
 * Builds the schema of one string argument. The description is what the model reads to decide what
 * to pass.
 */
const text = (description: string) => ({ type: 'string', description })
/**
 * The same for a number. No range is declared, so a coordinate beyond the display isn't ruled out
 * by the schema.
 */
const number = (description: string) => ({ type: 'number', description })

/**
 * Without properties the tool takes no arguments, and without a required list all of its arguments
 * are optional. Both defaults still produce a complete object schema, so tools such as
 * cua_list_windows need only a name and a description.
 */
function tool(name: string, description: string, properties: Record<string, object> = {}, required: string[] = []) {
  return { name, description, inputSchema: { type: 'object', properties, required } }
}

/**
 * Each name must also stand in the table in ToolCall.run, which finds the tool by it; one that is
 * listed only here would be answered with "Unknown tool". The argument names are tied in the same
 * way: the handlers read from_x or click_type straight from the arguments. The required lists only
 * inform the client, and the handlers check for themselves, so a click without y is refused with
 * "Invalid coordinates". Defaults named in the descriptions, such as 3 lines, a single click or
 * the frontmost app, are set in the handlers and have to be changed in both places.
 */
export const CUA_MCP_TOOLS: McpTool[] = [
  tool(
    'cua_screenshot',
    `Take a screenshot of the user's actual ${IS_MAC ? 'macOS desktop' : 'desktop'} — the real monitor the user is looking at. Tarvio's own overlay window is excluded automatically. Returns a base64 JPEG image. Use this when the user says "look at my screen," "what's on my screen," "what am I looking at," or anything like it. Do NOT confuse this with browser_screenshot, which only captures Tarvio's embedded in-app browser tab. By default it captures the display Tarvio is on. When the user means another screen, call cua_list_displays first, then cua_select_display, or pass display_id for a one-shot.`,
    {
      display_id: text(
        'Optional. Display id from cua_list_displays() to capture in this single call. The selection is NOT sticky — pass it again or use cua_select_display to pin subsequent calls. Omit (or "auto") to use the default targeting (the display Tarvio is on, or the last cua_select_display pin).',
      ),
    },
  ),
  tool(
    'cua_list_displays',
    'List the available monitors with their ids and pixel sizes. Read-only — does not change capture targeting. Use this when the user has several displays and means another one, e.g. "look at my second monitor".',
  ),
  tool(
    'cua_select_display',
    'Pin subsequent cua_screenshot / cua_click / cua_type calls to a specific monitor. Use display_id from cua_list_displays(), or pass "auto" to clear the pin and return to the default (the display Tarvio is on). The pin is sticky for the rest of the session unless cleared.',
    { display_id: text('Display id from cua_list_displays(), or "auto" to clear the pin.') },
    ['display_id'],
  ),
  tool(
    'cua_accessibility_tree',
    'Get the accessibility tree of the frontmost application. Returns a structured text representation of all UI elements with their roles, names, and identifiers. Use this to understand the UI structure and find elements to interact with.',
    { app_name: text('App name or "frontmost" (default: frontmost)') },
  ),
  tool(
    'cua_click',
    'Click at screen coordinates. The click goes through moveAndSettle (50ms cursor settle) before clicking. Returns a screenshot showing the result and whether the UI changed.',
    {
      x: number('X coordinate (local to target display)'),
      y: number('Y coordinate (local to target display)'),
      click_type: {
        type: 'string',
        enum: ['single', 'double', 'right', 'triple', 'middle'],
        description: 'Click type (default: single)',
      },
    },
    ['x', 'y'],
  ),
  tool(
    'cua_type',
    'Type text at the current cursor position. Uses CGEvent keyboard with 8ms per character for reliable delivery. For long text, uses clipboard paste with read-back verification.',
    { text: text('Text to type') },
    ['text'],
  ),
  tool(
    'cua_key_press',
    'Press a key or key combination. Examples: "enter", "escape", "tab", "space", "backspace", "up", "down". For combos: pass modifier and key separately in the keys array, e.g. ["cmd", "c"] for Cmd+C.',
    {
      keys: {
        type: 'array',
        items: { type: 'string' },
        description: 'Key(s) to press. Single key: ["enter"]. Combo: ["cmd", "a"]',
      },
    },
    ['keys'],
  ),
  tool(
    'cua_scroll',
    'Scroll at the given coordinates. Moves cursor to position first (with settle), then scrolls.',
    {
      x: number('X coordinate to scroll at'),
      y: number('Y coordinate to scroll at'),
      direction: { type: 'string', enum: ['up', 'down', 'left', 'right'], description: 'Scroll direction' },
      amount: number('Scroll amount in lines (default: 3)'),
    },
    ['x', 'y', 'direction'],
  ),
  tool(
    'cua_drag',
    'Drag from one point to another. Uses ease-out-cubic animation at 60fps so apps properly register the drag. Always moves cursor to start, settles, then animates to end.',
    {
      from_x: number('Start X coordinate'),
      from_y: number('Start Y coordinate'),
      to_x: number('End X coordinate'),
      to_y: number('End Y coordinate'),
    },
    ['from_x', 'from_y', 'to_x', 'to_y'],
  ),
  tool('cua_cursor_position', 'Get the current cursor position on screen.'),
  tool(
    'cua_open_app',
    IS_MAC ? 'Open a macOS application by name.' : 'Open an application by name.',
    { app_name: text(`App name (e.g. ${IS_MAC ? '"Safari", "TextEdit"' : '"Firefox", "Text Editor"'}, "Calculator")`) },
    ['app_name'],
  ),
  tool('cua_list_windows', 'List visible windows and the frontmost application.'),
]
