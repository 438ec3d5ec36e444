/** Clicks at points of the whole desktop. */
import { contains, findCover } from '../desktop/covering-window.ts'
import type { ClickType, DesktopInput, WindowInfo } from '../desktop/desktop.ts'
import type { ElementBox } from '../desktop/elements.ts'
import type { ActionRun } from './action-run.ts'
import type { Point } from './element-lookup.ts'

/** Those that a model can choose for an element. */
export type ElementClick = Extract<ClickType, 'single' | 'double' | 'right'>

const PIXEL_CHECK_DELAY_MS = 100

const CLICKS: Record<ElementClick, (input: DesktopInput, point: Point) => Promise<void>> = {
  single: (input, { x, y }) => input.clickAt(x, y),
  double: (input, { x, y }) => input.doubleClickAt(x, y),
  right: (input, { x, y }) => input.rightClickAt(x, y),
}

/** A press over the accessibility service comes first, since it needs no pointer. It takes only what can be clicked anywhere. */
export async function clickWithFallback(run: ActionRun, point: Point, clickType: ElementClick): Promise<void> {
  const { x, y } = point
  const displays = run.desktop.screen.listDisplays()
  const isOnDisplay = displays.some(({ originX, originY, width, height }) =>
    contains({ x: originX, y: originY, width, height }, point),
  )
  if (!isOnDisplay) throw new Error(`Coordinates (${x},${y}) are off-screen for all displays`)

  const { elements } = run
  // The service presses what belongs to the program at that point, even behind the window of another one.
  if (clickType === 'single' && elements && !(await findCoveringWindow(run, point))) {
    const pressed = await run.press(elements.bridge.clickAtPosition(x, y, elements.appPid))
    if (pressed.success) return run.log(`[click] AXPress via elementAtPosition (${x},${y}) — success`)
    run.log(`[click] AXPress at (${x},${y}) failed: ${pressed.reason} — falling back to CGEvent`)
  }
  await CLICKS[clickType](run.input, point)
}

/** Answers afterwards whether the click has changed anything there, as far as that can be told. */
export async function preparePixelCheck(run: ActionRun, { x, y }: Point): Promise<() => Promise<boolean>> {
  const { screen } = run.desktop
  const before = await screen.captureRegionHash(x, y).catch(() => '')
  return async () => {
    if (!before) return true
    await run.pause(PIXEL_CHECK_DELAY_MS)
    const after = await screen.captureRegionHash(x, y).catch(() => '')
    if (after !== before) return true
    run.log(`[pixel-check] Click at (${x},${y}): pixels unchanged — possible miss`)
    return false
  }
}

/** Answers what to add to the message. */
export async function clickAndCheck(run: ActionRun, point: Point, clickType: ElementClick): Promise<string> {
  const hasChanged = await preparePixelCheck(run, point)
  await clickWithFallback(run, point, clickType)
  return (await hasChanged()) ? '' : ' [pixels unchanged]'
}

/**
 * Brings the program whose element is meant to the front where another one's window lies over it. Answers the window that stays
 * there, such as a dialog of the same program. `frame` is that of the element's own window.
 */
export async function uncover(run: ActionRun, point: Point, frame?: ElementBox): Promise<WindowInfo | null> {
  const { appPid } = run.context
  const covering = await findCoveringWindow(run, point, frame)
  if (appPid === null || !covering || covering.ownerPID === appPid) return covering
  await run.raise(appPid)
  return findCoveringWindow(run, point, frame)
}

async function findCoveringWindow(run: ActionRun, point: Point, frame?: ElementBox): Promise<WindowInfo | null> {
  const { visibleWindows } = await run.desktop.windows.listVisibleWindows()
  return findCover(visibleWindows, run.context.appPid, point, frame)
}
