/** Works with the pointer at points that a model reads off the picture, which count from the corner of the target display. */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { ScrollDirection } from '../desktop/desktop.ts'
import { getCorrectedScreenSize } from '../observation/screen-size.ts'
import { type ActionArguments, numberOf, plainTextOf } from './action-arguments.ts'
import { type ActionRun, failed, NO_ACTION, succeeded } from './action-run.ts'
import { CLICK_ACTIONS, clickTypeOf } from './click-element.ts'
import type { CuaAction, CuaActionResult } from './cua-action.ts'
import { bboxCenter, findElementBBox, type Point } from './element-lookup.ts'
import { findNumbered } from './element-target.ts'
import { clickAndCheck } from './pointer.ts'

const USUAL_SCROLL_LINES = 3
const MAX_SCROLL_LINES = 100
const SCROLL_DIRECTIONS: ScrollDirection[] = ['up', 'down', 'left', 'right']

export async function clickCoordinate(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const clickType = clickTypeOf(args['click_type'])
  const type = CLICK_ACTIONS[clickType]
  const point = await readPoint(run, args['x'], args['y'])
  if (!point) return failed('click_coordinate failed: x and y must be numbers', { type })
  const unchanged = await clickAndCheck(run, point, clickType)
  const message = `Clicked (${point.x},${point.y}) ${clickType} ${run.took}${unchanged}`
  return succeeded(message, { type, ...point, tier: 3, tierMs: run.tierMs })
}

export async function tripleClick(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const point = await readPoint(run, args['x'], args['y'])
  if (!point) return failed('triple_click failed: x and y must be numbers', { type: 'click' })
  // Nothing is compared after this click, unlike in clickCoordinate, so the message tells only
  // that it was made.
  await run.input.tripleClickAt(point.x, point.y)
  return succeeded(`Triple-clicked at (${point.x},${point.y}) ${run.took}`, clickAction(run, point))
}

export async function middleClick(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const point = await readPoint(run, args['x'], args['y'])
  if (!point) return failed('middle_click failed: x and y must be numbers', { type: 'click' })
  await run.input.middleClickAt(point.x, point.y)
  return succeeded(`Middle-clicked at (${point.x},${point.y}) ${run.took}`, clickAction(run, point))
}

/**
 * CuaActionType has no kind of its own for triple and middle clicks. Both are recorded as 'click',
 * and only the message tells them apart.
 */
function clickAction({ tierMs }: ActionRun, point: Point): CuaAction {
  return { type: 'click', ...point, tier: 3, tierMs }
}

export async function drag(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  // Each coordinate falls back by itself, so startX may be combined with y. A null falls back just
  // like a missing value.
  const start = await readPoint(run, args['startX'] ?? args['x'], args['startY'] ?? args['y'])
  const end = await readPoint(run, args['endX'] ?? args['toX'], args['endY'] ?? args['toY'])
  // Both ends are read before the button goes down, so a bad end point cannot leave a drag half
  // done.
  if (!start || !end) return failed('drag failed: startX, startY, endX and endY must be numbers', { type: 'drag' })
  await run.input.drag(start.x, start.y, end.x, end.y)
  const message = `Dragged (${start.x},${start.y}) → (${end.x},${end.y}) ${run.took}`
  return succeeded(message, { type: 'drag', ...start, toX: end.x, toY: end.y, tier: 3, tierMs: run.tierMs })
}

export async function scroll(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const elementId = plainTextOf(args['element_id']).trim() || undefined
  // Must match exactly: "Up" is not found and scrolls down.
  const direction = SCROLL_DIRECTIONS.find((name) => name === args['direction']) ?? 'down'
  const wanted = numberOf(args['amount']) ?? USUAL_SCROLL_LINES
  // Rounded first, then held between 1 and 100: 2.4 gives 2, while 0 and -5 give 1, and 500 gives
  // 100.
  const amount = Math.min(Math.max(Math.round(wanted), 1), MAX_SCROLL_LINES)
  // An element that is unknown or has no box is no failure: the scroll then happens at the centre
  // of the display, and the message names the point.
  const { x, y } = (elementId && findCenter(run, elementId)) || (await findDisplayCenter(run))
  await run.input.scroll(x, y, direction, amount)
  const message = `Scrolled ${direction} ${amount} at (${x},${y}) ${run.took}`
  return succeeded(message, { type: 'scroll', x, y, direction, amount, elementId, tier: 3, tierMs: run.tierMs })
}

