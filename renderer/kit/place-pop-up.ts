/** Where a pop-up stands: beside its trigger, in window coordinates, and always whole inside the window. */

export type Place = {
  side: 'above' | 'below' | 'right'
  /** Which edges line up with the trigger's; `both` makes the pop-up as wide as the trigger. */
  align: 'start' | 'center' | 'end' | 'both'
  /** Pixels between trigger and pop-up. */
  gap: number
  /** Pixels by which it is moved along the trigger: to the right, or down beside it. With `both`, each edge inwards. */
  shift?: number
  /** The height for which its side must have room, else the roomier one is taken; its own height when left out. */
  room?: number
}

type Size = { width: number; height: number }
type Edges = { left: number; top: number; right: number; bottom: number }
/** Distances from the window's edges. What grows upwards is held by its bottom edge. */
type Position = { left: number; maxHeight: number; width?: number } & ({ top: number } | { bottom: number })

const MARGIN = 8
const MIN_WIDTH = 180
/** Between a menu and its flyout. */
export const FLYOUT_GAP = 4

/** `flyout` is the width of the widest menu that opens beside the pop-up. */
export function placePopUp(place: Place, trigger: Edges, popUp: Size, window: Size, flyout = 0): Position {
  if (place.side === 'right') return besideTrigger(place, trigger, popUp, window)
  const position = overTrigger(place, trigger, popUp, window)
  return { ...position, left: leftWithRoom(position.left, popUp.width, window.width, flyout) }
}

/**
 * Farther to the left where a flyout would have too little room on both sides. The pop-up stands there from the beginning:
 * if it moved when the flyout opens, the pointer would be on something else.
 */
function leftWithRoom(left: number, width: number, windowWidth: number, flyout: number): number {
  const needed = flyout + FLYOUT_GAP + MARGIN
  if (!flyout || left >= needed) return left
  return Math.max(MARGIN, Math.min(left, windowWidth - needed - width))
}

function overTrigger(place: Place, trigger: Edges, popUp: Size, window: Size): Position {
  const { side, align, gap, shift = 0, room = popUp.height } = place
  const above = trigger.top - gap - MARGIN
  const below = window.height - trigger.bottom - gap - MARGIN
  const staysAbove = side === 'above' && (above >= room || above >= below)
  const goesAbove = side === 'below' && below < room && below < above
  const vertical =
    staysAbove || goesAbove
      ? { bottom: window.height - trigger.top + gap, maxHeight: above }
      : { top: trigger.bottom + gap, maxHeight: below }

  const { left: start, right: end } = trigger
  if (align === 'both') return { left: start + shift, width: end - start - 2 * shift, ...vertical }
  const left = { start, center: (start + end - popUp.width) / 2, end: end - popUp.width }[align] + shift
  return { left: within(MARGIN, left, window.width - MARGIN - popUp.width), ...vertical }
}

/**
 * On the other side of the trigger where the window ends too soon. With too little room on both, it is narrower, and covers
 * the trigger only where it would become too narrow.
 */
function besideTrigger({ align, gap, shift = 0 }: Place, trigger: Edges, popUp: Size, window: Size): Position {
  const roomRight = window.width - MARGIN - trigger.right - gap
  const roomLeft = trigger.left - gap - MARGIN
  const goesRight = roomRight >= popUp.width || (roomLeft < popUp.width && roomRight >= roomLeft)
  const width = Math.min(popUp.width, Math.max(goesRight ? roomRight : roomLeft, MIN_WIDTH))
  const beside = goesRight ? trigger.right + gap : trigger.left - gap - width
  const left = within(MARGIN, beside, window.width - MARGIN - width)

  const maxHeight = window.height - 2 * MARGIN
  const farthest = window.height - MARGIN - Math.min(popUp.height, maxHeight)
  if (align === 'end') {
    return { left, width, bottom: within(MARGIN, window.height - trigger.bottom - shift, farthest), maxHeight }
  }
  const top = align === 'center' ? (trigger.top + trigger.bottom - popUp.height) / 2 : trigger.top
  return { left, width, top: within(MARGIN, top + shift, farthest), maxHeight }
}

function within(least: number, value: number, greatest: number) {
  return Math.max(least, Math.min(value, greatest))
}
