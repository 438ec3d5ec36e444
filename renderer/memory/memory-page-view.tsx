/*
 * Lays out the memory page: toolbar, neighborhood notice, map and side panels, which share one
 * store per visit through a context. The store is opened in an effect and closed by that effect's
 * cleanup. The map area measures itself and shows a message until a graph is there or when loading
 * has failed; after that the graph is drawn in 2D or 3D with colours computed here. Size and pixel
 * ratio come from the browser, everything else that is drawn from the store.
 */
import { AnimatePresence } from 'motion/react'
import { lazy, type RefObject, Suspense, useEffect, useMemo, useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { errorMessage } from '../../window-bridge/result.ts'
import { Button, icons, OnFailure } from '../kit/index.ts'
import { openMemoryPage, useDepartmentStore } from '../stores.ts'
import { GraphCanvas } from './canvas/graph-canvas.tsx'
import { MapMessage } from './canvas/map-message.tsx'
import { computeColorScale } from './graph/colors.ts'
import { GraphLegend } from './graph-legend.tsx'
import { LintPanel } from './lint-panel.tsx'
import type { MemoryPageStore } from './memory-page.ts'
import { MemoryPageContext, useMemoryPage, useMemoryStore } from './memory-page-context.ts'
import { MemoryToolbar } from './memory-toolbar.tsx'
import { NodePanel } from './node-panel.tsx'
import './memory-page-view.css'

/**
 * `lazy` wants a module with a default export, so the named component is wrapped as one. The
 * import starts when 3D is first drawn, and a failed import is thrown to the `OnFailure` around
 * it.
 */
const GraphCanvas3D = lazy(async () => ({ default: (await import('./canvas/graph-canvas-3d.tsx')).GraphCanvas3D }))

/**
 * All memories of an organisation as a map, to be searched, corrected and written into. Another organisation is another visit:
 * each request is answered from the one that is active, and a text would be saved there.
 */
export function MemoryPageView() {
  const orgId = useDepartmentStore((state) => state.activeOrgId)
  // A changed key makes React unmount the old visit, whose cleanup ends its map, and mount a new
  // one with a store of its own.
  return <Visit key={orgId} />
}

function Visit() {
  // The function is passed, not called, so React runs it for the first render and keeps the
  // result. A call in its place would open another store at each render.
  const [store] = useState<MemoryPageStore>(openMemoryPage)
  useEffect(() => store.getState().open(), [store])
  return (
    <MemoryPageContext value={store}>
      <div className="memory-page">
        <MemoryToolbar />
        <Neighborhood />
        <MapArea />
      </div>
    </MemoryPageContext>
  )
}

function Neighborhood() {
  const isShown = useMemoryPage(({ neighborhoodFilter }) => neighborhoodFilter !== null)
  const { setState } = useMemoryStore()
  if (!isShown) return null
  return (
    <div className="memory-neighborhood" role="status">
      Showing neighborhood of selected node
      <Button size="small" icon={icons.close} onClick={() => setState({ neighborhoodFilter: null })}>
        Clear
      </Button>
    </div>
  )
}

/**
 * The outer element is there in every case, even while loading or after a failure, because
 * `useSize` looks it up once after mounting. The map is keyed by the pixel ratio and is therefore
 * built anew when that changes.
 */
function MapArea() {
  const area = useRef<HTMLDivElement>(null)
  const size = useSize(area)
  const pixelRatio = usePixelRatio()
  const loadError = useMemoryPage((state) => state.loadError)
  const isLoaded = useMemoryPage((state) => state.graph !== null)
  return (
    <div ref={area} className="memory-map">
      {loadError !== null && <MapMessage isFailure>Failed to load memory graph: {loadError}</MapMessage>}
      {loadError === null && !isLoaded && <MapMessage>Loading…</MapMessage>}
      {loadError === null && isLoaded && <GraphMap key={pixelRatio} {...size} />}
      <SidePanels />
    </div>
  )
}

function GraphMap({ width, height }: { width: number; height: number }) {
  // The selector builds a new object each time, so `useShallow` compares its fields; without it
  // every change of the store would look like a new selection. `map` and `graph` can be asserted
  // because this is mounted only when there is a graph, and graphs come from the map.
  const { map, graph, mode, colorMode, focusNodeId, ...canvas } = useMemoryPage(
    useShallow((state) => ({
      map: state.map!,
      graph: state.graph!,
      mode: state.mode,
      colorMode: state.colorMode,
      focusNodeId: state.focusNodeId,
      searchQuery: state.debouncedQuery,
      neighborhoodFilter: state.neighborhoodFilter,
      visibleScopes: state.visibleScopes,
      degreeThreshold: state.debouncedDegree,
      qualityFloor: state.qualityFloor,
      onNodeClick: state.handleNodeClick,
      onNodeDoubleClick: state.handleNodeDoubleClick,
    })),
  )
  const colorScale = useMemo(() => computeColorScale(graph, colorMode), [graph, colorMode])
  const props = { ...canvas, map, graph, colorScale, width, height }
  const isEmpty = graph.nodes.id.length === 0
  // The size is 0 by 0 until the observer has reported, and the canvases are not mounted before
  // that.
  const isDrawn = !isEmpty && width > 0 && height > 0
  return (
    <>
      {isDrawn && mode === 2 && <GraphCanvas {...props} focusNodeId={focusNodeId} />}
      {isDrawn && mode === 3 && (
        <OnFailure
          show={(error) => <MapMessage isFailure>The map can't be shown in 3D here: {errorMessage(error)}</MapMessage>}
        >
          <Suspense fallback={<MapMessage>Loading 3D…</MapMessage>}>
            <GraphCanvas3D {...props} />
          </Suspense>
        </OnFailure>
      )}
      {isEmpty && <MapMessage>No memories yet. What your agents learn appears here.</MapMessage>}
      <GraphLegend graph={graph} colorScale={colorScale} />
    </>
  )
}

function SidePanels() {
  const lintOpen = useMemoryPage((state) => state.lintOpen)
  const selectedNode = useMemoryPage((state) => state.selectedNode)
  // Each page begins at its top. One that is made for a missing title stays in the panel where it was asked for.
  const title = selectedNode?.kind === 'real' ? selectedNode.displayTitle : selectedNode?.title
  return (
    <div className="memory-side-panels">
      <AnimatePresence>
        {lintOpen && <LintPanel key="lint" />}
        {selectedNode && <NodePanel key={`node ${title}`} selected={selectedNode} />}
      </AnimatePresence>
    </div>
  )
}

function useSize(element: RefObject<HTMLElement | null>) {
  const [size, setSize] = useState({ width: 0, height: 0 })
  useEffect(() => {
    // Sizes are rounded down to whole pixels, so 640.7 by 480.2 becomes 640 by 480.
    const sizes = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect
      setSize({ width: Math.floor(width), height: Math.floor(height) })
    })
    sizes.observe(element.current!)
    return () => sizes.disconnect()
  }, [element])
  return size
}

/** It changes when the window comes to another display. */
function usePixelRatio(): number {
  const [ratio, setRatio] = useState(devicePixelRatio)
  useEffect(() => {
    // The query matches the present ratio alone, so it changes when that ratio is left. Going from
    // 1 to 2, the listener on "1dppx" fires, the state becomes 2, and the effect listens on
    // "2dppx" next.
    const same = matchMedia(`(resolution: ${ratio}dppx)`)
    const follow = () => setRatio(devicePixelRatio)
    same.addEventListener('change', follow)
    return () => same.removeEventListener('change', follow)
  }, [ratio])
  return ratio
}
