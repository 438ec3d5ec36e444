/** Keeps what the overlay shows on the screen: the main process is told where that is, and moves the window if it must. */
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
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

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings
  }

  reportBoundsToMain = () => {
    const { tarvio, hitAreas } = this.#surroundings
    const bounds = hitAreas.measureContentBounds()
    if (bounds) tarvio.reportContentBounds(bounds)
  }

  /** Returns the function that ends it. */
  follow(): () => void {
    const { tarvio, sessions, theme } = this.#surroundings
    let settling: ReturnType<typeof setTimeout>
    const layoutChanged = () => {
      clearTimeout(settling)
      settling = setTimeout(this.reportBoundsToMain, LAYOUT_SETTLED_MS)
    }
    const endings = [
      tarvio.onWindowShown(this.#shown),
      theme.subscribe((now, before) => now.expandedUI !== before.expandedUI && layoutChanged()),
      sessions.subscribe((now, before) => {
        if (LAYOUT.some((field) => now[field] !== before[field])) layoutChanged()
        if (before.browserPanelOpen && !now.browserPanelOpen) this.#browserPanelClosed()
      }),
      followScreenHeight(),
      () => clearTimeout(settling),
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

/** Panels must fit on the screen, not only into the window, which may be higher. */
function followScreenHeight(): () => void {
  const listening = new AbortController()
  const read = () =>
    document.documentElement.style.setProperty('--tarvio-work-h', `${screen.availHeight || innerHeight}px`)
  addEventListener('resize', read, { signal: listening.signal })
  read()
  return () => listening.abort()
}
