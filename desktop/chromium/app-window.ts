import { EventEmitter } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AppWindow, Off, Rect, WindowEvents, WindowOptions } from '../desktop-shell.ts'
import { ChromiumPage, type PageServices } from './app-page.ts'
import type { AppPage } from './app-pages.ts'
import type { WindowState } from './in-page/page-setup.ts'
import type { ChromiumScreen } from './screen.ts'
import type { WindowBrowser, WindowTarget } from './window-browser.ts'
import { isTransparent, type WindowGround } from './window-ground.ts'

/** Where the desktop would be seen there is dotted paper, with light on what stands at the window's lower edge. */
const FOLLOW_THEME = `{
  const ground = new CSSStyleSheet()
  ground.replaceSync(\`:root {
    --dot: color-mix(in srgb, var(--tarvio-text-primary) 14%, transparent);
    background:
      radial-gradient(80% 70% at 50% 100%, color-mix(in srgb, var(--tarvio-surface-primary) 45%, transparent), transparent),
      radial-gradient(var(--dot) 1px, transparent 1.5px) 50% 100% / 24px 24px,
      var(--tarvio-code-bg);
  }\`)
  document.adoptedStyleSheets.push(ground)

  const root = document.documentElement
  const tell = () => tellHost('ground', getComputedStyle(root).getPropertyValue('--tarvio-code-bg').trim())
  new MutationObserver(tell).observe(root, { attributeFilter: ['class'] })
  tell()
}`
/** A window that is still being restored ignores where it should go. */
const RESTORED_AFTER_MS = 50
/** Some desktops move a window by steps and name each as its place. */
const SETTLED_AFTER_MS = 300

export interface WindowSurroundings {
  readonly browser: WindowBrowser
  readonly screen: ChromiumScreen
  readonly pages: PageServices
  readonly ground: WindowGround
  /** The window could not be opened. */
  failed(error: Error): void
  pageLoaded(page: AppPage): void
  told(subject: string, value: unknown, from: AppPage): void
}

type Opened = { target: WindowTarget; page: ChromiumPage; windowId: number }

/**
 * A window of the browser without tabs and address bar. It has a title bar, is opaque and does not stay on top. Hidden, it is
 * minimised, because only the task bar or a second start of the app can bring it back.
 */
export class ChromiumWindow implements AppWindow {
  readonly id: number
  readonly #options: WindowOptions
  readonly #surroundings: WindowSurroundings
  readonly #events = new EventEmitter<WindowEvents>().setMaxListeners(0)
  /** What the app asks of the window before it is there is done when it is. */
  readonly #opened: Promise<Opened>
  #page: ChromiumPage | null = null
  #bounds: Rect = { x: 0, y: 0, width: 0, height: 0 }
  #lastStep: Promise<unknown> = Promise.resolve()
  #unsettledMoves = 0
  #gone = false
  #loaded = false
  #wasReady = false
  #visible = true
  #movedWhileHidden = false
  #focused = false

