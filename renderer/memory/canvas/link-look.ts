import type { PaintedScene } from './scene.ts'

/** By a link's weight: how strong it looks, at most. */
export type LinkStrength = { least: number; perWeight: number; most: number }
export type LinkLook = {
  plain: LinkStrength
  plainUnresolved: number
  /** In the community mode: within one community, and between two. */
  inside: LinkStrength
  between: LinkStrength
  unresolved: number
}

export const strengthOf = ({ least, perWeight, most }: LinkStrength, weight: number) =>
  Math.min(most, least + perWeight * weight)

/** How the links of a scene look. For a canvas, which asks for each of them at each frame. */
export function readLinks({ graph: { nodes, links }, colorsLinks }: PaintedScene, look: LinkLook) {
  const { community } = nodes
  const { source, target, resolved, weight } = links
  const between = colorsLinks ? look.between : look.plain
  const unresolved = colorsLinks ? look.unresolved : look.plainUnresolved
  return {
    /** The community that a link holds together, whose colour it then has; 0 for none. */
    communityOf(link: number): number {
      const number = community[source[link]!]!
      return colorsLinks && resolved[link] && number === community[target[link]!] ? number : 0
    },
    alphaOf(link: number, held: number): number {
      return resolved[link] ? strengthOf(held ? look.inside : between, weight[link]!) : unresolved
    },
  }
}
