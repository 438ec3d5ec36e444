/** What the input daemon understands: one of these as a line of JSON, answered by one line, in the order they came. */
import type { ClickType, ScrollDirection } from './desktop.ts'

/** It is announced to the monitor of the user's own Escape, which expects it only for a moment. */
export const ESCAPE = /^esc(?:ape)?$/i

/** What the user could do too. */
export type InputCommand =
  | { action: 'click'; x: number; y: number; clickType: ClickType }
  | { action: 'type'; text: string }
  /** Of Linux only. `data` is "pasted", or "not pasted" when the text has to be typed. */
  | { action: 'paste'; text: string }
  /** Names in lower case, modifiers first. */
  | { action: 'key_press'; keys: string[] }
  | { action: 'scroll'; x: number; y: number; direction: ScrollDirection; amount: number }
  | { action: 'drag'; x: number; y: number; toX: number; toY: number }

export type InputDaemonCommand =
  | InputCommand
  /** `data` is "x,y". */
  | { action: 'cursor_position' }
  /** `data` of these two is a JPEG in base64, without the windows of that application. */
  | {
      action: 'screenshot'
      displayId?: number
      excludeBundleId: string
      width: number
      height: number
      quality: number
    }
  | {
      action: 'screenshot_region'
      regionX: number
      regionY: number
      regionW: number
      regionH: number
      excludeBundleId: string
      quality: number
    }
  /** Of macOS only. `data` is a list in JSON, the main one first. */
  | { action: 'displays' }
  /** Of Linux only: a window as it is, also where others cover it. */
  | { action: 'screenshot_window'; windowId: number; width: number; quality: number }

export type InputDaemonReply = { ok: boolean; data?: string; error?: string }
