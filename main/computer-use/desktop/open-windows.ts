/*
 * Answers which windows of other programs are open and brings them to the front, on top of
 * whatever the system layer reports. Lists pass through one method that shortens names, and most
 * callers leave out this process's own windows. The order of the system's list is kept throughout,
 * because the first entry is taken for the active window. The open and visible lists turn a failed
 * listing into an empty one with a log line, whereas `listWindows` and `getActiveWindow` reject.
 */
import { cutText } from '../../cut-text.ts'
import type { DesktopApps, DesktopWindows, WindowInfo } from './desktop.ts'
import type { DesktopSystem } from './desktop-system.ts'

/** Programs and web pages choose their own, and models read them. */
const MAX_NAME_LENGTH = 200

type Dependencies = {
  system: Omit<DesktopSystem, 'open' | 'close' | 'listDisplays' | 'pasteText' | keyof DesktopApps>
  log: (message: string) => void
}

export class OpenWindows implements DesktopWindows {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async listWindows(exceptOwnerPID?: number): Promise<WindowInfo[]> {
    const windows = await this.#dependencies.system.listWindows()
    // Filtering and mapping keep the order, on which the choice of the active window rests.
    return windows
      .filter(({ ownerPID }) => exceptOwnerPID === undefined || ownerPID !== exceptOwnerPID)
      .map((window) => ({
        ...window,
        ownerName: cutText(window.ownerName, MAX_NAME_LENGTH),
        title: cutText(window.title, MAX_NAME_LENGTH),
      }))
  }

  async getActiveWindow(): Promise<WindowInfo | null> {
    return (await this.listWindows(process.pid))[0] ?? null
  }

  async isOwnWindowInFront(): Promise<boolean> {
    // A failed query counts as "not in front", so callers need no handling of their own.
    return this.#dependencies.system.isOwnWindowInFront().catch(() => false)
  }

  captureWindow(id: number, width: number): Promise<string> {
    return this.#dependencies.system.captureWindow(id, width)
  }

  async listVisibleWindows() {
    const visibleWindows = (await this.listOpenWindows()).filter(({ isOnScreen }) => isOnScreen)
    return { activeWindow: visibleWindows[0] ?? null, visibleWindows }
  }

  async listOpenWindows(): Promise<WindowInfo[]> {
    // Other layers hold things such as menus and panels that float above the ordinary windows.
    return (await this.#listOthers()).filter(({ layer }) => layer === 0)
  }

  focusProcessByPid(pid: number): Promise<void> {
    return this.#bringToFront(pid)
  }

  /**
   * Logs a failure instead of throwing, so the `true` that `activateWindowOwner` returns after it
   * means that a target was found and tried, not that it came forward.
   */
  async #bringToFront(pid: number, window?: Pick<WindowInfo, 'id' | 'title'>): Promise<void> {
    try {
      await this.#dependencies.system.bringToFront(pid, window)
    } catch (error) {
      this.#dependencies.log(`process ${pid} was not brought to the front: ${error}`)
    }
  }

  async activateWindowOwner({ id, pid, ownerName, title }: Parameters<DesktopWindows['activateWindowOwner']>[0]) {
    if (pid && pid > 0) {
      await this.#bringToFront(pid, id === undefined ? undefined : { id, title: title ?? '' })
      return true
    }
    // Also among those that are hidden.
    const titled = title ? (await this.#listOthers()).filter((other) => isWithin(other.title, title)) : []
    // The app is activated by name only when no window with that title belongs to it. Otherwise
    // the exact window is raised below, which matters when one app has several.
    if (ownerName && !titled.some((other) => isWithin(other.ownerName, ownerName))) {
      try {
        await this.#dependencies.system.activateApp(ownerName)
        return true
      } catch {
        // the title may tell which it is
      }
    }
    // An empty owner name is within every name, so with a title alone the first titled window
    // wins. If the app could not be activated, the title decides even though the owner differs.
    // With neither name nor title there is no window, and the result is false.
    const window = titled.find((other) => isWithin(other.ownerName, ownerName ?? '')) ?? titled[0]
    if (!window) return false
    await this.#bringToFront(window.ownerPID, window)
    return true
  }

  hideOtherApps(targetApp: string): Promise<string[]> {
    return this.#dependencies.system.hideOtherApps(targetApp)
  }

  restoreHiddenApps(names: string[]): Promise<void> {
    return this.#dependencies.system.restoreHiddenApps(names)
  }

  async #listOthers(): Promise<WindowInfo[]> {
    try {
      return await this.listWindows(process.pid)
    } catch (error) {
      this.#dependencies.log(`the windows could not be listed: ${error}`)
      return []
    }
  }
}

function isWithin(name: string, part: string): boolean {
  return name.toLowerCase().includes(part.toLowerCase())
}
