/*
 * Builds the groups of controls that narrow down the memory graph. The groups pass nothing to each
 * other: each reads its values from the page's store and writes changes back through `setState` or
 * the store's own actions, which then renders the groups that read them. Only the lint group also
 * needs `close`, because its button leads out of the popover.
 */
import { type ReactNode, useId, useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { Badge, Button, Checkbox, Slider } from '../kit/index.ts'
import { ALL_SCOPES, SCOPE_ROWS } from './graph/scopes.ts'
import { countFindings } from './lint-panel.tsx'
import { useMemoryPage, useMemoryStore } from './memory-page-context.ts'
import { ScopeDot } from './scope-dot.tsx'
import './filter-controls.css'

/** What the filters popover holds. */
export function FilterControls({ close }: { close: () => void }) {
  return (
    <div className="memory-filters">
      <Scopes />
      <QualityFloor />
      <Degree />
      <Staging />
      <Connections />
      <Lint close={close} />
    </div>
  )
}

/**
 * The heading names the group for screen readers. `useId` keeps the link between the two unique,
 * however many groups are on the page.
 */
function FilterGroup({ label, children }: { label: string; children: ReactNode }) {
  const id = useId()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms.
    <div className="memory-filter-group" role="group" aria-labelledby={id}>
      <h3 id={id}>{label}</h3>
      {children}
    </div>
  )
}

function Scopes() {
  const visibleScopes = useMemoryPage((state) => state.visibleScopes)
  // Both buttons below put a new `Set` in the store instead of changing the old one, since
  // subscribers compare by identity and would miss a change made in place.
  const { getState, setState } = useMemoryStore()
  return (
    <FilterGroup label="Scopes">
      <div className="memory-filter-scopes">
        {SCOPE_ROWS.map(({ scope, label }) => (
          <Checkbox
            key={scope}
            checked={visibleScopes.has(scope)}
            onChange={() => getState().toggleScope(scope)}
            label={
              <>
                <ScopeDot scope={scope} />
                {label}
              </>
            }
          />
        ))}
      </div>
      <div className="memory-filter-row">
        <Button kind="text" size="small" onClick={() => setState({ visibleScopes: new Set(ALL_SCOPES) })}>
          Select all
        </Button>
        <Button kind="text" size="small" onClick={() => setState({ visibleScopes: new Set() })}>
          Select none
        </Button>
      </div>
    </FilterGroup>
  )
}

function QualityFloor() {
  const qualityFloor = useMemoryPage((state) => state.qualityFloor)
  const { setState } = useMemoryStore()
  return (
    <FilterGroup label="Quality floor">
      <div className="memory-filter-row">
        <Slider
          label="Memory graph quality floor"
          min={0}
          max={1}
          step={0.01}
          value={qualityFloor}
          onChange={(floor) => setState({ qualityFloor: floor })}
        />
        <output>{qualityFloor.toFixed(2)}</output>
      </div>
    </FilterGroup>
  )
}

function Degree() {
  // The selector makes a new object on each call, so without the shallow comparison every look at
  // the store would seem to be a change. The slider shows `degreeThreshold` at once, while the
  // count below waits for `debouncedDegree`.
  const { graph, degreeThreshold, debouncedDegree, visibleScopes } = useMemoryPage(
    useShallow(({ graph, degreeThreshold, debouncedDegree, visibleScopes }) => ({
      graph,
      degreeThreshold,
      debouncedDegree,
      visibleScopes,
    })),
  )
  const { getState } = useMemoryStore()
  // The end of the slider. Without a graph it is 0, as it is for a graph without nodes.
  const maxDegree = useMemo(() => graph?.nodes.degree.reduce((most, degree) => Math.max(most, degree), 0) ?? 0, [graph])
  const memories = graph?.fileOf.length ?? 0
  // Counts by scope and degree alone; the quality floor and staging have no part in it. A node's
  // scope is a number, its place in `ALL_SCOPES`, hence the list of booleans. At a threshold of 3,
  // a degree of 3 counts and 2 does not.
  const visibleNodeCount = useMemo(() => {
    const isVisible = ALL_SCOPES.map((scope) => visibleScopes.has(scope))
    let count = 0
    // Nodes numbered from `memories` on are left out. Without a graph the bound is 0, so the body,
    // which takes the graph for granted, never runs.
    for (let node = 0; node < memories; node++) {
      if (isVisible[graph!.nodes.scope[node]!] && graph!.nodes.degree[node]! >= debouncedDegree) count++
    }
    return count
  }, [graph, memories, visibleScopes, debouncedDegree])
  return (
    <FilterGroup label="Degree">
      <div className="memory-filter-row">
        <Slider
          label="Memory graph degree threshold"
          min={0}
          max={maxDegree}
          value={degreeThreshold}
          onChange={getState().setDegreeThreshold}
        />
        <output>≥ {degreeThreshold}</output>
      </div>
      <p>
        <bdi>{visibleNodeCount.toLocaleString()}</bdi> / <bdi>{memories.toLocaleString()}</bdi>
      </p>
    </FilterGroup>
  )
}

function Staging() {
  const showStaging = useMemoryPage((state) => state.showStaging)
  const { getState } = useMemoryStore()
  return (
    <FilterGroup label="Staging">
      <Checkbox checked={showStaging} onChange={getState().setStaging} label="Show staging entries" />
    </FilterGroup>
  )
}

function Connections() {
  const isRunning = useMemoryPage((state) => state.synthLoading)
  // Null means there is no result to show, whereas 0 is a result and appears as +0. During a run
  // the badge is hidden, so an old number does not stand beside the busy text.
  const result = useMemoryPage((state) => state.synthResult)
  const { getState } = useMemoryStore()
  return (
    <FilterGroup label="Connections">
      <Button busy={isRunning && 'Synthesizing…'} onClick={() => void getState().handleSynthesize()}>
        Synthesize connections
        {result !== null && !isRunning && <Badge>+{result.toLocaleString()}</Badge>}
      </Button>
      <p>Find keyword-overlap connections between unlinked memories.</p>
    </FilterGroup>
  )
}

function Lint({ close }: { close: () => void }) {
  const lintOpen = useMemoryPage((state) => state.lintOpen)
  const lintData = useMemoryPage((state) => state.lintData)
  const { getState } = useMemoryStore()
  // The popover closes whether the panel is being opened or hidden.
  const toggle = () => {
    close()
    getState().toggleLintPanel()
  }
  const total = countFindings(lintData)
  return (
    <FilterGroup label="Lint">
      <Button onClick={toggle}>
        {lintOpen ? 'Hide lint panel' : 'Run lint'}
        {total > 0 && <Badge>{total}</Badge>}
      </Button>
    </FilterGroup>
  )
}
