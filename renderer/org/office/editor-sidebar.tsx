/*
 * Shows the side panel that edits the office scene. What it lists and marks as selected comes from
 * the editor store, and a click in a list doesn't change that store but sends a command to the
 * scene. The scene's answers arrive as messages, which the office page writes into the store, and
 * the panel is then drawn anew. Only the open tab and the pan mode are set here directly, before
 * the scene is told.
 */
import { type CSSProperties, type ReactNode, useEffect, useState } from 'react'
import { Button, icons, ListRow, OneLine, SectionHeading } from '../../kit/index.ts'
import type { EditorTab } from '../../state/editor-store.ts'
import { useEditorStore } from '../../stores.ts'
import { tellScene } from './scene-messages.ts'
import './editor-sidebar.css'

/**
 * The order matters beyond the looks: the first entry is taken to be the tab with which a scene
 * begins.
 */
const EDITOR_TABS: { id: EditorTab; label: string; icon: icons.IconDrawing }[] = [
  { id: 'props', label: 'Props', icon: icons.furniture },
  { id: 'world', label: 'World', icon: icons.grid },
  { id: 'citizens', label: 'Citizens', icon: icons.people },
  { id: 'behavior', label: 'Behavior', icon: icons.place },
]
/**
 * Keyed by the anchor type that the scene reports. A type that isn't listed gives undefined, and
 * its dot then gets no color from here.
 */
const ANCHOR_COLORS: Record<string, string> = {
  work: '#22c55e',
  rest: '#818cf8',
  social: '#f59e0b',
  utility: '#06b6d4',
  wander: '#94a3b8',
}
const CITIZEN_COLORS = { npc: '#f59e0b', agent: '#818cf8' }

const tell = (message: object) => tellScene(document, message)
/**
 * The payload is nested under its own key, and that key is left out when there is none:
 * `command('undo')` sends just the type and the command, while `command('addProp', { propId })`
 * adds `payload: { propId }`.
 */
const command = (name: string, payload?: object) => {
  tell({ type: 'tarvio:editor-command', command: name, ...(payload && { payload }) })
}
/**
 * For display only, as in `office_chair` to `office chair`. Commands carry the id unchanged.
 */
const toWords = (id: string) => id.replaceAll('_', ' ')

/** Lists what the office scene has to offer, and drives its editor. */
export function EditorSidebar() {
  const activeTab = useEditorStore((state) => state.activeTab)
  // Read without subscribing, since only the setter is needed.
  const { setActiveTab } = useEditorStore.getState()
  useEffect(() => {
    // The user may come back to a tab, while a scene always begins with the first.
    const { activeTab: tab } = useEditorStore.getState()
    // With `world` still open in the store, the scene is told to switch; with `props` it is there
    // already. The inventory is asked for in either case, after the switch.
    if (tab !== EDITOR_TABS[0]!.id) command('switchTab', { tab })
    command('getInventory')
  }, [])
  // The store is set first, so that the panel changes at once without waiting for the scene. The
  // inventory is then requested again, and the lists show the stored one until the answer comes.
  const switchTab = (tab: EditorTab) => {
    setActiveTab(tab)
    command('switchTab', { tab })
    command('getInventory')
  }
  // The table is built at each drawing but holds the same functions, so the open tab keeps its
  // state and is only replaced when `activeTab` changes.
  const Body = { props: Props, world: World, citizens: Citizens, behavior: Behavior }[activeTab]
  return (
    <aside className="editor" aria-label="Office editor">
      <header>
        <h2>EDITOR</h2>
        <div className="editor-tabs">
          {EDITOR_TABS.map(({ id, label, icon: Icon }) => (
            <button key={id} type="button" aria-pressed={id === activeTab} onClick={() => switchTab(id)}>
              <Icon size={14} />
              {label}
            </button>
          ))}
        </div>
      </header>
      <div className="editor-body">
        <Body />
      </div>
      <Footer />
    </aside>
  )
}

