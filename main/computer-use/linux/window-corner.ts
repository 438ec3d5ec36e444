/**
 * Programs of GTK 4 tell only where in its window an element lies, since on some desktops no program knows where its windows are.
 * The X server does.
 */
import type { Rectangle } from '../desktop/desktop.ts'
import type { ElementBox } from '../desktop/elements.ts'
import type { AccessibilityBus, ElementAddress } from './accessibility-bus.ts'
import type { X11Connection } from './x11-connection.ts'
import { X11Windows } from './x11-windows.ts'

/** What is to be added to the places that are told. Menus and the like are windows of their own, known by their size alone. */
export type Corner = { x: number; y: number; popups: Rectangle[] }

export const SCREEN_CORNER: Corner = { x: 0, y: 0, popups: [] }

export async function findWindowCorner(
  bus: AccessibilityBus,
  x11: X11Connection,
  window: ElementAddress,
): Promise<Corner> {
  if (!(await bus.isOfGtk4(window.program))) return SCREEN_CORNER
  const windows = new X11Windows(x11)
  const [pid, title, [, , width, height], all, popups] = await Promise.all([
    bus.readPid(window),
    bus.readLabel(window),
    bus.readBox(window),
    windows.list(),
    windows.listPopups(),
  ])
  const ofProgram = all.filter((other) => other.pid === pid)
  const found = ofProgram.find((other) => other.title === title) ?? ofProgram[0]
  if (!found) return SCREEN_CORNER
  // Around it such a program draws a shadow, or else a border that is the same on each side.
  const [left, , top] = await x11.numbers(found.id, '_GTK_FRAME_EXTENTS')
  const { bounds } = found
  return {
    x: bounds.x + (left ?? Math.round((bounds.width - width) / 2)),
    y: bounds.y + (top ?? Math.round((bounds.height - height) / 2)),
    popups,
  }
}

/** For what lies in the element, which may be the whole of another window. */
export function enterElement(corner: Corner, [x, y, width, height]: ElementBox): Corner {
  const popup = corner.popups.find((other) => other.width === width && other.height === height)
  return popup ? { ...corner, x: popup.x - x, y: popup.y - y } : corner
}
