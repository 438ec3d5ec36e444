/**
 * Where on the screen an element lies. On an enlarged desktop programs count in larger points than the X server, and those of
 * GTK 4 tell only the place in the window, since on some desktops no program knows where its windows are.
 */
import type { Rectangle } from '../desktop/desktop.ts'
import type { ElementBox } from '../desktop/elements.ts'
import type { AccessibilityBus, ElementAddress } from './accessibility-bus.ts'
import type { X11Connection } from './x11-connection.ts'
import { X11Windows } from './x11-windows.ts'

/** Above it a program is enlarged, not only told without its border. */
const MIN_SCALE = 1.1
const ROUNDING = 0.03

/**
 * What is to be added to the places that are told, once they are enlarged. Menus and the like are windows of their own, known by
 * their size alone. `around` is told of the element around.
 */
export type Corner = { x: number; y: number; scale: number; popups: Rectangle[]; around?: ElementBox }

export const SCREEN_CORNER: Corner = { x: 0, y: 0, scale: 1, popups: [] }

/** On the screen, of what a program tells. */
export function placeOnScreen({ x: left, y: top, scale }: Corner, [x, y, width, height]: ElementBox): ElementBox {
  const place = [left + x * scale, top + y * scale, width * scale, height * scale]
  return place.map(Math.round) as ElementBox
}

/** A menu that hangs in no bar counts as a window, but the window manager knows none. It is enlarged like the others. */
export async function findWindowCorner(
  bus: AccessibilityBus,
  x11: X11Connection,
  window: ElementAddress,
): Promise<Corner> {
  const find = (one: ElementAddress) => findOwnCorner(bus, x11, one).catch(() => null) // it may be gone by now
  const own = await find(window)
  if (own) return own
  for (const other of await bus.listWindows(window.program).catch(() => [])) {
    const corner = await find(other)
    if (corner) return corner
  }
  return SCREEN_CORNER
}

/** null for a window that the window manager doesn't know. */
async function findOwnCorner(
  bus: AccessibilityBus,
  x11: X11Connection,
  window: ElementAddress,
): Promise<Corner | null> {
  const windows = new X11Windows(x11)
  const [isOfGtk4, pid, title, box, all] = await Promise.all([
    bus.isOfGtk4(window.program),
    bus.readPid(window),
    bus.readLabel(window),
    bus.readBox(window),
    windows.list(),
  ])
  const ofProgram = all.filter((other) => other.pid === pid)
  const found = ofProgram.find((other) => other.title === title) ?? (isOfGtk4 ? ofProgram[0] : undefined)
  if (!found) return null
  const { bounds } = found
  const [shadow, frame] = await Promise.all([
    x11.numbers(found.id, '_GTK_FRAME_EXTENTS'),
    x11.numbers(found.id, '_NET_FRAME_EXTENTS'),
  ])
  const [x, y, width, height] = box
  const { scale, outline } = findScale(box, [bounds, grow(bounds, shadow, -1), grow(bounds, frame, 1)])
  if (!isOfGtk4) {
    return scale === 1 ? SCREEN_CORNER : { x: outline.x - x * scale, y: outline.y - y * scale, scale, popups: [] }
  }
  // Around it such a program draws a shadow, or else a border that is the same on each side.
  const [left, , top] = shadow
  return {
    x: bounds.x + (left ?? Math.round((bounds.width - width * scale) / 2)),
    y: bounds.y + (top ?? Math.round((bounds.height - height * scale) / 2)),
    scale,
    popups: await windows.listPopups(),
  }
}

/** Some programs tell of a window with its frame or without its shadow: it is what has the same shape. */
export function findScale([, , width, height]: ElementBox, outlines: Rectangle[]) {
  const shapes = outlines.map((outline) => {
    const [across, down] = [outline.width / width, outline.height / height]
    return { outline, scale: Math.round(across * 20) / 20, difference: Math.abs(across / down - 1) }
  })
  // With its shadow, a square window is only a larger square.
  const [best] = shapes.toSorted((one, other) => one.difference - other.difference || one.scale - other.scale)
  const isEnlarged = best!.difference < ROUNDING && best!.scale >= MIN_SCALE && Number.isFinite(best!.scale)
  return isEnlarged ? best! : { outline: outlines[0]!, scale: 1 }
}

/** By what lies left, right, above and below. */
function grow({ x, y, width, height }: Rectangle, [left = 0, right = 0, top = 0, bottom = 0]: number[], by: 1 | -1) {
  return {
    x: x - by * left,
    y: y - by * top,
    width: width + by * (left + right),
    height: height + by * (top + bottom),
  }
}

/** For what lies in the element, which may be the whole of another window. */
export function enterElement(outer: Corner, box: ElementBox, isPage: boolean): Corner {
  const corner = { ...outer, scale: outer.scale / (isPage ? findPageScale(box, outer.around) : 1), around: box }
  const { scale, popups } = corner
  const [x, y, width, height] = box
  const popup = popups.find((other) => other.width === width * scale && other.height === height * scale)
  return popup ? { ...corner, x: popup.x - x * scale, y: popup.y - y * scale } : corner
}

/** On an enlarged desktop Chromium enlarges the places in its pages twice: the page is then told to lie beside what it fills. */
export function findPageScale([x, y, width]: ElementBox, around?: ElementBox): number {
  const scale = around ? width / around[2] : 1
  const isTwice = around && Math.abs(x - around[0] * scale) <= scale && Math.abs(y - around[1] * scale) <= scale
  return isTwice && scale >= MIN_SCALE && Number.isFinite(scale) ? scale : 1
}
