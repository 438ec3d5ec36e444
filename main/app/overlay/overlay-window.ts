/**
 * The overlay: the app's main window, which holds the chat page and floats above other programs. There is at most one;
 * when it is gone it is forgotten, and the next toggle opens another.
 */
import { join } from 'node:path'
import type { AppWindow, DesktopShell, Rect } from '../../../desktop/desktop-shell.ts'
import type { ContentBounds } from '../../../window-bridge/overlay.ts'
import type { Attempt } from '../attempt.ts'
import { CrashLimit } from '../crash-limit.ts'
import type { OnboardingGate } from '../onboarding/onboarding-gate.ts'
import { pushToWindow } from '../page-pushes.ts'
import { isBlankPopupUrl, isSignInProviderUrl, signInPopupWindowOptions } from '../sign-in/sign-in-addresses.ts'
import { openInDefaultBrowser } from '../web-addresses.ts'
import { whenLoaded } from '../when-loaded.ts'
import { OVERLAY_LOOK } from '../window-looks.ts'
import { isInReach, KeptPlace, placeOverlay, shiftIntoWorkArea } from './overlay-place.ts'
import { SpacesTrace } from './spaces-trace.ts'

const FIRST_SHOW_FALLBACK_MS = 4000
/** The page may not listen yet at the first of these. */
const SHOWN_PUSH_MS = [80, 300]
const HANDOFF_REVEAL_MS = [250, 1000]

export type OverlayWindowDependencies = {
  shell: DesktopShell
  logMain: (message: string) => void
  attempt: Attempt
  /** A function, because the gate needs the overlay as well. */
  gate: () => Pick<
    OnboardingGate,
    'hasMountedSignedInAccount' | 'isOnboardingRequired' | 'openOnboarding' | 'blockOverlayWhileOnboarding'
  >
  /** Each is told of every new overlay and, with null, when it is gone. */
  windowHolders: ((window: AppWindow | null) => void)[]
  broadcastConnectorStates: () => void
  shutdown: {
    /** From then on, closing the window really closes it. */
    readonly isQuitting: boolean
    /** Called with the first window of the process. */
    installBeforeQuitSteps(): void
  }
  /** A development server's page in place of the packaged one. */
  devAddress?: string
  /** Logs what happens to the window across desktops and displays. */
  spacesDebug: boolean
}

export class OverlayWindow {
  readonly #dependencies: OverlayWindowDependencies
  readonly #trace: SpacesTrace | null
  readonly #crashLimit = new CrashLimit()
  readonly #keptPlace: KeptPlace
  #window: AppWindow | null = null
  #ghostMode = false
  #installedBeforeQuitSteps = false
  #awaitsToggleAfterCrash = false
  #toggles = 0

  constructor(dependencies: OverlayWindowDependencies) {
    this.#dependencies = dependencies
    const { shell, logMain, spacesDebug } = dependencies
    this.#keptPlace = new KeptPlace(() => join(shell.app.userDataFolder, 'chromium', 'window-place'), logMain)
    this.#trace = spacesDebug
      ? new SpacesTrace({ screen: shell.screen, logMain, mainWindow: () => this.mainWindow })
      : null
  }

  get mainWindow(): AppWindow | null {
    return this.#window?.gone ? null : this.#window
  }

  get ghostMode(): boolean {
    return this.#ghostMode
  }

  /** The overlay crashed and the next toggle opens another, so the app must not quit for want of windows. */
  get awaitsToggleAfterCrash(): boolean {
    return this.#awaitsToggleAfterCrash
  }

