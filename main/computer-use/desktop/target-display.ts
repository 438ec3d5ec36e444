/** The one display that a model works on, and its pictures. */
import { createHash } from 'node:crypto'
import type { AppWindow, ScreenHost, WindowHost } from '../../../desktop/desktop-shell.ts'
import type { DesktopInput, DesktopScreen, DesktopWindows, DisplayGeometry } from './desktop.ts'
import type { DesktopSystem } from './desktop-system.ts'
import { findDisplayNear, findDisplayOf, UNKNOWN_DISPLAY } from './displays.ts'
import type { InputDaemonCommand } from './input-command.ts'
import type { InputDaemon } from './input-daemon.ts'

/** The models never see the app's own windows. */
const OWN_BUNDLE_ID = 'com.tarvio.app'
const SCREENSHOT_QUALITY = 70
const REGION_QUALITY = 75
const COMPARED_QUALITY = 50
const HASH_LENGTH = 16

type Dependencies = {
  system: Pick<DesktopSystem, 'open' | 'listDisplays'>
  daemon: Pick<InputDaemon, 'sendCommand'>
  shell: { windows: Pick<WindowHost, 'all'>; screen: Pick<ScreenHost, 'displays'> }
  windows: Pick<DesktopWindows, 'listVisibleWindows'>
  input: Pick<DesktopInput, 'getCursorPosition'>
  log: (message: string) => void
}

export class TargetDisplay implements DesktopScreen {
  readonly #dependencies: Dependencies
  /**
   * Kept as an id and looked up anew each time. While that display is unplugged the pin is passed
   * over, not forgotten, and works again once the id is listed.
   */
  #pinnedId: string | null = null
  /**
   * Only its id is used later on, so a run gets the current geometry rather than this snapshot.
   */
  #ofSession: DisplayGeometry | null = null
  #overlay: AppWindow | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  open(): Promise<void> {
    return this.#dependencies.system.open()
  }

  listDisplays(): DisplayGeometry[] {
    return this.#dependencies.system.listDisplays()
  }

  selectTargetDisplay(id: string): DisplayGeometry | null {
    if (!id || id === 'auto') {
      this.clearTargetDisplayOverride()
      return null
    }
    const display = this.#find(id)
    // An unknown id changes nothing: the earlier pin stays, and the caller gets null.
    if (display) this.#pinnedId = display.id
    return display ?? null
  }

  getTargetDisplayOverrideId(): string | null {
    return this.#pinnedId
  }

  clearTargetDisplayOverride(): void {
    this.#pinnedId = null
  }

  cacheTargetDisplay(): DisplayGeometry {
    // The first one listed counts as the main display. The placeholder has a null id, which later
    // lookups may not find; the main display is then used.
    this.#ofSession = this.listDisplays()[0] ?? UNKNOWN_DISPLAY
    return this.#ofSession
  }

  clearCachedTargetDisplay(): void {
    this.#ofSession = null
  }

  setOverlayWindow(window: AppWindow | null): void {
    this.#overlay = window
  }

  async getTargetDisplay(): Promise<DisplayGeometry> {
    await this.open()
    const pinned = this.#pinnedId && this.#find(this.#pinnedId)
    // It may have got another size meanwhile, or be gone.
    const ofSession = this.#ofSession && (this.#find(this.#ofSession.id) ?? this.#main)
    // `||` lets a pin whose display is gone fall through to the run, and then to the app's own
    // window.
    const chosen = pinned || ofSession || this.#findByAppWindow()
    // These two ask other parts of the system, so they run one after the other and only while
    // nothing has been found. The main display ends the chain, so there is always a result.
    return chosen || (await this.#findByActiveWindow()) || (await this.#findByPointer()) || this.#main
  }

  async localToAbsolutePoint(x: number, y: number) {
    // Rounding and clamping would let NaN through to the pointer, so it is refused here, before a
    // display is looked up.
    if (!Number.isFinite(x) || !Number.isFinite(y)) throw new Error(`${x}, ${y} is no place on the screen.`)
    const display = await this.getTargetDisplay()
    // Rounds first, then holds the value between 0 and length - 1. On a width of 1920, 5000
    // becomes 1919 and -20 becomes 0.
    const within = (value: number, length: number) => Math.min(Math.max(0, Math.round(value)), length - 1)
    return {
      x: display.originX + within(x, display.width),
      y: display.originY + within(y, display.height),
      display,
    }
  }

  async captureScreenshot(): Promise<string> {
    // A display without an id leaves `displayId` out of the command; any other id goes to the
    // daemon as a number.
    const { id, width, height } = await this.getTargetDisplay()
    return this.#takePicture('screenshot failed', {
      action: 'screenshot',
      ...(id !== null && { displayId: Number(id) }),
      excludeBundleId: OWN_BUNDLE_ID,
      ...screenshotSizeFor(width, height),
      quality: SCREENSHOT_QUALITY,
    })
  }

  async captureRegion(x: number, y: number, width: number, height: number): Promise<string> {
    // Takes coordinates of the whole desktop, not of the target display, and passes them on
    // without clamping.
    return this.#takePicture('region capture failed', regionCommand(x, y, width, height, REGION_QUALITY))
  }

  async captureRegionHash(x: number, y: number, size = 100): Promise<string> {
    await this.open()
    const half = Math.round(size / 2)
    // The edge to stop at is that of the display around the point, not 0, since a display left of
    // the main one has negative coordinates. For x -1430 and size 100, -1480 is raised to an
    // origin of -1440.
    const { originX, originY } = findDisplayNear({ x, y }, this.listDisplays()) ?? UNKNOWN_DISPLAY
    const command = regionCommand(
      Math.max(originX, x - half),
      Math.max(originY, y - half),
      size,
      size,
      COMPARED_QUALITY,
    )
    const { ok, data } = await this.#dependencies.daemon.sendCommand(command)
    // An empty string stands for "no picture", so two empty results do not show that the screen
    // stayed the same. A rejected command still rejects here.
    if (!ok || !data) return ''
    return createHash('md5').update(Buffer.from(data, 'base64')).digest('hex').slice(0, HASH_LENGTH)
  }

  async #takePicture(failure: string, command: InputDaemonCommand): Promise<string> {
    const { ok, data, error } = await this.#dependencies.daemon.sendCommand(command)
    // A reply that is ok but carries no data counts as a failure too, so callers never get an
    // empty picture.
    if (!ok || !data) throw new Error(error || failure)
    return `data:image/jpeg;base64,${data}`
  }

  get #main(): DisplayGeometry {
    return this.listDisplays()[0] ?? UNKNOWN_DISPLAY
  }

  #find(id: string | null): DisplayGeometry | undefined {
    return this.listDisplays().find((display) => display.id === id)
  }

  #findByAppWindow(): DisplayGeometry | undefined {
    const { shell, log } = this.#dependencies
    // A closed overlay is passed over although the field still holds it.
    const overlay = this.#overlay?.gone ? null : this.#overlay
    const all = shell.windows.all().filter(({ gone }) => !gone)
    const rank = ({ focused, visible }: AppWindow) => (focused ? 0 : visible ? 1 : 2)
    // Focused windows come first, then visible ones, then the rest. The sort is stable, so equals
    // keep the shell's order.
    const window = overlay ?? all.toSorted((one, other) => rank(one) - rank(other))[0]
    if (!window) return undefined
    const { x, y, width, height } = window.bounds()
    // Where the desktop is enlarged, the shell counts in larger points than X11.
    const main = shell.screen.displays().find(({ primary }) => primary)
    // Both widths belong to the main display: 1920 in the system's points against 960 in the
    // shell's gives 2, and a window at 1000 is then looked for at 2000. That one factor is applied
    // to position and size alike.
    const scale = main ? this.#main.width / main.bounds.width : 1
    const place = { x: x * scale, y: y * scale, width: width * scale, height: height * scale }
    const display = findDisplayOf(place, this.listDisplays())
    if (!display) return undefined
    const found = `id=${display.id} origin=${display.originX},${display.originY} size=${display.width}x${display.height}`
    const from = `window bounds=${x},${y} ${width}x${height}, registered=${window === overlay}`
    log(`[display] resolved via overlay window: ${found} (${from})`)
    return display
  }

  async #findByActiveWindow(): Promise<DisplayGeometry | undefined> {
    const { activeWindow } = await this.#dependencies.windows.listVisibleWindows()
    if (!activeWindow?.bounds) return undefined
    const { x, y, width, height } = activeWindow.bounds
    // Uses the centre, unlike the app's own window, which goes by the largest shared area.
    return findDisplayNear({ x: x + width / 2, y: y + height / 2 }, this.listDisplays())
  }

  /**
   * A pointer that can't be read must not fail the whole search, which still has the main display
   * to fall back on.
   */
  async #findByPointer(): Promise<DisplayGeometry | undefined> {
    try {
      return findDisplayNear(await this.#dependencies.input.getCursorPosition(), this.listDisplays())
    } catch {
      return undefined
    }
  }
}

