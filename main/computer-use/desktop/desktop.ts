/** What can be done with the user's desktop, and seen of it. */
import type { OpenWindow } from '../../../window-bridge/prompt-context.ts'

/** Points of the whole desktop, whose origin is the top left corner of the main display. */
export type Rectangle = { x: number; y: number; width: number; height: number }

export type DisplayGeometry = {
  id: string | null
  originX: number
  originY: number
  width: number
  height: number
  /** The system itself reports it as turned by 90 or 270 degrees. */
  isTurned?: boolean
}

export type WindowInfo = OpenWindow & {
  /** 0 for the windows of applications. */
  layer: number
  isOnScreen: boolean
  /** It blocks its program until it is answered. Only Linux tells. */
  isModal?: boolean
  bounds: Rectangle | null
}

export type ClickType = 'single' | 'double' | 'right' | 'triple' | 'middle'
export type ScrollDirection = 'up' | 'down' | 'left' | 'right'

/** Points are those of the whole desktop. */
export interface DesktopInput {
  /** The same desktop, but each command first throws the signal's reason once it is aborted. */
  until(signal: AbortSignal): DesktopInput
  typeText(text: string): Promise<void>
  /** Over the clipboard, which holds its old content afterwards. */
  typeTextFast(text: string): Promise<void>
  keyPress(key: string): Promise<void>
  /** Modifiers first. */
  keyCombo(keys: string[]): Promise<void>
  clickAt(x: number, y: number): Promise<void>
  doubleClickAt(x: number, y: number): Promise<void>
  rightClickAt(x: number, y: number): Promise<void>
  tripleClickAt(x: number, y: number): Promise<void>
  middleClickAt(x: number, y: number): Promise<void>
  scroll(x: number, y: number, direction: ScrollDirection, amount?: number): Promise<void>
  drag(x: number, y: number, toX: number, toY: number): Promise<void>
  getCursorPosition(): Promise<{ x: number; y: number }>
}

export interface DesktopApps {
  openApp(name: string): Promise<void>
  getFrontmostApp(): Promise<string>
  listRunningApps(): Promise<string[]>
  /** Empty when it can't be told. */
  listInstalledApps(): Promise<string[]>
}

/** One display at a time is worked on: the pinned one, else that of the session, else that of the overlay. */
export interface DesktopScreen {
  /**
   * Before anything else: reads the displays, which are then known, also when they change. Rejects with a sentence for the
   * user where there is no desktop that can be controlled.
   */
  open(): Promise<void>
  listDisplays(): DisplayGeometry[]
  /** null for an unknown id, and for "auto", which takes the pin away. */
  selectTargetDisplay(id: string): DisplayGeometry | null
  getTargetDisplayOverrideId(): string | null
  clearTargetDisplayOverride(): void
  cacheTargetDisplay(): DisplayGeometry
  clearCachedTargetDisplay(): void
  getTargetDisplay(): Promise<DisplayGeometry>
  /** Clamped to the target display. */
  localToAbsolutePoint(x: number, y: number): Promise<{ x: number; y: number; display: DisplayGeometry }>
  /** These answer JPEG data URLs, without the app's own windows. */
  captureScreenshot(): Promise<string>
  captureRegion(x: number, y: number, width: number, height: number): Promise<string>
  /** Empty when there is no picture. */
  captureRegionHash(x: number, y: number, size?: number): Promise<string>
}

/** From front to back. */
export interface DesktopWindows {
  listWindows(exceptOwnerPID?: number): Promise<WindowInfo[]>
  getActiveWindow(): Promise<WindowInfo | null>
  /** One of the app's own windows has the keyboard, such as the chat in which the task was given. */
  isOwnWindowInFront(): Promise<boolean>
  /** A data URL of the window alone; rejects when it isn't shown. */
  captureWindow(id: number, width: number): Promise<string>
  /** Those of applications that are on the screen, without the app's own; none when they can't be listed. */
  listVisibleWindows(): Promise<{ activeWindow: WindowInfo | null; visibleWindows: WindowInfo[] }>
  /** With those that are minimised or hidden, as far as the system tells of them. */
  listOpenWindows(): Promise<WindowInfo[]>
  focusProcessByPid(pid: number): Promise<void>
  activateWindowOwner(window: { id?: number; pid?: number; ownerName?: string; title?: string }): Promise<boolean>
  /** Answers the names of those that it hid. */
  hideOtherApps(targetApp: string): Promise<string[]>
  restoreHiddenApps(names: string[]): Promise<void>
}
