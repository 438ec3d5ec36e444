/**
 * The Chromium that shows the app's windows. It starts with the first one, ends with the last, and starts again when another
 * is asked for.
 */
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { DevTools, Rect } from '../desktop-shell.ts'
import { WINDOW_CLASS } from '../linux/url-scheme.ts'
import { keepPageStorage } from '../page-storage.ts'
import { BrowserProcess } from './browser-process.ts'
import type { DevToolsConnection } from './devtools-connection.ts'
import { isHeadless } from './headless.ts'
import { PAGE_ORIGIN } from './page-requests.ts'
import { prepareProfile } from './window-profile.ts'

const FLAGS = [
  `--class=${WINDOW_CLASS}`,
  '--disable-popup-blocking',
  // The host answers the pages' own address itself. Looked up, it would lead to whatever serves web pages on this computer,
  // and those could then reach the app through the window that shows or opened them.
  // The other is where the browser fetches parts of itself, whatever its flags say.
  `--host-resolver-rules=MAP ${new URL(PAGE_ORIGIN).host} ~NOTFOUND, MAP update.googleapis.com ~NOTFOUND`,
  // Or opening one window reports the others as hidden for a moment.
  '--disable-backgrounding-occluded-windows',
  // Or programs that a model wrote could take the focus from the field that the user types in.
  '--enable-blink-features=BlockingFocusWithoutUserActivation',
  // Pages of the browser's own that an app window has no use for, what it asks its maker at every start, and the process that
  // it keeps for the next web site.
  `--disable-features=${[
    'WebUIOmniboxPopup',
    'WebUIOmniboxAimPopup',
    'WebUIOmniboxFullPopup',
    'NetworkTimeServiceQuerying',
    'OptimizationHints',
    'OptimizationGuideModelDownloading',
    'SpareRendererForSitePerProcess',
  ]}`,
]
const HEADLESS_FLAGS = ['--headless=new', '--screen-info={1920x1080}']
const NO_BROWSER =
  'Neither Chromium nor Google Chrome is installed. Please install one of them, or name it in CHROME_PATH.'
/** Exit codes of Chromium. */
const HANDED_OVER = 0
const PROFILE_IN_USE = 21
const MAX_ATTEMPTS = 20
const RETRY_AFTER_MS = 100
const EXPECTED_WINDOW_TIMEOUT_MS = 15_000

export interface WindowTargetEvents {
  /** A page that this one opened; it waits until `Runtime.runIfWaitingForDebugger`. */
  popup: [popup: WindowTarget]
  crashed: [reason: string, exitCode: number]
  /** Last, and exactly once. */
  closed: []
}

/** One window of the browser with the page in it. */
export class WindowTarget extends EventEmitter<WindowTargetEvents> {
  readonly id: string
  readonly page: DevTools
  readonly browser: DevTools
  /** For what `Target.attachedToTarget` tells of the page, such as its frames. */
  readonly sessionOf: (sessionId: string) => DevTools

  constructor(id: string, page: DevTools, browser: DevTools, sessionOf: WindowTarget['sessionOf']) {
    super()
    this.id = id
    this.page = page
    this.browser = browser
    this.sessionOf = sessionOf
  }

  close() {
    this.browser.send('Target.closeTarget', { targetId: this.id })
  }
}

type TargetInfo = { targetId: string; type: string; url: string; openerId?: string }

export class WindowBrowser {
  readonly #options: { findBrowser: () => string | null; profileFolder: () => string }
  readonly #targets = new Map<string, WindowTarget>()
  /** By the mark that the first address of a window carries. */
  readonly #expected = new Map<string, (target: WindowTarget) => void>()
  #process: BrowserProcess | null = null
  #lastOpening: Promise<unknown> = Promise.resolve()
  #openedAhead: WindowTarget | null = null
  #opened = 0
  #version: string | null = null

  constructor(options: { findBrowser: () => string | null; profileFolder: () => string }) {
    this.#options = options
  }

  /** Name and version of the browser; null before the first window. */
  get version(): string | null {
    return this.#version
  }

  /** Opens an empty window. One after the other, since two processes that start at once would fight for the profile. */
  openWindow(look: { title: string; background: string; place: Rect | null }): Promise<WindowTarget> {
    const opening = this.#lastOpening.then(() => this.#takeOpenedAhead() ?? this.#openNext(look))
    this.#lastOpening = opening.catch(() => {})
    return opening
  }

  /** Opens the first window before `openWindow` asks for it. What fails here is tried again then. */
  openAhead(look: { title: string; background: string }) {
    const keep = (target: WindowTarget) => {
      this.#openedAhead = target
    }
    // Starts the process at once: whoever calls this goes on to keep this thread busy.
    this.#lastOpening = this.#openNext({ ...look, place: null }).then(keep, () => {})
  }

  /**
   * Once the window that takes its place is there, if one does. The browser ends with its last window, and the next one
   * would wait until it has ended and begun anew.
   */
  async closeWindow(target: WindowTarget): Promise<void> {
    await new Promise(setImmediate) // whoever replaces a window may close it first
    await this.#lastOpening
    target.close()
  }

  /** Resolves when the browser has saved its data and ended. */
  async close(): Promise<void> {
    await this.#lastOpening // a browser that is still starting would outlive the app by seconds
    await this.#process?.close()
  }