  constructor(id: number, options: WindowOptions, surroundings: WindowSurroundings) {
    this.id = id
    this.#options = options
    this.#surroundings = surroundings
    this.#opened = this.#open()
    this.#opened.catch((error) => {
      if (this.#gone) return
      surroundings.failed(error)
      this.#crash(`not opened: ${errorMessage(error)}`, -1)
    })
    this.loadQuery(options.query ?? {})
  }

  get gone(): boolean {
    return this.#gone
  }

  get loaded(): boolean {
    return this.#loaded
  }

  get visible(): boolean {
    return this.#visible
  }

  get focused(): boolean {
    return this.#focused
  }

  /** For the host's own use; null until it has loaded. */
  get page(): AppPage | null {
    return this.#loaded ? this.#page : null
  }

  bounds(): Rect {
    return this.#bounds
  }

  moveTo(x: number, y: number) {
    const { width, height } = this.#bounds
    this.#bounds = { ...this.#surroundings.screen.keepTitleBarInReach({ x, y, width, height }), width, height }
    if (this.#visible) this.#place()
    else this.#movedWhileHidden = true
  }

  show() {
    if (this.#gone) return
    if (!this.#visible) {
      this.#arrange({ windowState: 'normal' })
      if (this.#movedWhileHidden) this.#place()
      this.#movedWhileHidden = false
    }
    this.#inTurn(({ target }) => target.page.send('Page.bringToFront'))
    this.#setVisible(true)
  }

  hide() {
    if (this.#gone) return
    this.#arrange({ windowState: 'minimized' })
    this.#setVisible(false)
  }

  setClickThrough() {}

  setOutOfReach() {} // what moves the pointer on Linux sees to it

  setCaptureProtection(): boolean {
    return false
  }

  loadQuery(query: Record<string, string>) {
    this.#loaded = false
    this.#whenOpen(({ page }) => page.load(query))
  }

  push(channel: string, ...args: unknown[]) {
    if (!this.#gone) this.#page?.push(channel, args)
  }

  destroy() {
    this.#whenOpen(({ target }) => this.#surroundings.browser.closeWindow(target))
    this.#end()
  }

  on<K extends keyof WindowEvents>(event: K, run: (...args: WindowEvents[K]) => void): Off {
    const listeners = this.#events as EventEmitter
    listeners.on(event, run)
    return () => listeners.off(event, run)
  }

  async #open(): Promise<Opened> {
    const { browser, screen } = this.#surroundings
    const { title, background, place } = this.#options
    const ground = this.#surroundings.ground.behind(background)
    const displaysKnown = screen.known
    if (displaysKnown) this.#bounds = screen.keepTitleBarInReach(place())

    const target = await browser.openWindow({ title, background: ground, place: displaysKnown ? this.#bounds : null })
    target.on('crashed', (reason, exitCode) => this.#crash(reason, exitCode))
    target.on('closed', () => this.#end())
    const page = new ChromiumPage({
      ...this.#options,
      window: this,
      target,
      services: this.#surroundings.pages,
      loaded: () => this.#pageLoaded(page),
      told: (subject, value) => this.#told(subject, value, page),
    })
    this.#page = page
    const [{ windowId }] = await Promise.all([
      target.browser.send('Browser.getWindowForTarget', { targetId: target.id }),
      screen.readDisplays(target.page),
      target.page.send('Emulation.setDefaultBackgroundColorOverride', { color: toRgb(ground) }),
      page.prepare(),
    ])
    if (!displaysKnown) this.#bounds = screen.keepTitleBarInReach(place())
    const { x: left, y: top, width, height } = this.#bounds
    target.browser.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
    return { target, page, windowId }
  }

  #whenOpen(run: (opened: Opened) => unknown) {
    this.#opened.then(run).catch(() => {}) // the window has gone, or never came, which is told elsewhere
  }

  #place() {
    this.#arrange({ left: Math.round(this.#bounds.x), top: Math.round(this.#bounds.y) })
  }

  #arrange(bounds: { windowState: 'normal' | 'minimized' } | { left: number; top: number }) {
    this.#unsettledMoves++
    this.#inTurn(async ({ target, windowId }) => {
      await target.browser.send('Browser.setWindowBounds', { windowId, bounds })
      if ('windowState' in bounds) await delay(RESTORED_AFTER_MS)
    }).finally(() => setTimeout(() => this.#unsettledMoves--, SETTLED_AFTER_MS).unref())
  }

  #inTurn(step: (opened: Opened) => Promise<unknown>): Promise<unknown> {
    this.#lastStep = this.#lastStep
      .then(() => this.#opened)
      .then(step)
      .catch(() => {}) // the window is gone, or the user has maximised it
    return this.#lastStep
  }

  #pageLoaded(page: AppPage) {
    if (this.#gone) return
    this.#loaded = true
    if (isTransparent(this.#options.background)) page.evaluate(FOLLOW_THEME).catch(() => {}) // the page has gone again
    this.#surroundings.pageLoaded(page)
    if (!this.#wasReady) this.#events.emit('ready')
    this.#wasReady = true
    this.#events.emit('loaded')
  }

  #told(subject: string, value: unknown, page: AppPage) {
    if (this.#gone) return
    if (subject === 'window-state') this.#learn(value as WindowState)
    else if (subject === 'ground') this.#surroundings.ground.keep(value)
    else if (subject === 'displays-changed') this.#surroundings.screen.readDisplays(page.devtools).catch(() => {})
    else this.#surroundings.told(subject, value, page)
  }

  #learn({ focused, hidden, dark, closing, pointer, ...bounds }: WindowState) {
    const mayHaveChanged = hidden === this.#visible || !isDeepStrictEqual(bounds, this.#bounds)
    if (mayHaveChanged && !closing) this.#askBrowser()
    if (closing && this.#visible) this.#bounds = bounds // the browser would answer too late
    this.#setFocused(focused)
    this.#surroundings.screen.learn({ dark, pointer })
  }

  /** The page learns late where its window is, and under automation always takes itself to be visible. */
  #askBrowser() {
    this.#whenOpen(async ({ target, windowId }) => {
      const { bounds } = await target.browser.send('Browser.getWindowBounds', { windowId })
      if (this.#unsettledMoves > 0) return
      const { left: x, top: y, width, height, windowState } = bounds
      const isMinimized = windowState === 'minimized'
      if (!isMinimized) this.#bounds = { x, y, width, height } // else they are not those that it comes back to
      this.#setVisible(!isMinimized)
    })
  }

  #setVisible(visible: boolean) {
    if (visible === this.#visible || this.#gone) return
    this.#visible = visible
    this.#events.emit(visible ? 'show' : 'hide')
  }

  #setFocused(focused: boolean) {
    if (focused === this.#focused) return
    this.#focused = focused
    this.#events.emit(focused ? 'focus' : 'blur')
  }

  #crash(reason: string, exitCode: number) {
    if (this.#gone) return
    this.#loaded = false
    this.#events.emit('crashed', reason, exitCode)
    this.destroy() // nothing brings the page back, so the window would stay empty
  }

  #end() {
    if (this.#gone) return
    this.#gone = true
    this.#loaded = this.#visible = this.#focused = false
    this.#events.emit('closed')
  }
}

function toRgb(color: string) {
  const [r, g, b] = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16))
  return { r, g, b, a: 1 }
}