/**
 * Several props can be selected at once, unlike tiles, citizens and anchors. Clicking a tile asks
 * the scene to add that prop; it is marked as chosen only when the selection in the store names
 * it.
 */
function Props() {
  const { props } = useEditorStore((state) => state.inventory)
  const { propIds } = useEditorStore((state) => state.selection)
  return (
    <>
      <SectionHeading title={`Inventory (${props.length})`} description="Click to add to scene" />
      {props.length === 0 && (
        <p>
          No props loaded.
          <br />
          Open edit mode to load the scene inventory.
        </p>
      )}
      <Tiles items={props} chosen={propIds} fit="contain" onChoose={(propId) => command('addProp', { propId })} />
      {propIds.length > 0 && <p>Selected: {propIds.map(toWords).join(', ')}</p>}
    </>
  )
}

/**
 * At most one tile is selected, so its id is wrapped in a list to suit `Tiles`, and null becomes
 * an empty list.
 */
function World() {
  const { tiles } = useEditorStore((state) => state.inventory)
  const { tileId } = useEditorStore((state) => state.selection)
  return (
    <>
      <SectionHeading title={`Tiles (${tiles.length})`} />
      <Tiles
        items={tiles}
        chosen={tileId ? [tileId] : []}
        fit="cover"
        onChoose={(id) => command('selectTile', { tileId: id })}
      />
      {tileId && <p>Selected tile: {toWords(tileId)}</p>}
      <p>Pick a tile here, then paint in the canvas.</p>
      <Keys
        keys={[
          ['Click', 'paint tile'],
          ['Drag', 'paint area'],
          ['+C / -C', 'add or remove columns'],
          ['+R / -R', 'add or remove rows'],
        ]}
      />
    </>
  )
}

/**
 * The scene may leave out most of a citizen's details: without a picture an empty face is drawn,
 * without a state or position its half of the detail stays blank. Any type but `npc` gets the
 * agent color. A selected citizen that isn't in the list is named by its id.
 */
function Citizens() {
  const { citizens } = useEditorStore((state) => state.inventory)
  const { citizenId } = useEditorStore((state) => state.selection)
  return (
    <>
      <SectionHeading title={`Citizens (${citizens.length})`} />
      {citizens.length === 0 && <p>No citizens in this scene.</p>}
      {citizens.map(({ id, name, state, position, type = '', src }) => (
        <ListRow
          key={id}
          picture={src ? <img className="editor-face" src={src} alt="" /> : <span className="editor-face" />}
          title={name}
          detail={`${state ?? ''} · ${position ?? ''}`}
          trailing={<Mark color={type === 'npc' ? CITIZEN_COLORS.npc : CITIZEN_COLORS.agent}>{type}</Mark>}
          selected={id === citizenId}
          onOpen={() => command('selectCitizen', { agentId: id })}
        />
      ))}
      {citizenId && <p>Selected citizen: {citizens.find(({ id }) => id === citizenId)?.name ?? citizenId}</p>}
      <Keys
        keys={[
          ['Click', 'focus a citizen'],
          ['Del', 'remove the selected citizen'],
        ]}
      />
    </>
  )
}

/**
 * An anchor is known by its piece and its name together, because two pieces may each have a
 * `seat`. So the key joins both, the comparison with the selection checks both, and the command
 * sends both.
 */
