/*
 * Wraps one Electron window for the desktop shell. The constructor builds it hidden, wires window
 * and page events into one emitter and only then starts the first load; callers follow along with
 * `on` and call `show` themselves. Calls on the native window first check `gone`, because Electron
 * throws once a window is destroyed, so late calls do nothing or answer with false or an empty
 * rectangle. `#loaded` falls back to false with each `loadQuery` and turns true when the page has
 * finished loading. Pop-ups stay plain Electron windows, but they face the same questions about
 * further windows.
 */
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { app, BrowserWindow, type BrowserWindowConstructorOptions, type WebContents } from 'electron'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AppWindow, Off, PopupOptions, Rect, WindowEvents, WindowOptions } from '../desktop-shell.ts'
import { newestBuild } from '../newest-build.js'
import { isOwnPage, pageAddress } from '../page-address.ts'
import { PUSH_CHANNEL } from './page-channels.ts'
import { toPlainData } from './plain-data.ts'
import { PointerForwarding } from './pointer-forwarding.ts'

const BUILD = newestBuild('window-pages')
/**
 * Shared by the main window and its pop-ups, so a change here reaches both.
 */
const NO_SYSTEM_ACCESS = { sandbox: true, contextIsolation: true, nodeIntegration: false }

/**
 * The constructor spreads these first, so size, title and `resizable: false` there win over a
 * field of the same name here.
 */
const LOOKS: Record<WindowOptions['kind'], BrowserWindowConstructorOptions> = {
  overlay: {
    type: process.platform === 'darwin' ? 'panel' : undefined,
    frame: false,
    transparent: true,
    enableLargerThanScreen: true,
    alwaysOnTop: true,
    skipTaskbar: true,
    hasShadow: false,
    roundedCorners: true,
  },
  framed: {
    // Elsewhere a hidden title bar takes the window's buttons with it.
    titleBarStyle: process.platform === 'darwin' ? 'hidden' : 'default',
    trafficLightPosition: { x: 18, y: 18 },
    fullscreenable: false,
    maximizable: false,
    autoHideMenuBar: true,
  },
}

export class ElectronWindow implements AppWindow {
  readonly id: number
  readonly page: WebContents
  readonly #options: WindowOptions
  /**
   * Asked for once. `moveTo` takes width and height from it for the whole life of the window.
   */
  readonly #place: Rect
  readonly #window: BrowserWindow
  readonly #pointer: PointerForwarding
  /**
   * Zero lifts the limit of ten listeners, past which Node prints a warning about a leak.
   */
  readonly #events = new EventEmitter<WindowEvents>().setMaxListeners(0)
  #loaded = false

