/*
 * Keeps the list of open windows and links them with the rest of the app. Each window gets
 * callbacks that turn its page loads and the values its page tells into events, and `onLoaded`,
 * `hear` and `onFileGiven` listen to these. Requests take another way, through page services that
 * all windows share and that look up the app's handlers at each call. A window leaves the list
 * when it closes, and the last one to go sets off `allClosed`.
 */
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { AppWindow, Off, PageCalls, PageFile, WindowHost, WindowLook, WindowOptions } from '../desktop-shell.ts'
import type { PageServices } from './app-page.ts'
import type { AppPage, AppPages, HostDialog } from './app-pages.ts'
import { ChromiumWindow } from './app-window.ts'
import { isHeadless } from './headless.ts'
import { askInDialog } from './host-dialog.ts'
import { readForPage } from './page-requests.ts'
import { keepTimeZoneOfPages } from './page-time-zone.ts'
import type { ChromiumScreen } from './screen.ts'
import type { WindowBrowser } from './window-browser.ts'
import type { WindowGround } from './window-ground.ts'

/**
 * Bounds the wait for the pages, so that one that hangs cannot keep the app from ending.
 */
const MAX_SAVING_MS = 2_000

type Options = {
  browser: WindowBrowser
  screen: ChromiumScreen
  ground: WindowGround
  /** Holds the built pages and the page script. */
  buildFolder: string
  /** A window could not be opened; `first`: none ever was, so the user has nothing to see. */
  cannotOpen: (error: Error, first: boolean) => void
}

/** All windows of the app, and the way to their pages for the system facilities. */
export class ChromiumWindows implements WindowHost, AppPages {
  readonly floatingOverlays = isHeadless()
  readonly #options: Options
  readonly #windows: ChromiumWindow[] = []
  readonly #events = new EventEmitter<{ pageLoaded: [page: AppPage]; allClosed: [] }>().setMaxListeners(0)
  readonly #subjects = new EventEmitter().setMaxListeners(0)
  /**
   * Asks for the pages anew at each call; windows that have not loaded have none and drop out.
   */
  readonly #leaveTimeZone = keepTimeZoneOfPages(() => this.#windows.flatMap(({ page }) => page ?? []))
  #pageServices: PageServices | null = null
  #calls: PageCalls | null = null
  #readAttachment: ((url: string) => Promise<PageFile>) | null = null
  #lastId = 0
  #anyLoaded = false

  constructor(options: Options) {
    this.#options = options
  }

  expect({ title, background }: WindowLook) {
    const { browser, ground } = this.#options
    // Resolves the background just as a window does when it opens, so the one opened ahead has the
    // ground that will be asked for.
    browser.openAhead({ title, background: ground.behind(background) })
  }

  open(options: WindowOptions): AppWindow {
    const { browser, screen, ground, cannotOpen } = this.#options
    const window = new ChromiumWindow(++this.#lastId, options, {
      browser,
      screen,
      ground,
      pages: this.#services(),
      // Judged when the failure comes, not when the window was asked for: once any page has
      // loaded, no later failure counts as the first.
      failed: (error) => cannotOpen(error, !this.#anyLoaded),
      pageLoaded: (page) => {
        this.#anyLoaded = true
        this.#events.emit('pageLoaded', page)
      },
      told: (subject, value, from) => this.#subjects.emit(subject, value, from),
    })
    this.#windows.push(window)
    window.on('closed', () => {
      // A window emits 'closed' once at most, so it is still in the list here. An index of -1
      // would remove the newest window instead.
      this.#windows.splice(this.#windows.indexOf(window), 1)
      if (this.#windows.length === 0) this.#events.emit('allClosed')
    })
    return window
  }

  /**
   * A copy, because `destroy` takes a window out of the list at once, and a loop over the list
   * itself would skip every second one.
   */
  all(): AppWindow[] {
    return [...this.#windows]
  }

  serve(calls: PageCalls) {
    this.#calls = calls
  }

  serveAttachments(run: (url: string) => Promise<PageFile>) {
    this.#readAttachment = run
  }

  onFileGiven(run: (path: string) => void) {
    this.hear('file-given', (path) => run(path as string))
  }

  onAllClosed(run: () => void) {
    this.#events.on('allClosed', run)
  }

  /** Resolves when the browser has saved the pages' data. */
  async closeAll(): Promise<void> {
    // The pages save while their windows still stand, then the windows go, and the browser comes
    // last because it has to close them.
    this.#leaveTimeZone()
    await this.#letPagesSave()
    for (const window of this.all()) window.destroy()
    await this.#options.browser.close()
  }

  /** The browser tells a page of its end only when the window has gone, and with it the page's way to the app. */
  async #letPagesSave() {
    // A window without a loaded page gives undefined, which counts as settled. A page that fails
    // does not stop the wait for the others.
    const told = this.#windows.map(({ page }) => page?.evaluate("dispatchEvent(new Event('pagehide'))"))
    await Promise.race([Promise.allSettled(told), delay(MAX_SAVING_MS)])
  }

  current(): AppPage | null {
    const loaded = this.#windows.filter(({ page }) => page)
    // New windows join at the end, so the last loaded one is the newest.
    return (loaded.find(({ focused }) => focused) ?? loaded.at(-1))?.page ?? null
  }

  onLoaded(run: (page: AppPage) => void): Off {
    this.#events.on('pageLoaded', run)
    return () => this.#events.off('pageLoaded', run)
  }

  hear(subject: string, run: (value: unknown, from: AppPage) => void): Off {
    this.#subjects.on(subject, run)
    return () => this.#subjects.off(subject, run)
  }

  ask(dialog: HostDialog): Promise<unknown> {
    return askInDialog(dialog, this.#options.browser, this.#services().script)
  }

  #services(): PageServices {
    const { buildFolder } = this.#options
    // Made when first needed and then kept, so the script is read from the disk once for all
    // windows and dialogs.
    this.#pageServices ??= {
      script: readFileSync(join(buildFolder, 'chromium-page-script.js'), 'utf8'),
      // Reads the field at each request, so `serveAttachments` may also be called after windows
      // have opened.
      read: (url) => readForPage(url, join(buildFolder, 'pages'), this.#readAttachment),
      calls: {
        request: async (from, channel, args) => {
          // A request needs an answer, so without a handler it fails in the page, whereas a
          // message is dropped.
          if (!this.#calls) throw new Error(`Nobody answers '${channel}'`)
          return this.#calls.request(from, channel, args)
        },
        message: (from, channel, args) => this.#calls?.message(from, channel, args),
      },
    }
    return this.#pageServices
  }
}
