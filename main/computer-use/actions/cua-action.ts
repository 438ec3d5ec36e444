/** One tool call of a model that works with the desktop, and what became of it. */
import type { ElementNode, NumberedElement } from '../desktop/elements.ts'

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
  /** What the entries of a batch did, up to one that failed. */
  batch?: CuaAction[]
  /** A data URL that joins the next observation. */
  picture?: string
}

/** What the model saw when it decided on the call. */
export type CuaActionContext = {
  /** Of the application that the tree was read from. */
  appPid: number | null
  tree: ElementNode[] | null
  numberedElements: ReadonlyMap<number, NumberedElement>
  /** Undefined when none is forbidden. */
  allowedApps: string[] | undefined
  /** Aborted at the call's time-out, at Escape and at the end of the run. From then on nothing is clicked or typed. */
  signal: AbortSignal
}
export type ExecuteTieredAction = (call: CuaToolCall, context: CuaActionContext) => Promise<CuaActionResult>
