/** Keeps what the overlay shows on the screen: the main process is told where that is, and moves the window if it must. */
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { beyondScreen } from '../../kit/index.ts'
import type { SessionStore } from '../../state/session-store.ts'
import type { ThemeStore } from '../../state/theme-store.ts'
import type { ClickThrough } from './click-through.ts'
import type { HitAreas } from './hit-areas.ts'

/** Longer than the card and the panels move. */
const LAYOUT_SETTLED_MS = 400
const SHOWN_AGAIN_MS = 160
const LAYOUT = [
  'isExpanded',
  'marketplaceOpen',
  'skillsMarketplaceOpen',
  'connectorMarketplaceOpen',
  'orbManagerOpen',
  'activeOrbPanel',
  'browserPanelOpen',
] as const

type Surroundings = {
  tarvio: Pick<TarvioBridge, 'reportContentBounds' | 'onWindowShown' | 'embeddedBrowserHide'>
  sessions: SessionStore
  theme: ThemeStore
  hitAreas: HitAreas
  clickThrough: ClickThrough
}

export class WindowPlace {
  readonly #surroundings: Surroundings
  #settling: ReturnType<typeof setTimeout> | undefined
  /** The window is then where the pointer takes it. */
  isDragged = false

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings
  }

  reportBoundsToMain = () => {
    const { tarvio, hitAreas } = this.#surroundings
    const { top, right } = beyondScreen()
    document.documentElement.style.setProperty('--beyond-screen', `${top}px ${right}px 0 0`) // toasts keep out of there
    const bounds = hitAreas.measureContentBounds()
    if (bounds && !this.isDragged) tarvio.reportContentBounds(bounds)
  }

  layoutChanged = () => {
    clearTimeout(this.#settling)
    this.#settling = setTimeout(this.reportBoundsToMain, LAYOUT_SETTLED_MS)
  }

  /** Returns the function that ends it. */
  follow(): () => void {
    const { tarvio, sessions, theme } = this.#surroundings
    const { layoutChanged } = this
    const endings = [
      tarvio.onWindowShown(this.#shown),
      theme.subscribe((now, before) => now.expandedUI !== before.expandedUI && layoutChanged()),
      sessions.subscribe((now, before) => {
        if (LAYOUT.some((field) => now[field] !== before[field])) layoutChanged()
        if (before.browserPanelOpen && !now.browserPanelOpen) this.#browserPanelClosed()
      }),
      followScreen(layoutChanged),
      followHeights(layoutChanged),
      () => clearTimeout(this.#settling),
    ]
    this.#shown()
    layoutChanged()
    if (!sessions.getState().browserPanelOpen) this.#hideBrowser()
    return () => {
      for (const end of endings) end()
    }
  }

  /** The window takes the mouse until the pointer moves. It may not have its place yet in the first frame. */
  #shown = () => {
    const settle = () => {
      this.reportBoundsToMain()
      this.#surroundings.clickThrough.syncMouseInteractivity(true)
    }
    requestAnimationFrame(settle)
    setTimeout(settle, SHOWN_AGAIN_MS)
  }

  /** While the browser was shown, the main process decided about clicks itself. */
  #browserPanelClosed() {
    const { clickThrough } = this.#surroundings
    this.#hideBrowser()
    clickThrough.syncMouseInteractivity(true)
    requestAnimationFrame(() => clickThrough.syncMouseInteractivity())
  }

  /** Also at the start: the browser stays over a page that was reloaded. Where there is none, nothing is amiss. */
  #hideBrowser() {
    this.#surroundings.tarvio.embeddedBrowserHide().catch((error) => console.debug('[tarvio]', error))
  }
}

/**
 * Panels must fit on the screen, not only into the window, which may be higher. The screen is another one when the window was
 * moved to it, or when its own was unplugged.
 */
function followScreen(changed: () => void): () => void {
  const listening = new AbortController()
  const { signal } = listening
  const read = () =>
    document.documentElement.style.setProperty('--tarvio-work-h', `${screen.availHeight || innerHeight}px`)
  const readNew = () => {
    read()
    changed()
  }
  addEventListener('resize', read, { signal })
  ;(screen as Screen & EventTarget).addEventListener('change', readNew, { signal })
  read()
  return () => listening.abort()
}

/** The chat grows upwards with each answer, and the composer with each line. */
function followHeights(changed: () => void): () => void {
  const sizes = new ResizeObserver(changed)
  for (const part of document.querySelectorAll('.chat-card, .composer-row')) sizes.observe(part)
  return () => sizes.disconnect()
}
