/** What a canvas draws: the graph with the user's filters, search and colours applied. */
import { useMemo } from 'react'
import { type ColorScale, colorNodes, type NodeColors } from '../graph/colors.ts'
import { filterGraph, findFocus, type GraphFilter } from '../graph/filter-graph.ts'
import type { ForceGraph, ForceLinks } from '../graph/force-graph.ts'
import type { LoadedGraph } from '../graph/graph-work.ts'
import type { LiveMap } from '../live-map.ts'

/** What both canvases are given. They report nodes by their ids. */
export type GraphCanvasProps = GraphFilter & {
  map: LiveMap
  graph: LoadedGraph
  searchQuery: string
  neighborhoodFilter: string | null
  colorScale: ColorScale
  width: number
  height: number
  onNodeClick: (id: string) => void
  onNodeDoubleClick: (id: string) => void
}

export type Scene = Omit<PaintedScene, 'graph'> & { graph: LoadedGraph }

/** What of it decides how nodes and links look. */
export type PaintedScene = {
  graph: { nodes: Pick<ForceGraph['nodes'], 'community'>; links: ForceLinks }
  /** 1 for each node that is shown. */
  visible: Uint8Array
  /** 1 for each node that stands out; null when none does. */
  focus: Uint8Array | null
  colors: NodeColors
  /** On the flat map, in its own units: the more links a node has, the larger it is. */
  radii: Float32Array
  /** Links take the colour of a community that they hold together. */
  colorsLinks: boolean
}

export function useScene(props: GraphCanvasProps): Scene {
  const { graph, visibleScopes, degreeThreshold, qualityFloor, searchQuery, neighborhoodFilter, colorScale } = props
  const visible = useMemo(
    () => filterGraph(graph, { visibleScopes, degreeThreshold, qualityFloor }),
    [graph, visibleScopes, degreeThreshold, qualityFloor],
  )
  const focus = useMemo(
    () => findFocus(graph, { searchQuery, neighborhoodFilter }),
    [graph, searchQuery, neighborhoodFilter],
  )
  const colors = useMemo(() => colorNodes(graph, colorScale), [graph, colorScale])
  const radii = useMemo(
    // A copy that is changed, since `Float32Array.from` with a function would take ten times as long.
    () => new Float32Array(graph.nodes.degree).map((degree) => Math.min(14, Math.max(1.5, 2.2 * Math.log(degree + 2)))),
    [graph],
  )
  return useMemo(
    () => ({ graph, visible, focus, colors, radii, colorsLinks: colorScale.mode === 'community' }),
    [graph, visible, focus, colors, radii, colorScale],
  )
}