  constructor(options: WindowOptions) {
    this.#options = options
    this.#place = options.place()
    this.#window = new BrowserWindow({
      ...LOOKS[options.kind],
      ...this.#place,
      title: options.title,
      icon: options.icon,
      backgroundColor: options.background,
      resizable: false,
      show: false,
      webPreferences: {
        ...NO_SYSTEM_ACCESS,
        preload: join(BUILD, 'electron-preload.cjs'),
        // Or programs that a model wrote could take the focus from the field that the user types in.
        enableBlinkFeatures: 'BlockingFocusWithoutUserActivation',
      },
    })
    // A plain copy, so the number can still be read after the window is destroyed.
    this.id = this.#window.id
    this.page = this.#window.webContents
    this.#pointer = new PointerForwarding(this.#window)
    this.#reportWindowEvents()
    this.#reportPageEvents()
    this.#askAboutPopups(this.page)
    // Electron raises this for navigation that the page or user starts, not for `loadURL`, so
    // `loadQuery` is never asked about.
    this.page.on('will-navigate', (event) => {
      if (!options.mayNavigate(event.url, this.#isOwnPage(event.url))) event.preventDefault()
    })
    if (options.kind === 'overlay') this.#keepInFront()
    if (options.devAddress) this.page.openDevTools({ mode: 'detach' })
    // Comes last, so that the listeners above are in place before the first load event.
    this.loadQuery(options.query ?? {})
  }

  get gone(): boolean {
    return this.#window.isDestroyed()
  }

  get loaded(): boolean {
    return this.#loaded && !this.gone
  }

  /**
   * A minimized window counts as not visible, whatever the system says of it.
   */
  get visible(): boolean {
    return !this.gone && this.#window.isVisible() && !this.#window.isMinimized()
  }

  get focused(): boolean {
    return !this.gone && this.#window.isFocused()
  }

  bounds(): Rect {
    return this.gone ? { x: 0, y: 0, width: 0, height: 0 } : this.#window.getBounds()
  }

  /** With its size: on a display scaled to 125 %, Electron rounds the one that it reads, and the window grows with each step. */
  moveTo(x: number, y: number) {
    // With a place of 400 by 300, `moveTo(10.4, -0.2)` sets x 10, y 0, width 400 and height 300.
    if (!this.gone) this.#window.setBounds({ ...this.#place, x: wholePixels(x), y: wholePixels(y) })
  }

  show() {
    if (this.gone) return
    if (this.#options.kind === 'overlay') this.#keepInFront()
    if (this.#window.isMinimized()) this.#window.restore()
    this.#window.show()
    this.#window.moveTop()
    this.page.focus()
  }

  hide() {
    if (!this.gone) this.#window.hide()
  }

  setClickThrough(on: boolean) {
    if (!this.gone) this.#pointer.setClickThrough(on)
  }

  setOutOfReach(on: boolean) {
    if (!this.gone) this.#pointer.setOutOfReach(on)
  }

  /**
   * Answers with the state that the window reports afterwards, not with success: switching
   * protection off gives false too.
   */
  setCaptureProtection(on: boolean): boolean {
    if (this.gone || process.platform === 'linux') return false
    this.#window.setContentProtection(on)
    return this.#window.isContentProtected()
  }

  loadQuery(query: Record<string, string>) {
    if (this.gone) return
    // Reset before the load starts, so `loaded` does not speak for the previous page.
    this.#loaded = false
    const address = pageAddress(this.#options.devAddress ?? packagedPage(), query)
    // Nobody awaits the load, so a failure is only logged; one caused by destroying the window is
    // not worth a line.
    this.#window.loadURL(address).catch((error) => {
      if (!this.gone) console.error('[window] the page did not load:', error)
    })
  }

  push(channel: string, ...args: unknown[]) {
    if (this.gone || this.page.isCrashed()) return
    // Values that cannot be cloned make `send` throw. The message is then dropped and the caller
    // goes on.
    try {
      this.page.send(PUSH_CHANNEL, channel, toPlainData(args))
    } catch (error) {
      console.error(`[window] '${channel}' cannot cross to the page: ${errorMessage(error)}`)
    }
  }

  destroy() {
    // Unlike closing, this raises no 'close' event, so no listener can cancel it; 'closed' still
    // follows.
    if (!this.gone) this.#window.destroy()
  }

  on<K extends keyof WindowEvents>(event: K, run: (...args: WindowEvents[K]) => void): Off {
    const listeners = this.#events as EventEmitter
    listeners.on(event, run)
    return () => listeners.off(event, run)
  }

  #reportWindowEvents() {
    const window = this.#window
    window.on('show', () => this.#events.emit('show'))
    window.on('hide', () => this.#events.emit('hide'))
    window.on('focus', () => this.#events.emit('focus'))
    window.on('blur', () => this.#events.emit('blur'))
    // Listeners run synchronously, so `cancel` works only during the event. After an `await` it
    // would come too late.
    window.on('close', (event) => this.#events.emit('close', { cancel: () => event.preventDefault() }))
    window.on('closed', () => this.#events.emit('closed'))
  }

  #reportPageEvents() {
    const { page } = this
    page.on('did-finish-load', () => {
      // Set before the event goes out, so that listeners already find `loaded` true.
      this.#loaded = true
      this.#events.emit('loaded')
    })
    // The first picture usually comes after the first load, but not always.
    this.#window.once('ready-to-show', () => {
      // Either way 'ready' follows 'loaded': the listener added here stands behind the one above,
      // which emits 'loaded' first.
      if (this.#loaded) this.#events.emit('ready')
      else page.once('did-finish-load', () => this.#events.emit('ready'))
    })
    page.on('render-process-gone', (_event, { reason, exitCode }) => {
      // Reported before the window goes, so listeners hear of the crash ahead of 'closed'.
      this.#events.emit('crashed', reason, exitCode)
      this.destroy() // nothing brings the page back, so the window would stay empty
    })
  }

  /** A pop-up may ask for windows too. */
  #askAboutPopups(page: WebContents) {
    page.setWindowOpenHandler(({ url }) => {
      const popup = this.#options.popup(url, this.#isOwnPage(url))
      return popup ? { action: 'allow', overrideBrowserWindowOptions: this.#popupLook(popup) } : { action: 'deny' }
    })
    // Each pop-up gets the same handler, to any depth, and all of them have the main window as
    // parent.
    page.on('did-create-window', (popup) => this.#askAboutPopups(popup.webContents))
  }

  #popupLook({ background, ...options }: PopupOptions): BrowserWindowConstructorOptions {
    return {
      ...options,
      backgroundColor: background,
      parent: this.#window,
      center: true,
      fullscreenable: false,
      maximizable: false,
      autoHideMenuBar: true,
      webPreferences: NO_SYSTEM_ACCESS,
    }
  }

  #isOwnPage(url: string): boolean {
    return isOwnPage(url, packagedPage(), this.#options.devAddress)
  }

  /** Above full-screen programs and on every workspace, which the system may forget while the window is hidden. */
  #keepInFront() {
    // With the dock icon hidden there is nothing to change about the process, and trying would make the window blink.
    const skipTransformProcessType = !app.dock?.isVisible()
    // Where there is no dock, `isVisible` gives undefined and the skip is true as well.
    this.#window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType })
    this.#window.setAlwaysOnTop(true, 'screen-saver')
  }
}

/** Electron refuses fractions, and negative zero as well. */
function wholePixels(value: number): number {
  // Rounding -0.4 gives -0, which counts as false and so becomes 0; NaN ends as 0 too.
  return Math.round(value) || 0
}

function packagedPage(): string {
  return pathToFileURL(join(BUILD, 'pages/index.html')).href
}
