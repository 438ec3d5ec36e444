import { isDeepStrictEqual } from 'node:util'
import type { DevTools, Display, Point, ScreenHost } from '../desktop-shell.ts'

const FULL_HD = { x: 0, y: 0, width: 1920, height: 1080 }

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

  async readDisplays(page: DevTools) {
    const { screenInfos } = await page.send('Emulation.getScreenInfos')
    const before = this.#displays
    this.#displays = (screenInfos as ScreenInfo[]).map(toDisplay)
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

function toDisplay(screen: ScreenInfo): Display {
  return {
    id: screen.id,
    primary: screen.isPrimary,
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
  }
}