/**
 * Takes the box as the model saw it, without asking the bridge where the element is by now.
 * Numbers go before ids of the tree, as for clicks.
 */
function findCenter(run: ActionRun, elementId: string): Point | undefined {
  const { tree } = run.context
  const bbox = findNumbered(run, elementId)?.bbox ?? (tree ? findElementBBox(tree, elementId) : undefined)
  return bbox && bboxCenter(bbox)
}

async function findDisplayCenter({ desktop }: ActionRun): Promise<Point> {
  const { width, height } = await getCorrectedScreenSize(desktop)
  // Half the size counts from the display's corner and has to be shifted: 1920x1080 with its
  // origin at 1920,0 gives (2880,540), not (960,540).
  return desktop.screen.localToAbsolutePoint(Math.round(width / 2), Math.round(height / 2))
}

export async function zoomRegion(run: ActionRun, args: ActionArguments): Promise<CuaActionResult> {
  const { screen } = run.desktop
  const [x, y, width, height] = ['x', 'y', 'width', 'height'].map((name) => numberOf(args[name]))
  // x and y may be 0, the corner of the display, so they are only compared with null. A width or
  // height of 0 would leave nothing to capture and is refused.
  if (x == null || y == null || !width || !height || width < 0 || height < 0) {
    return failed('zoom_region failed: x, y, width and height must be numbers', NO_ACTION)
  }
  try {
    const { x: left, y: top, display } = await screen.localToAbsolutePoint(x, y)
    // Cuts off what would reach beyond the right edge: on a display from 0 to 1920, a width of 300
    // at 1800 becomes 120. Both sides of the subtraction are points of the whole desktop. The
    // height is cut likewise.
    const shownWidth = Math.min(Math.ceil(width), display.originX + display.width - left)
    const shownHeight = Math.min(Math.ceil(height), display.originY + display.height - top)
    const picture = await screen.captureRegion(left, top, shownWidth, shownHeight)
    // Names the region as the model asked for it, in points of the display, even when less was
    // captured.
    const message = `Captured ${width}x${height} region at (${x},${y}) ${run.took}. Image attached.`
    return { ...succeeded(message, NO_ACTION), picture }
  } catch (error) {
    return failed(`zoom_region failed: ${errorMessage(error)}`, NO_ACTION)
  }
}

export async function cursorPosition(run: ActionRun): Promise<CuaActionResult> {
  const { x, y } = await run.input.getCursorPosition()
  return succeeded(`Cursor at (${x},${y}) ${run.took}`, NO_ACTION)
}

/** null for what is no point. One outside the display becomes the nearest in it. */
async function readPoint({ desktop }: ActionRun, x: unknown, y: unknown): Promise<Point | null> {
  const [localX, localY] = [numberOf(x), numberOf(y)]
  if (localX === null || localY === null) return null
  const { width, height } = await getCorrectedScreenSize(desktop)
  // The last point inside is one less than the size: on a width of 1920, 2500 becomes 1919, and -5
  // becomes 0. Clamping has to come before the shift, as the limits count from the display's
  // corner.
  const point = await desktop.screen.localToAbsolutePoint(clamp(localX, width - 1), clamp(localY, height - 1))
  // Leaves out the display that comes with the point, because callers spread the result into the
  // recorded action.
  return { x: point.x, y: point.y }
}

function clamp(value: number, max: number): number {
  return Math.min(Math.max(value, 0), max)
}
