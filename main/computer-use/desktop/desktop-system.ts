/** The one place that chooses between macOS and Linux. All that works with the desktop calls this and knows neither. */
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { HelperPrograms } from '../helper-programs.ts'
import { LinuxDesktop } from '../linux/linux-desktop.ts'
import { MacDesktop } from '../mac/mac-desktop.ts'
import type { DesktopApps, DesktopInput, DisplayGeometry, WindowInfo } from './desktop.ts'
import type { InputDaemon } from './input-daemon.ts'

export interface DesktopSystem extends DesktopApps {
  /** Rejects with a sentence where no desktop can be controlled. The displays are known afterwards, also when they change. */
  open(): Promise<void>
  close(): void
  /** The main one first. */
  listDisplays(): DisplayGeometry[]
  /** From front to back. The owner of the app's own windows is this process, even where another one draws them. */
  listWindows(): Promise<WindowInfo[]>
  isOwnWindowInFront(): Promise<boolean>
  /** A data URL; rejects when it isn't shown. */
  captureWindow(id: number, width: number): Promise<string>
  /** A program may have several windows: the one that is meant, or else its foremost. */
  bringToFront(pid: number, window?: Pick<WindowInfo, 'id' | 'title'>): Promise<void>
  /** Starts it where it has no window. */
  activateApp(name: string): Promise<void>
  /** All but this one, the app itself and the desktop. Answers their names. */
  hideOtherApps(targetApp: string): Promise<string[]>
  restoreHiddenApps(names: string[]): Promise<void>
  /** Waits until nobody else types or clicks. Answers what ends the turn. */
  takeInputTurn(signal?: AbortSignal): Promise<() => void>
  /** False when the clipboard holds what could not be put back, or does not take the text: it must be typed then. */
  pasteText(text: string, input: Pick<DesktopInput, 'keyCombo'>): Promise<boolean>
}

export type DesktopSystemDependencies = {
  helpers: Pick<HelperPrograms, 'launch'>
  programs: Pick<LocalPrograms, 'run' | 'runAppleScript'>
  daemon: Pick<InputDaemon, 'sendCommand'>
  environment: NodeJS.ProcessEnv
  platform: NodeJS.Platform
}

export function createDesktopSystem(dependencies: DesktopSystemDependencies): DesktopSystem {
  return dependencies.platform === 'linux' ? new LinuxDesktop(dependencies) : new MacDesktop(dependencies)
}
