/** Looks at the desktop for one run of a model: once for each turn. */
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { Log } from '../../app/log.ts'
import { findWindowOf } from '../actions/element-lookup.ts'
import type { BrowserSession } from '../browser/browser-session.ts'
import type { ExtractBrowserDom } from '../browser/dom-extraction.ts'
import { annotateScreenshot } from '../desktop/annotated-screenshot.ts'
import { contains, findCover } from '../desktop/covering-window.ts'
import type { DesktopApps, DesktopScreen, DesktopWindows, WindowInfo } from '../desktop/desktop.ts'
import type { AccessibilityReading, ElementBox } from '../desktop/elements.ts'
import { numberInteractiveElements } from '../desktop/numbered-elements.ts'
import { hashAccessibilityTree } from '../elements/tree-hash.ts'
import { readBrowserContext } from './browser-context.ts'
import { buildCuaObservation } from './build-observation.ts'
import type { CuaObservation } from './observation.ts'
import { buildObservationText, type ObservationTextInput } from './observation-text.ts'
import { getCorrectedScreenSize } from './screen-size.ts'

const HIDE_DELAY_MS = 150

type Dependencies = {
  apps: Pick<DesktopApps, 'getFrontmostApp'>
  screen: DesktopScreen
  windows: DesktopWindows
  browser: BrowserSession
  extractBrowserDom: ExtractBrowserDom
  log: Log
}
type RunOptions = {
  /** Takes the pictures in place of the desktop, as far as it answers any. */
  screenshotHandler?: (() => Promise<{ dataUrl: string } | null>) | undefined
  /** The task has to do with web pages. */
  hasBrowserIntent: () => boolean
}
type TurnReading = {
  reading: AccessibilityReading
  screenshot: string | null
  isScreenshotNew: boolean
  frontmostApp: string | null
  activeWindow: WindowInfo | null
  visibleWindows: WindowInfo[]
  previous: CuaObservation | null
}
export type CreateTurnObserver = (options: RunOptions) => Promise<TurnObserver>

export class TurnObserver {
  /** Of the target display when the run began. */
  readonly screen: { width: number; height: number }
  readonly #dependencies: Dependencies
  readonly #options: RunOptions
  readonly #hiddenApps = new Set<string>()

  constructor(dependencies: Dependencies, options: RunOptions, screen: { width: number; height: number }) {
    this.#dependencies = dependencies
    this.#options = options
    this.screen = screen
  }

  static async create(dependencies: Dependencies, options: RunOptions): Promise<TurnObserver> {
    return new TurnObserver(dependencies, options, await getCorrectedScreenSize(dependencies))
  }

  /** A data URL. Rejects when no picture can be taken. */
  async captureCuaScreenshot(): Promise<string> {
    const handled = await this.#options.screenshotHandler?.().catch(() => null)
    if (handled?.dataUrl?.startsWith('data:')) return handled.dataUrl
    await this.#hideOthers().catch(() => {}) // they only distract the model
    return this.#dependencies.screen.captureScreenshot()
  }

  async #hideOthers() {
    const { apps, windows, log } = this.#dependencies
    // The chat in which the task was given is left out of the picture anyway: what is meant lies behind it.
    const frontmostApp = (await windows.isOwnWindowInFront())
      ? (await windows.listVisibleWindows()).activeWindow?.ownerName
      : await apps.getFrontmostApp()
    if (!frontmostApp) return
    const hidden = await windows.hideOtherApps(frontmostApp)
    if (hidden.length === 0) return
    log('cua', `[screenshot] Hiding ${hidden.length} non-target windows (keeping: ${frontmostApp})`)
    for (const name of hidden) this.#hiddenApps.add(name)
    await wait(HIDE_DELAY_MS)
  }

  /** Once the dialog of another program is closed, nothing would be left on the screen of the one that was hidden behind it. */
  async returnToHiddenApp(): Promise<void> {
    if (this.#hiddenApps.size === 0) return
    const { windows } = this.#dependencies
    const open = await windows.listOpenWindows()
    if (open.some(({ isOnScreen }) => isOnScreen)) return
    const hidden = open.find(({ ownerName }) => this.#hiddenApps.has(ownerName))
    if (hidden) await windows.activateWindowOwner({ id: hidden.id, pid: hidden.ownerPID })
  }

  /** At the end of each subtask. */
  async restoreHiddenApps(): Promise<void> {
    const { windows, log } = this.#dependencies
    if (this.#hiddenApps.size === 0) return
    log('cua', `[screenshot] Restoring ${this.#hiddenApps.size} hidden windows`)
    const names = [...this.#hiddenApps]
    this.#hiddenApps.clear()
    try {
      await windows.restoreHiddenApps(names)
    } catch (error) {
      log('cua', `[screenshot] ${names.join(', ')} could not be shown again: ${errorMessage(error)}`)
    }
  }

  async buildTurnObservation(turn: TurnReading): Promise<CuaObservation> {
    const { apps, screen } = this.#dependencies
    const { reading, screenshot, isScreenshotNew, activeWindow, visibleWindows, previous } = turn
    const frontmostApp = turn.frontmostApp || (await apps.getFrontmostApp().catch(() => null)) || reading.appName
    const [targetDisplay, browser] = await Promise.all([
      screen.getTargetDisplay().catch(() => null),
      readBrowserContext(this.#dependencies, frontmostApp, this.#options.hasBrowserIntent()),
    ])
    return buildCuaObservation({
      screen: targetDisplay ? { width: targetDisplay.width, height: targetDisplay.height } : this.screen,
      targetDisplay,
      frontmostApp,
      a11yText: reading.llmText,
      a11yNodeCount: reading.nodeCount,
      a11yParseOk: reading.parseOk,
      a11yAppName: reading.appName,
      a11yTreeHash: hashAccessibilityTree(reading.llmText),
      screenshotDataUrl: screenshot,
      isScreenshotNew,
      activeWindow,
      visibleWindows,
      browser,
      previousObservation: previous,
    })
  }

  buildObservationText(input: ObservationTextInput): string {
    return buildObservationText(input)
  }

  /** With the numbers that the text tells, but for elements behind a dialog or menu: they would stand on what that shows. */
  async markScreenshotNumbers(image: string, { tree, appPid }: AccessibilityReading): Promise<string> {
    if (!tree) return image
    const { screen, windows } = this.#dependencies
    const [display, { visibleWindows }] = await Promise.all([
      screen.getTargetDisplay().catch(() => undefined),
      windows.listVisibleWindows(),
    ])
    const elements = numberInteractiveElements(tree)
    const menuItems = elements.filter(({ role }) => role === 'AXMenuItem').map(({ bbox }) => bbox)
    const shown = elements.filter(({ id, role, bbox: [x, y] }) => {
      const frame = findWindowOf(tree, id)?.bbox
      if (frame && findCover(visibleWindows, appPid, { x, y }, frame)) return false
      const isUnder = ([left, top, width, height]: ElementBox) => contains({ x: left, y: top, width, height }, { x, y })
      return role === 'AXMenuItem' || !menuItems.some(isUnder)
    })
    return annotateScreenshot(image, shown, display)
  }
}
