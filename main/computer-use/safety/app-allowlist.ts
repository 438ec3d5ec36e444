/** Keeps a model to the applications that it may change something in. */
const MUTATING_TOOLS = new Set([
  'click_element',
  'click_coordinate',
  'triple_click',
  'middle_click',
  'type_text',
  'scroll',
  'drag',
  'press_key',
  'focus_window',
  'browser_open',
  'browser_navigate',
  'browser_click',
  'browser_type',
  'browser_scroll',
])

export function needsAllowedApp(allowedApps: string[] | undefined, toolName: string): allowedApps is string[] {
  return allowedApps !== undefined && allowedApps.length > 0 && MUTATING_TOOLS.has(toolName)
}

/** A part of the name is enough: "Safari" also allows "Safari Technology Preview". */
export function isAllowedApp(allowedApps: string[], app: string): boolean {
  return allowedApps.some((allowed) => allowed && app.toLowerCase().includes(allowed.toLowerCase()))
}
