/** Which window lies over an element of a program. */
import type { Rectangle, WindowInfo } from './desktop.ts'
import type { ElementBox } from './elements.ts'

const MIN_SHARED_AREA = 0.6

type Point = { x: number; y: number }

/** `frame` is that of the element's own window; without it, any window of the program may be on top. */
export function findCover(
  visibleWindows: WindowInfo[],
  appPid: number | null,
  point: Point,
  frame?: ElementBox,
): WindowInfo | null {
  const top = visibleWindows.find(({ bounds }) => bounds && contains(bounds, point))
  const own = visibleWindows.filter(({ ownerPID }) => ownerPID === appPid)
  // In a sandbox of its own a program gives its windows another number than the accessibility service knows.
  if (!top || own.length === 0) return null
  if (!frame) return own.includes(top) ? null : top
  // Menus are no windows of the list; they lie above all.
  const [window] = own
    .filter(({ bounds }) => likeness(bounds, frame) >= MIN_SHARED_AREA)
    .toSorted((one, other) => likeness(other.bounds, frame) - likeness(one.bounds, frame))
  return window && window !== top ? top : null
}

/** What the accessibility service takes for the window may include its title bar and its shadow. */
function likeness(bounds: WindowInfo['bounds'], [x, y, width, height]: ElementBox): number {
  if (!bounds) return 0
  const sharedWidth = Math.min(bounds.x + bounds.width, x + width) - Math.max(bounds.x, x)
  const sharedHeight = Math.min(bounds.y + bounds.height, y + height) - Math.max(bounds.y, y)
  const larger = Math.max(bounds.width * bounds.height, width * height)
  return sharedWidth > 0 && sharedHeight > 0 ? (sharedWidth * sharedHeight) / larger : 0
}

export function contains({ x, y, width, height }: Rectangle, point: Point): boolean {
  return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height
}
