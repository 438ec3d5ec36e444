import type { Display, Point } from '../../desktop/desktop-shell.ts'

/** The display that shows the point, else the one closest to it. */
export function nearestDisplay(displays: Display[], { x, y }: Point): Display {
  // The pixel at the far edge belongs to the neighbour.
  const distance = ({ bounds }: Display) =>
    Math.hypot(
      Math.max(bounds.x - x, 0, x - (bounds.x + bounds.width - 1)),
      Math.max(bounds.y - y, 0, y - (bounds.y + bounds.height - 1)),
    )
  return displays.reduce((nearest, display) => (distance(display) < distance(nearest) ? display : nearest))
}