function Behavior() {
  const { behavior } = useEditorStore((state) => state.inventory)
  const { anchor } = useEditorStore((state) => state.selection)
  return (
    <>
      <SectionHeading title={`Anchors (${behavior.length})`} />
      {behavior.length === 0 && <p>No behavior anchors in this scene.</p>}
      {behavior.map(({ pieceId = '', anchorName, anchorType = '' }) => (
        <ListRow
          key={`${pieceId}/${anchorName}`}
          picture={<span className="editor-dot" style={colored(ANCHOR_COLORS[anchorType])} />}
          title={anchorName}
          detail={`${pieceId} · ${anchorType}`}
          selected={anchor?.pieceId === pieceId && anchor.anchorName === anchorName}
          onOpen={() => command('selectAnchor', { pieceId, anchorName })}
        />
      ))}
      {anchor && <p>Selected anchor: {anchor.anchorName}</p>}
      <Keys
        keys={[
          ['Click', 'focus an anchor'],
          ['Drag', 'reposition it in the canvas'],
          ['T', 'cycle type'],
        ]}
      />
    </>
  )
}

/**
 * Zoom and pan change only the view and go out as `roomlet:` messages, while undo, redo and save
 * are editor commands.
 */
function Footer() {
  // Kept here and not in the store, so it is back at `edit` whenever the panel is mounted anew.
  const [viewMode, setViewMode] = useState<'edit' | 'pan'>('edit')
  const zoom = (direction: 'in' | 'out' | 'reset') => tell({ type: 'roomlet:zoom', direction })
  const isPanning = viewMode === 'pan'
  // The scene is sent the mode that follows the click: from `edit` the first click sends `pan`,
  // the next one `edit`.
  const togglePanning = () => {
    const mode = isPanning ? 'edit' : 'pan'
    setViewMode(mode)
    tell({ type: 'roomlet:view-mode', mode })
  }
  return (
    <footer>
      <div>
        <Button size="small" icon={icons.zoomOut} onClick={() => zoom('out')}>
          Out
        </Button>
        <Button size="small" icon={icons.fit} title="Fit to viewport" onClick={() => zoom('reset')} />
        <Button size="small" icon={icons.zoomIn} onClick={() => zoom('in')}>
          In
        </Button>
      </div>
      <Button kind={isPanning ? 'accent' : 'secondary'} size="small" icon={icons.pan} onClick={togglePanning}>
        {isPanning ? 'Pan Mode On' : 'Pan / Space-drag'}
      </Button>
      <p>
        Drag the scene freely while pan mode is on, or hold Space and drag. Hide this panel to reach anything sitting
        behind it.
      </p>
      <div>
        <Button size="small" icon={icons.undo} onClick={() => command('undo')}>
          Undo
        </Button>
        <Button size="small" icon={icons.retry} onClick={() => command('redo')}>
          Redo
        </Button>
      </div>
      <Button kind="accent" size="small" icon={icons.save} onClick={() => command('save')}>
        Save Changes
      </Button>
    </footer>
  )
}

type TilesProps = {
  items: { id: string; src?: string }[]
  chosen: string[]
  fit: 'contain' | 'cover'
  onChoose: (id: string) => void
}

/**
 * Holds no choice of its own: `chosen` decides what is marked and `onChoose` gets the raw id, so
 * the same grid serves props and tiles.
 */
function Tiles({ items, chosen, fit, onChoose }: TilesProps) {
  return (
    <div className="editor-tiles" data-fit={fit}>
      {items.map(({ id, src }) => (
        <button key={id} type="button" title={id} aria-pressed={chosen.includes(id)} onClick={() => onChoose(id)}>
          {src && <img src={src} alt="" />}
          <span>{toWords(id)}</span>
        </button>
      ))}
    </div>
  )
}

function Mark({ color, children }: { color: string; children: ReactNode }) {
  return (
    <span className="editor-mark" style={colored(color)}>
      <OneLine>{children}</OneLine>
    </span>
  )
}

/**
 * Hands the color to the stylesheet as a custom property. The cast is needed because
 * `CSSProperties` doesn't know `--mark`.
 */
const colored = (color: string | undefined) => ({ '--mark': color }) as CSSProperties

function Keys({ keys }: { keys: [key: string, action: string][] }) {
  return (
    <ul>
      {keys.map(([key, action]) => (
        <li key={key}>
          <b>{key}</b> {action}
        </li>
      ))}
    </ul>
  )
}