  createMainWindow() {
    if (this.mainWindow) return
    const { shell, logMain, gate, devAddress } = this.#dependencies
    this.#awaitsToggleAfterCrash = false
    if (!gate().hasMountedSignedInAccount()) {
      logMain('[auth] blocked app window without mounted signed-in account')
      gate().openOnboarding('auth required before app window')
      return
    }
    const window = shell.windows.open({
      kind: 'overlay',
      ...OVERLAY_LOOK,
      icon: join(shell.app.resourcesFolder, 'icon.icns'),
      place: () => this.#findPlace(),
      devAddress,
      popup: (url, own) => {
        if (isSignInProviderUrl(url) || isBlankPopupUrl(url)) return signInPopupWindowOptions()
        if (!own) this.#openOutside(url)
        return null
      },
      mayNavigate: (url, own) => {
        if (!own) this.#openOutside(url)
        return own
      },
    })
    this.#window = window
    this.#handOver(window)
    if (this.#ghostMode) this.applyGhostMode(true)
    this.#installBeforeQuitStepsOnce()
    this.#trace?.followWindow(window)
    this.#showWhenReady(window)
    this.#keepPlaceOf(window)
    whenLoaded(window, () => {
      logMain('[connectors] startup MCP reconnect deferred until first use')
      this.#dependencies.broadcastConnectorStates()
    })
    window.on('close', (request) => this.#hideInsteadOfClosing(window, request))
    window.on('closed', () => this.#forget(window))
    window.on('crashed', (reason, exitCode) => this.#replaceCrashed(window, reason, exitCode))
  }

  revealWindow(reason: string, { reposition = false } = {}) {
    const window = this.mainWindow
    if (!window) return
    if (reposition) this.moveOverlayToCursorDisplay()
    this.#dependencies.logMain(`[window] reveal (${reason})`)
    window.setClickThrough(false)
    window.show()
    const tellPage = () => this.#whileLive(window, () => pushToWindow(window, 'tarvio:window-shown'))
    tellPage()
    for (const ms of SHOWN_PUSH_MS) setTimeout(tellPage, ms)
  }

  toggleWindow(source: string) {
    const { logMain, gate } = this.#dependencies
    if (gate().isOnboardingRequired()) return gate().openOnboarding(`toggle ${source}`)
    const window = this.mainWindow
    if (!window) {
      logMain(`[window] toggleWindow(${source}): recreating dead window`)
      return this.createMainWindow()
    }
    const toggle = `toggle#${++this.#toggles}`
    if (this.#trace) logMain(`[spaces] ${toggle} source=${source} start`)
    this.#trace?.logState(`${toggle} pre`)
    const action = window.visible ? 'hide' : 'show'
    if (action === 'hide') {
      window.hide()
    } else {
      this.moveOverlayToCursorDisplay(toggle)
      this.#trace?.logState(`${toggle} pre-show`)
      window.show()
      pushToWindow(window, 'tarvio:window-shown')
    }
    this.#trace?.followToggle(`${toggle} ${action}`)
  }

  hide() {
    this.mainWindow?.hide()
  }

  /** For Escape in the chat. A window with a frame stays: only the task bar would bring it back. */
  hideIfFloating() {
    if (this.#dependencies.shell.windows.floatingOverlays) this.hide()
  }

  /** For the way from onboarding to the overlay: other windows are closing, so one reveal may not be enough. */
  handoffWhenLoaded(reason: string) {
    const window = this.mainWindow
    if (!window) return
    const reveal = (trigger: string) =>
      this.#whileLive(window, () => this.revealWindow(`onboarding handoff ${reason} ${trigger}`, { reposition: true }))
    const start = (trigger: string) => {
      reveal(trigger)
      for (const ms of HANDOFF_REVEAL_MS) setTimeout(() => reveal(`+${ms}ms`), ms)
    }
    if (window.loaded) start('already-loaded')
    else whenLoaded(window, () => start('did-finish-load'))
  }

  /** One with a frame stays where the user has put it, unless its display was unplugged: not every desktop brings it back. */
  moveOverlayToCursorDisplay(cause = 'reveal') {
    const { screen, windows } = this.#dependencies.shell
    const window = this.mainWindow
    if (!window) return
    const isOnDisplay = screen.displays().some(({ bounds }) => isInReach(window.bounds(), bounds))
    if (!windows.floatingOverlays && isOnDisplay) return
    this.#trace?.logMove(cause)
    const { x, y } = placeOverlay(screen, windows.floatingOverlays)
    window.moveTo(x, y)
  }

  /** `content` is what the page shows, relative to the window. */
  clampWindowToWorkArea(content: ContentBounds) {
    const window = this.mainWindow
    const { screen, windows } = this.#dependencies.shell
    if (!window || !windows.floatingOverlays) return
    const { x, y } = window.bounds()
    const onScreen = { ...content, x: x + content.x, y: y + content.y }
    const shift = shiftIntoWorkArea(onScreen, screen.displays())
    if (shift.x !== 0 || shift.y !== 0) window.moveTo(x + shift.x, y + shift.y)
  }

  /** Answers whether the overlay is now hidden from screen recordings; not every system can do that. */
  applyGhostMode(on: boolean): boolean {
    this.#ghostMode = this.mainWindow?.setCaptureProtection(on) ?? false
    if (on && !this.#ghostMode) {
      this.#dependencies.logMain('ghost mode toggle failed: the overlay cannot be hidden from screen captures')
    }
    return this.#ghostMode
  }

  logSpacesState(label: string) {
    this.#trace?.logState(label)
  }

  /** Destroys the overlay with its page, and with it everything the page remembers of an account. */
  destroy() {
    const window = this.mainWindow
    if (!window) return
    this.#forget(window)
    window.destroy()
  }

  #findPlace(): Rect {
    const { screen, windows } = this.#dependencies.shell
    const kept = windows.floatingOverlays ? null : this.#keptPlace.find(screen.displays())
    return kept ?? placeOverlay(screen, windows.floatingOverlays)
  }

  /** Also whenever the user turns to another program, since the app may be killed. */
  #keepPlaceOf(window: AppWindow) {
    if (this.#dependencies.shell.windows.floatingOverlays) return
    window.on('blur', () => this.#keptPlace.keep(window.bounds()))
    window.on('closed', () => this.#keptPlace.keep(window.bounds()))
  }

  #showWhenReady(window: AppWindow) {
    const { logMain, gate } = this.#dependencies
    let shown = false
    const showFirst = (trigger: string) => {
      clearTimeout(fallback)
      if (shown || this.mainWindow !== window) return
      shown = true
      if (gate().blockOverlayWhileOnboarding(`first show ${trigger}`)) return
      logMain(`[window] first show via ${trigger}`)
      this.revealWindow(`first show via ${trigger}`)
      window.setClickThrough(true) // the page takes the mouse back wherever it draws something
    }
    const fallback = setTimeout(() => showFirst('timeout-fallback'), FIRST_SHOW_FALLBACK_MS)
    window.on('ready', () => showFirst('ready-to-show'))
    window.on('closed', () => clearTimeout(fallback))
  }

  #hideInsteadOfClosing(window: AppWindow, request: { cancel(): void }) {
    const { shell, shutdown } = this.#dependencies
    if (shutdown.isQuitting || !shell.app.staysReachable) return
    request.cancel()
    window.hide()
  }

  /** Without a tray or shortcut nobody could ask for another overlay, so it opens at once, unless it keeps crashing. */
  #replaceCrashed(window: AppWindow, reason: string, exitCode: number) {
    const { shell, logMain, shutdown } = this.#dependencies
    logMain(`[window] renderer gone: reason=${reason} exitCode=${exitCode}`)
    const wasMain = this.#window === window
    this.#forget(window)
    if (!window.gone) window.destroy()
    if (!wasMain || shutdown.isQuitting) return

    if (shell.app.staysReachable) {
      this.#awaitsToggleAfterCrash = true
    } else if (this.#crashLimit.mayReopen()) {
      this.createMainWindow()
    } else {
      logMain('[window] the overlay crashed again within a minute; quitting')
      shell.app.quit()
    }
  }

  #forget(window: AppWindow) {
    if (this.#window !== window) return
    this.#window = null
    this.#handOver(null)
  }

  #handOver(window: AppWindow | null) {
    const { windowHolders, attempt } = this.#dependencies
    for (const hold of windowHolders) attempt('[window] hand-over failed', () => hold(window))
  }

  #installBeforeQuitStepsOnce() {
    if (this.#installedBeforeQuitSteps) return
    this.#installedBeforeQuitSteps = true
    this.#dependencies.shutdown.installBeforeQuitSteps()
  }

  #openOutside(url: string) {
    const { shell, logMain } = this.#dependencies
    void openInDefaultBrowser(shell.system, url, (message) => logMain(`openExternal failed: ${message}`))
  }

  #whileLive(window: AppWindow, run: () => void) {
    if (this.mainWindow === window) run()
  }
}
