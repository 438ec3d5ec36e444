/** One tool call of a model that works with the desktop, and what became of it. */

export type CuaToolCall = { id: string; name: string; args: Record<string, unknown> }

export type CuaActionType =
  | 'click'
  | 'double_click'
  | 'right_click'
  | 'type'
  | 'key'
  | 'key_combo'
  | 'scroll'
  | 'drag'
  | 'focus_window'
  | 'select_display'
  | 'wait'
  | 'done'
  | 'fail'
  | 'browser_open'
  | 'browser_navigate'
  | 'browser_click'
  | 'browser_type'
  | 'browser_scroll'
  | 'browser_read'
  | 'browser_elements'

export type CuaAction = {
  type: CuaActionType
  elementId?: string
  /** Points of the whole desktop. */
  x?: number
  y?: number
  toX?: number
  toY?: number
  text?: string
  clear?: boolean
  key?: string
  keys?: string[]
  direction?: string
  amount?: number
  ms?: number
  reason?: string
  url?: string
  selector?: string
  windowId?: number
  ownerName?: string
  windowTitle?: string
  /** 1 over the accessibility service, 3 with pointer and keys. */
  tier?: 1 | 3
  tierMs?: number
}

export type CuaActionResult = {
  success: boolean
  /** For the model. */
  message: string
  action: CuaAction
  /** A data URL that joins the next observation. */
  picture?: string
}
