/** How the flat map looks, from near and from afar. */
import type { Rgb } from '../graph/colors.ts'
import type { LinkLook, LinkStrength } from './link-look.ts'

/** The part of the map that is seen: a point's place on the canvas is `x * k + view.x`, in pixels of the page. */
export type View = { x: number; y: number; k: number; width: number; height: number; pixelRatio: number }

/** In pixels of the screen. */
export const pictureSize = ({ width, height, pixelRatio }: Omit<View, 'x' | 'y' | 'k'>) => ({
  width: Math.round(width * pixelRatio),
  height: Math.round(height * pixelRatio),
})

/** The colours of nodes, links and labels are made for a dark ground. */
export const MAP_GROUND = '#1a1a18'
export const SLATE: Rgb = [148, 163, 184]

export const LINK_WIDTH: LinkStrength = { least: 0.3, perWeight: 0.25, most: 1.2 }
export const LINK_LOOK: LinkLook = {
  plain: { least: 0.1, perWeight: 0.1, most: 0.35 },
  plainUnresolved: 0.08,
  inside: { least: 0.22, perWeight: 0.12, most: 0.45 },
  between: { least: 0.1, perWeight: 0.12, most: 0.45 },
  unresolved: 0.1,
}

/** From afar even the smallest nodes still show. */
export const leastRadius = (k: number) => Math.min(1.6, Math.max(0.6, 4 * k))
