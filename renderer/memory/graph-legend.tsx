/*
 * Explains the colours of the graph for the colour mode in use, in a panel that folds. The mode
 * comes from the same `colorScale` that holds the bounds, and it picks one of three bodies: a row
 * for each scope, the largest communities with their sizes, or a bar for the modes with a ramp.
 * Whether the panel is open is kept in the page's store, so it outlasts this component.
 */
import { useMemo } from 'react'
import { icons } from '../kit/index.ts'
import { formatRecencyLabel } from './ages.ts'
import { COLOR_MODE_LABELS, type ColorScale, colorForCommunity, gradientCss, rampOf } from './graph/colors.ts'
import type { ForceGraph } from './graph/force-graph.ts'
import { GHOST, SCOPE_ROWS } from './graph/scopes.ts'
import { useMemoryPage, useMemoryStore } from './memory-page-context.ts'
import { ScopeDot } from './scope-dot.tsx'
import './graph-legend.css'

const TOP_COMMUNITIES = 8

type GraphLegendProps = { graph: ForceGraph; colorScale: ColorScale }

export function GraphLegend(props: GraphLegendProps) {
  const open = useMemoryPage((state) => state.legendOpen)
  const { setState } = useMemoryStore()
  const { mode } = props.colorScale
  return (
    <section className="memory-legend" aria-label="Legend">
      <button
        type="button"
        aria-expanded={open}
        aria-label={open ? 'Collapse legend' : 'Expand legend'}
        onClick={() => setState({ legendOpen: !open })}
      >
        {open ? COLOR_MODE_LABELS[mode] : 'Legend'}
        {open ? <icons.opened size={12} /> : <icons.folded size={12} />}
      </button>
      {open && mode === 'scope' && <Scopes />}
      {open && mode === 'community' && <Communities {...props} />}
      {open && mode !== 'scope' && mode !== 'community' && <Gradient {...props.colorScale} />}
    </section>
  )
}

function Scopes() {
  return SCOPE_ROWS.map(({ scope, label }) => (
    <div key={scope} className="memory-legend-row">
      <ScopeDot scope={scope} />
      {label}
    </div>
  ))
}

function Communities({ graph }: GraphLegendProps) {
  // Counting goes through every node, so it is done again only for another graph, not whenever the
  // legend renders.
  const { top, misc } = useMemo(() => countCommunities(graph), [graph])
  return (
    <>
      {!top.length && <div className="memory-legend-row">No communities yet.</div>}
      {top.map(([community, count]) => (
        <Community key={community} community={community} label={`Community ${community}`} count={count} />
      ))}
      {misc > 0 && <Community community={0} label="Misc" count={misc} />}
    </>
  )
}

function Community({ community, label, count }: { community: number; label: string; count: number }) {
  return (
    <div className="memory-legend-row">
      <span className="memory-dot" style={{ background: colorForCommunity(community) }} />
      {label}
      <span>{countFormat(count)}</span>
    </div>
  )
}

/** The communities are numbered by their size already. What is beyond the first few counts as none. */
function countCommunities({ nodes }: ForceGraph) {
  const counts = new Map<number, number>()
  for (const [node, community] of nodes.community.entries()) {
    if (nodes.scope[node] !== GHOST) counts.set(community, (counts.get(community) ?? 0) + 1)
  }
  // Taken out before sorting, or the nodes without a community could fill one of the top places.
  // Sorting is still needed because ghosts are not counted, which can change the order. With 5
  // nodes in none and a ninth and tenth community of 4 and 3, `misc` is 12.
  let misc = counts.get(0) ?? 0
  counts.delete(0)
  const largestFirst = [...counts].sort(([, a], [, b]) => b - a)
  for (const [, count] of largestFirst.slice(TOP_COMMUNITIES)) misc += count
  return { top: largestFirst.slice(0, TOP_COMMUNITIES), misc }
}

/**
 * 999 stays as it is, 1,000 becomes 1.0k and 1,540 becomes 1.5k. There is no larger unit:
 * 2,500,000 is 2500.0k.
 */
export function countFormat(count: number): string {
  return count < 1_000 ? `${count}` : `${(count / 1_000).toFixed(1)}k`
}

function Gradient({ mode, min, max }: ColorScale) {
  // Has a format only for the modes with a ramp. The cast below hides this from the type checker,
  // so the caller has to keep `scope` and `community` away, as `GraphLegend` does.
  const label = { recency: formatRecencyLabel, quality: (value: number) => value.toFixed(2), degree: Math.round }
  const format = label[mode as keyof typeof label]
  // Memories that are all of one time have the scale 0 to 1, and nothing is from 1970.
  const hasBounds = mode !== 'recency' || max > 1
  return (
    <div className="memory-legend-gradient">
      <div style={{ background: gradientCss(rampOf(mode)) }} />
      <div>
        <span>{mode === 'recency' ? 'Old' : 'Low'}</span>
        <span>{mode === 'recency' ? 'New' : 'High'}</span>
      </div>
      {hasBounds && (
        <div>
          <span>{format(min)}</span>
          <span>{format(max)}</span>
        </div>
      )}
    </div>
  )
}
