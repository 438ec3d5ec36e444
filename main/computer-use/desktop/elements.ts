/** The elements of other programs' windows, as the system's accessibility service tells them. */

export type ElementBox = [x: number, y: number, width: number, height: number]

export type ElementNode = {
  /** Its place in the tree, such as 0.2.1. */
  id: string
  /** The name that macOS has for it, such as AXButton. */
  role: string
  name?: string
  identifier?: string
  /** Such as enabled, disabled, focused, checked, selected. */
  states?: string[]
  /** What the user has typed or set. */
  value?: string
  /** For a password: only its length is read, and what is typed there never shown. */
  isSecure?: true
  bbox?: ElementBox
  children?: ElementNode[]
}

/** `id` is that of its node. */
export type NumberedElement = {
  num: number
  id: string
  role: string
  name: string
  identifier: string
  bbox: ElementBox
}

export type AccessibilityReading = {
  /** One line for each element; empty when there is none. */
  llmText: string
  tree: ElementNode[] | null
  nodeCount: number
  appPid: number | null
  appName: string | null
  parseOk: boolean
}

/** What the model saw of an element. Another one may stand in its place by now, and must not be touched. */
export type SeenElement = { role?: string; title?: string }
export type ElementQuery = { role?: string; title?: string; identifier?: string }

export type AxBridgeReply = {
  success: boolean
  /** Contains "stale" when another element stands in that place. */
  reason?: string
  /** `bbox` is where it is now: windows move between picture and click. `isFocused` only while its window has the keyboard. */
  state?: { value?: unknown; enabled?: boolean; isFocused?: boolean; isSecure?: boolean; bbox?: ElementBox }
}

/** Rejects while the helper program is not there; pointer and keys then do the same. */
export interface AxBridge {
  /** The same, but once the signal is aborted each command throws its reason, also one that is being carried out. */
  until(signal: AbortSignal): AxBridge
  initialize(): Promise<void>
  isAvailable(): boolean
  click(elementId: string, appPid: number, seen?: SeenElement): Promise<AxBridgeReply>
  setValue(elementId: string, value: string, appPid: number, seen?: SeenElement): Promise<AxBridgeReply>
  focus(elementId: string, appPid: number, seen?: SeenElement): Promise<AxBridgeReply>
  getState(elementId: string, appPid: number, seen?: SeenElement): Promise<AxBridgeReply>
  /** The state of the element that has the keyboard: what is typed into a password field must not be recorded. */
  getFocusedState(appPid: number): Promise<AxBridgeReply>
  /** These fail when several elements fit. */
  clickByAttributes(query: ElementQuery, appPid: number): Promise<AxBridgeReply>
  focusByAttributes(query: ElementQuery, appPid: number): Promise<AxBridgeReply>
  clickAtPosition(x: number, y: number, appPid: number): Promise<AxBridgeReply>
}

export interface AccessibilityReader {
  /** Of the application in front that is not Tarvio. Never rejects. */
  readAccessibilityTree(): Promise<AccessibilityReading>
}