function regionCommand(x: number, y: number, width: number, height: number, quality: number): InputDaemonCommand {
  // The command carries whole numbers only. `Math.round` ignores the index that `map` passes
  // along.
  const [regionX, regionY, regionW, regionH] = [x, y, width, height].map(Math.round) as [number, number, number, number]
  return { action: 'screenshot_region', regionX, regionY, regionW, regionH, excludeBundleId: OWN_BUNDLE_ID, quality }
}

/** Models read coordinates off the picture, which has another size than the display. */
export function describePictureSize({ width, height }: Pick<DisplayGeometry, 'width' | 'height'>): string {
  // Comes from the same function that sizes the screenshot, so what the model is told matches the
  // picture it gets.
  const shown = screenshotSizeFor(width, height)
  return `The picture is ${shown.width}x${shown.height}, the display ${width}x${height}. Coordinates count in the display's points.`
}

/** As large as the models look at a picture of this shape. */
export function screenshotSizeFor(width: number, height: number): { width: number; height: number } {
  // The limits are inclusive and checked from wide to narrow: 1920x1080 is about 1.78 and gives
  // 1456x819, 1440x900 is 1.6 and gives 1311x819. Below 1.2, upright displays included, the
  // picture is square, so its two axes may be scaled differently.
  const ratio = width / height
  if (ratio >= 1.7) return { width: 1456, height: 819 }
  if (ratio >= 1.5) return { width: 1311, height: 819 }
  if (ratio >= 1.2) return { width: 1092, height: 819 }
  return { width: 819, height: 819 }
}
