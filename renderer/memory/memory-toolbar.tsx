/*
 * Draws the bar of the memory page: the title with its counts, the search, the switch between 2D
 * and 3D, the color menu and the filters. What it shows is read from the page's store through
 * useMemoryPage, one selector for each value. Changes go back through setState or the store's own
 * search action, and the new state then comes in by the same selectors. The components hold no
 * copy of these values; only usePopUp keeps something of its own for each pop-up.
 */
import { Badge, Button, icons, Menu, MenuRow, Popover, SearchField, usePopUp } from '../kit/index.ts'
import { FilterControls } from './filter-controls.tsx'
import { COLOR_MODE_LABELS, COLOR_MODES } from './graph/colors.ts'
import type { Dimensions } from './graph/placement.ts'
import { ALL_SCOPES } from './graph/scopes.ts'
import { useMemoryPage, useMemoryStore } from './memory-page-context.ts'
import './memory-toolbar.css'

export function MemoryToolbar() {
  const searchQuery = useMemoryPage((state) => state.searchQuery)
  const mode = useMemoryPage((state) => state.mode)
  const { getState, setState } = useMemoryStore()
  return (
    <div className="memory-toolbar">
      <Title />
      <div className="memory-search">
        <SearchField value={searchQuery} onChange={getState().search} placeholder="Search memory titles…" />
      </div>
      {/* Another map is seen whole at first. */}
      <ModeSwitch mode={mode} onChange={(chosen) => setState({ mode: chosen, focusNodeId: null })} />
      <ColorMenu />
      <Filters />
    </div>
  )
}

function Title() {
  // Asked apart from the counts, because no graph and an empty graph both give 0. An empty one
  // reads "0 nodes · 0 edges", while a missing one leaves a non-breaking space that keeps the line
  // from collapsing.
  const isLoaded = useMemoryPage((state) => state.graph !== null)
  const nodes = useMemoryPage((state) => state.graph?.fileOf.length ?? 0)
  const edges = useMemoryPage((state) => state.graph?.edges ?? 0)
  return (
    <div className="memory-title">
      <h1>Memory</h1>
      <p>{isLoaded ? `${nodes.toLocaleString()} nodes · ${edges.toLocaleString()} edges` : <>&nbsp;</>}</p>
    </div>
  )
}

/**
 * The pressed button stays clickable, so choosing the current mode again also runs onChange, which
 * clears the focused node.
 */
function ModeSwitch({ mode, onChange }: { mode: Dimensions; onChange: (mode: Dimensions) => void }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms.
    <div className="memory-modes" role="group" aria-label="Dimensions">
      {([2, 3] as const).map((dimensions) => (
        <button key={dimensions} type="button" aria-pressed={dimensions === mode} onClick={() => onChange(dimensions)}>
          {dimensions}D
        </button>
      ))}
    </div>
  )
}

function ColorMenu() {
  const colorMode = useMemoryPage((state) => state.colorMode)
  const { setState } = useMemoryStore()
  const menu = usePopUp()
  return (
    <>
      <Button {...menu.trigger} icon={icons.colors}>
        Color: {COLOR_MODE_LABELS[colorMode]}
        <icons.opened size={12} />
      </Button>
      <Menu {...menu.popUp} label="Color" width={160} place={{ side: 'below', align: 'end', gap: 6 }}>
        {COLOR_MODES.map((mode) => (
          <MenuRow
            key={mode}
            label={COLOR_MODE_LABELS[mode]}
            checked={mode === colorMode}
            onChoose={() => setState({ colorMode: mode })}
          />
        ))}
      </Menu>
    </>
  )
}

function Filters() {
  // Counts the kinds of filter that are in use, not the single settings. With three scopes hidden,
  // a degree threshold of 2, no quality floor and staging off, the list is true, true, false,
  // false and the badge says 2.
  const activeFilterCount = useMemoryPage(
    ({ visibleScopes, degreeThreshold, qualityFloor, showStaging }) =>
      [visibleScopes.size !== ALL_SCOPES.length, degreeThreshold > 0, qualityFloor > 0, showStaging].filter(Boolean)
        .length,
  )
  // The one pop-up object feeds both the button and the popover, and its onClose goes on to
  // FilterControls so that the controls can close the popover from inside.
  const popover = usePopUp('dialog')
  return (
    <>
      <Button {...popover.trigger} icon={icons.filters}>
        Filters
        {activeFilterCount > 0 && <Badge>{activeFilterCount}</Badge>}
        <icons.opened size={12} />
      </Button>
      <Popover {...popover.popUp} label="Filters" width={280} place={{ side: 'below', align: 'end', gap: 6 }}>
        <FilterControls close={popover.popUp.onClose} />
      </Popover>
    </>
  )
}
