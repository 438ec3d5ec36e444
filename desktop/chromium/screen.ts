import { isDeepStrictEqual } from 'node:util'
import type { DevTools, Display, Point, Rect, ScreenHost } from '../desktop-shell.ts'

const FULL_HD = { x: 0, y: 0, width: 1920, height: 1080 }
/** No system tells how high it is. */
const TITLE_BAR_HEIGHT = 40

/** An older browser tells only of the display that its window is on. */
const OWN_SCREEN = `({
  id: 'own',
  isPrimary: true,
  left: screen.availLeft,
  top: screen.availTop,
  width: screen.width,
  height: screen.height,
  availLeft: screen.availLeft,
  availTop: screen.availTop,
  availWidth: screen.availWidth,
  availHeight: screen.availHeight,
})`

type DisplayChange = Parameters<Parameters<ScreenHost['onDisplays']>[0]>[0]
type ScreenInfo = {
  id: string
  isPrimary: boolean
  left: number
  top: number
  width: number
  height: number
  availLeft: number
  availTop: number
  availWidth: number
  availHeight: number
}

/** What the windows' pages tell about displays, pointer and theme; before the first of them, an assumption. */
export class ChromiumScreen implements ScreenHost {
  readonly #displayListeners: ((change: DisplayChange, display: Display) => void)[] = []
  readonly #darkListeners: ((dark: boolean) => void)[] = []
  #displays: Display[] = [{ id: 'assumed', primary: true, bounds: FULL_HD, workArea: FULL_HD }]
  #known = false
  #pointer: Point = { x: 0, y: 0 }
  #dark = false

  /** False until the first window has told its displays. */
  get known(): boolean {
    return this.#known
  }

  displays(): Display[] {
    return this.#displays
  }

  pointer(): Point {
    return this.#pointer
  }

  dark(): boolean {
    return this.#dark
  }

  onDark(run: (dark: boolean) => void) {
    this.#darkListeners.push(run)
  }

  onDisplays(run: (change: DisplayChange, display: Display) => void) {
    this.#displayListeners.push(run)
  }

  /**
   * Windows are placed without a thought to their title bar, and some are larger than a small display. Without the whole of it
   * at hand the user could neither move nor close them, so the edges that would be out of reach give way.
   */
  keepTitleBarInReach(window: Rect): Rect {
    const middle = { x: window.x + window.width / 2, y: window.y + window.height / 2 }
    const area = this.#displays.find(({ bounds }) => contains(bounds, middle))?.workArea
    if (!area) return window
    const y = Math.max(window.y, area.y + TITLE_BAR_HEIGHT)
    const bottom = Math.min(window.y + window.height, area.y + area.height)
    const { x, width } = window.width > area.width ? area : window
    return { x, y, width, height: bottom - y }
  }

  async readDisplays(page: DevTools) {
    const screens = await readScreens(page)
    const before = this.#displays
    this.#displays = screens.map(toDisplay)
    if (this.#known) this.#reportChanges(before)
    this.#known = true
  }

  learn({ dark, pointer }: { dark: boolean; pointer: Point | null }) {
    if (pointer) this.#pointer = pointer
    if (dark === this.#dark) return
    this.#dark = dark
    for (const run of this.#darkListeners) run(dark)
  }

  #reportChanges(before: Display[]) {
    const report = (change: DisplayChange, display: Display) => {
      for (const run of this.#displayListeners) run(change, display)
    }
    for (const display of this.#displays) {
      const earlier = before.find(({ id }) => id === display.id)
      if (!earlier) report('added', display)
      else if (!isDeepStrictEqual(earlier, display)) report('changed', display)
    }
    for (const display of before) {
      if (!this.#displays.some(({ id }) => id === display.id)) report('removed', display)
    }
  }
}

async function readScreens(page: DevTools): Promise<ScreenInfo[]> {
  const all = await page.send('Emulation.getScreenInfos').catch(() => null)
  if (all) return all.screenInfos
  const own = await page.send('Runtime.evaluate', { expression: OWN_SCREEN, returnByValue: true })
  return [own.result.value]
}

function contains({ x, y, width, height }: Rect, point: Point): boolean {
  return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height
}

function toDisplay(screen: ScreenInfo): Display {
  return {
    id: screen.id,
    primary: screen.isPrimary,
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
  }
}
