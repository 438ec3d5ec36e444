import type { AppWindow, Rect, ScreenHost } from '../../../desktop/desktop-shell.ts'
import { nearestDisplay } from '../nearest-display.ts'

const TRACED_EVENTS = ['show', 'hide', 'focus', 'blur'] as const
const TOGGLE_FOLLOW_UPS_MS = [0, 100, 400, 1200]

type Dependencies = { screen: ScreenHost; logMain: (message: string) => void; mainWindow: () => AppWindow | null }

/** Logs where the overlay stands and why it moved, for faults that show only with several desktops and displays. */
export class SpacesTrace {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    dependencies.screen.onDisplays((change, { id }) => {
      const event = `event display-${change === 'changed' ? 'metrics-changed' : change}`
      dependencies.logMain(`[spaces] ${event} id=${id}`)
      this.logState(event)
    })
  }

  logState(label: string) {
    const { screen, logMain, mainWindow } = this.#dependencies
    const window = mainWindow()
    if (!window) return logMain(`[spaces] ${label} window=none`)
    const pointer = screen.pointer()
    const display = nearestDisplay(screen.displays(), pointer)
    logMain(
      `[spaces] ${label} vis=${window.visible} focused=${window.focused} bounds=${describe(window.bounds())} ` +
        `cursor=(${pointer.x},${pointer.y}) display=${display.id} workArea=${describe(display.workArea)}`,
    )
  }

  /** The overlay moves to the display under the pointer. */
  logMove(cause: string) {
    const { screen, logMain } = this.#dependencies
    const { id } = nearestDisplay(screen.displays(), screen.pointer())
    logMain(`[spaces] ${cause} move-to-display id=${id}`)
  }

  followWindow(window: AppWindow) {
    for (const event of TRACED_EVENTS) window.on(event, () => this.logState(`event window ${event}`))
  }

  followToggle(label: string) {
    for (const ms of TOGGLE_FOLLOW_UPS_MS) setTimeout(() => this.logState(`${label} +${ms}ms`), ms)
  }
}

const describe = ({ x, y, width, height }: Rect) => `(${x},${y},${width}x${height})`