  /** null also when the user has closed it already. */
  #takeOpenedAhead(): WindowTarget | null {
    const target = this.#openedAhead
    this.#openedAhead = null
    return target && this.#targets.has(target.id) ? target : null
  }

  async #openNext({ title, background, place }: { title: string; background: string; place: Rect | null }) {
    const executable = this.#options.findBrowser()
    if (!executable) throw new Error(NO_BROWSER)
    const mark = `#window-${++this.#opened}`
    // Only a window that begins with such an address has no tabs and no address bar, and it stays so on other pages.
    // Task bars see what stands before the question mark as the window's name. It is text of the page as well, so it has no size.
    const html = `<title>${escapeHtml(title)}</title><body style="background:${background};font-size:0">`
    const address = `data:text/html,${encodeURIComponent(title)}?${encodeURIComponent(html)}${mark}`
    const { promise: arrival, resolve } = Promise.withResolvers<WindowTarget>()
    this.#expected.set(mark, resolve)
    try {
      for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
        if (isHeadless() && this.#process) await this.#createWindow(this.#process, address, place)
        else await this.#startWithWindow(executable, address, place, isDark(background))
        const window = await this.#whileBrowserRuns(arrival)
        if (window) return window
        await delay(RETRY_AFTER_MS)
      }
      throw new Error('Chromium ends again and again')
    } finally {
      this.#expected.delete(mark)
    }
  }

  /** null when the browser has ended before the window came, so that another has to open it. */
  async #whileBrowserRuns(arrival: Promise<WindowTarget>): Promise<WindowTarget | null> {
    const ended = this.#process?.connection.closed.then(() => null) ?? null
    const late = delay(EXPECTED_WINDOW_TIMEOUT_MS, 'late' as const, { ref: false })
    const outcome = await Promise.race([arrival, ended, late])
    if (outcome === 'late') throw new Error('Chromium runs but opens no window')
    return outcome
  }

  /** Headless processes hand nothing over to the one that runs. */
  async #createWindow({ connection }: BrowserProcess, url: string, place: Rect | null) {
    const { x: left, y: top, ...size } = place ?? { x: 0, y: 0 }
    await connection.browser.send('Target.createTarget', { url, newWindow: true, left, top, ...size }).catch(() => {})
  }

  /**
   * Started again on the same profile, the browser hands the address to the process that runs there and ends. When that one is
   * just ending, the address is lost with it.
   */
  async #startWithWindow(executable: string, url: string, place: Rect | null, dark: boolean) {
    const flags = [...FLAGS, ...(isHeadless() ? HEADLESS_FLAGS : []), ...devToolsPort(), `--app=${url}`]
    if (place) flags.push(`--window-position=${place.x},${place.y}`, `--window-size=${place.width},${place.height}`)
    const userDataFolder = this.#options.profileFolder()
    prepareProfile(userDataFolder)
    if (!this.#process) keepPageStorage(join(userDataFolder, 'Default'))
    const started = new BrowserProcess({ executable, userDataFolder, flags, dark })
    this.#followTargets(started.connection)
    const version = await started.version
    if (version) {
      this.#process = started
      this.#version = version
      return
    }
    const exitCode = await started.ended
    if (exitCode !== HANDED_OVER && exitCode !== PROFILE_IN_USE && !started.endedHungBrowser) {
      throw new Error(`Chromium does not start. ${started.errorOutput}`.trim())
    }
  }

  /** Asked for before the browser is up, so that it tells of the first window at once. */
  #followTargets(connection: DevToolsConnection) {
    const { browser } = connection
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) =>
      this.#takeTarget(targetInfo, connection, sessionId),
    )
    browser.on('Target.detachedFromTarget', ({ targetId }) => this.#forget(targetId))
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.#targets.get(targetId)?.emit('crashed', status, errorCode),
    )
    browser.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] })
    browser.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
    connection.closed.then(() => {
      if (this.#process?.connection === connection) this.#process = null
      for (const target of this.#targets.values()) {
        if (target.browser !== browser) continue
        target.emit('crashed', 'killed', -1)
        this.#forget(target.id)
      }
    })
  }

  #takeTarget({ targetId, type, url, openerId }: TargetInfo, connection: DevToolsConnection, sessionId: string) {
    const sessionOf = (id: string) => connection.session(id)
    const page = sessionOf(sessionId)
    const target = new WindowTarget(targetId, page, connection.browser, sessionOf)
    const expected = this.#expected.get(url.slice(url.lastIndexOf('#')))
    const opener = openerId ? this.#targets.get(openerId) : undefined
    if (opener) {
      this.#targets.set(targetId, target)
      opener.emit('popup', target)
      return
    }
    page.send('Runtime.runIfWaitingForDebugger') // every new target waits for it, workers too
    if (expected) {
      this.#targets.set(targetId, target)
      expected(target)
    } else if (type === 'page' && !url.startsWith('devtools:')) {
      target.close() // the browser's own keys open windows that the app knows nothing of
    }
  }

  #forget(targetId: string) {
    const target = this.#targets.get(targetId)
    this.#targets.delete(targetId)
    target?.emit('closed')
  }
}

/** For browser automation. Whoever reaches the port controls the app, so there is none unless the user asks for it. */
function devToolsPort(): string[] {
  const port = process.env.TARVIO_DEVTOOLS_PORT
  return port && /^\d+$/.test(port) ? [`--remote-debugging-port=${port}`] : []
}

function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}

function isDark(color: string): boolean {
  const [red = 0, green = 0, blue = 0] = Buffer.from(color.slice(1), 'hex')
  return red + green + blue < 3 * 128
}
