/** The page with the office. The page around it says who is there, and drives the editor. */
import { Camera } from './camera.ts'
import { Editor, PROP_IDS, type Tab, TILE_IDS } from './editor.ts'
import { listPlaces, type Point } from './office.ts'
import { type Agent, type AgentState, CAT_ID, type Citizen, People } from './people.ts'
import { Picture, roomSize, toRoom } from './picture.ts'
import type { PropId } from './props.ts'
import { DEFAULT_WORLD, WORLDS } from './worlds.ts'

/**
 * At least this long lies between two redraws, so the picture changes at most about 12 times a
 * second, however fast the display calls `draw`.
 */
const FRAME_MS = 80
const STATES: AgentState[] = ['working', 'idle', 'error', 'sleeping']

const asked = new URLSearchParams(location.search).get('world') ?? ''
/**
 * `Object.hasOwn` rather than `in`: `?world=constructor` would otherwise find a member inherited
 * from `Object` and pass as a world. An unknown or absent name gives the default, so the lookup
 * below finds an entry.
 */
const worldId = Object.hasOwn(WORLDS, asked) ? asked : DEFAULT_WORLD
const world = WORLDS[worldId]!
const canvas = document.querySelector('canvas')!
const list = document.querySelector('ul')!
const sizeButtons = document.querySelector('nav')!
const isStill = matchMedia('(prefers-reduced-motion: reduce)')

const camera = new Camera()
const picture = new Picture(canvas.getContext('2d')!, world)
/**
 * The callback reads `people`, which is declared after it, so it must not run before the
 * constructor has returned. After a change of the office it moves the people over and then
 * welcomes them again.
 */
const editor = new Editor(worldId, () => {
  people.moveInto(editor.office)
  welcome()
})
const people = new People(editor.office)
/**
 * The last list accepted from the parent page, kept so that `welcome` can run again after a change
 * of the office without a new message.
 */
let agents: Agent[] = []
/**
 * An id and not the citizen itself: it is looked up at each redraw, so somebody who has left is
 * simply not found.
 */
let pointedAt: string | null = null
/**
 * While this is set, a press moves the camera even when the editor is active. The space key and
 * the parent's view mode both set it.
 */
let isPanning = false

/**
 * Brings the people in the office and the text list into line with `agents`. It replaces all the
 * lines at once, so it can run any number of times without doubling them. An agent with a task
 * reads "Ann: working. Sorts mail", one without reads "Ann: idle".
 */
function welcome() {
  people.welcome(agents, editor.office.hasCat ? world.cat : null)
  const lines = agents.map(({ name, state, task }) => {
    const line = document.createElement('li')
    line.textContent = `${name}: ${state}${task ? `. ${task}` : ''}`
    return line
  })
  list.replaceChildren(...lines)
}

// ---- the picture

const screenSize = () => ({ width: canvas.clientWidth, height: canvas.clientHeight })
/**
 * Worked out afresh at each call from the present canvas, camera and office. `draw` and `pointOf`
 * both go through it, so a click lands on what is seen there.
 */
const view = () => camera.view(screenSize(), roomSize(editor.office))
const findCitizen = (id: string | null) => people.citizens.find((citizen) => citizen.id === id)

let drawnAt = 0
/**
 * The next frame is asked for first, so that the early return below doesn't end the loop.
 */
function draw(now: number) {
  requestAnimationFrame(draw)
  if (now - drawnAt < FRAME_MS) return
  // The step is capped: after ten seconds in a hidden tab people go on by 500 ms and don't leap.
  // With reduced motion they don't move at all, and the picture is given time 0 further down.
  if (!isStill.matches) people.pass(Math.min(now - drawnAt, 500), now)
  drawnAt = now
  const { width, height } = screenSize()
  const [pixelsX, pixelsY] = [Math.round(width * devicePixelRatio), Math.round(height * devicePixelRatio)]
  // Setting the size of a canvas clears it and resets its context, so this happens only on a real
  // change. A canvas 400 CSS pixels wide at a ratio of 1.5 gets 600 pixels.
  if (canvas.width !== pixelsX || canvas.height !== pixelsY) Object.assign(canvas, { width: pixelsX, height: pixelsY })
  const { isActive, tab, office, selection } = editor
  const places = isActive && tab === 'behavior' ? listPlaces(office) : []
  // What to highlight depends on the open tab. The citizen under the pointer goes before the
  // selected one, and is marked even when the editor is off.
  const marks = {
    piece: isActive && tab === 'props' ? office.pieces.find(({ id }) => id === selection.pieceId) : undefined,
    citizen: findCitizen(pointedAt) ?? (isActive && tab === 'citizens' ? findCitizen(selection.citizenId) : undefined),
    places,
    place: places.find(({ key }) => key === selection.placeKey),
  }
  picture.draw({ width, height }, view(), office, people.citizens, marks, isStill.matches ? 0 : now)
}

// ---- mouse and keys

const pointOf = ({ offsetX, offsetY }: MouseEvent): Point => toRoom(view(), { x: offsetX, y: offsetY })

/**
 * The point (x, y) of a citizen is the middle of the lower edge of its hit box, 16 wide and 24
 * high. One at (50, 100) is hit where x is between 42 and 58 and y between 76 and 100, edges
 * excluded. Where boxes overlap, the later in the list wins.
 */
function citizenAt({ x, y }: Point): Citizen | undefined {
  return people.citizens.findLast((citizen) => Math.abs(citizen.x - x) < 8 && y < citizen.y && y > citizen.y - 24)
}

canvas.addEventListener('pointerdown', (press) => {
  // With the pointer captured, moves and the release still arrive here when the drag leaves the
  // canvas.
  canvas.setPointerCapture(press.pointerId)
  const at = pointOf(press)
  // Decided once for the whole drag: releasing the space key midway doesn't turn a pan into an
  // edit.
  const edits = editor.isActive && !isPanning && press.button === 0
  const drag = edits ? editor.press(at, citizenAt(at)?.id ?? null) : null
  if (edits) report()
  // One signal removes both listeners of this drag. They hang on the loss of capture, which
  // follows a release as well as a cancelled pointer, so no drag outlives its press.
  const dragging = new AbortController()
  const { signal } = dragging
  canvas.addEventListener(
    'pointermove',
    (move) => (edits ? drag?.move(pointOf(move)) : camera.panBy(move.movementX, move.movementY)),
    { signal },
  )
  canvas.addEventListener('lostpointercapture', () => dragging.abort(), { signal })
})
canvas.addEventListener('pointermove', (move) => {
  pointedAt = citizenAt(pointOf(move))?.id ?? null
})
canvas.addEventListener('pointerleave', () => {
  pointedAt = null
})
canvas.addEventListener(
  'wheel',
  (wheel) => {
    // This needs the listener to be non-passive, as set below; in a passive one the call is
    // ignored and the page scrolls too.
    wheel.preventDefault()
    // A purely sideways scroll has a `deltaY` of 0, and would zoom out without this check.
    if (wheel.deltaY) camera.zoomBy(wheel.deltaY < 0 ? 'in' : 'out')
  },
  { passive: false },
)
addEventListener('keydown', (event) => {
  if (!editor.isActive) return
  // Space on a focused button presses that button, so it doesn't start panning there.
  if (event.key === ' ' && !(event.target instanceof HTMLButtonElement)) isPanning = true
  editor.pressKey(event.key)
  report()
})
// Works with the editor off too, so that panning ends even if the editor was closed while the key
// was down.
addEventListener('keyup', ({ key }) => {
  if (key === ' ') isPanning = false
})
sizeButtons.addEventListener('click', ({ target }) => {
  // A click between the buttons finds neither value and does nothing. A button with only
  // `data-columns="1"` gives `resize(1, 0)`.
  const { columns = 0, rows = 0 } = (target as HTMLElement).dataset
  if (columns || rows) editor.resize(Number(columns), Number(rows))
})

// ---- the page around. It learns only what it has told, so that any page may be it.

const tell = (message: object) => parent.postMessage(message, '*')

/**
 * Sends the whole state of the editor each time, so the parent needs to keep track of no changes.
 * Whatever alters the selection from here must be followed by a call. For the position of a
 * citizen the number at the end of the piece id is dropped: `big_desk-12` becomes "big desk".
 */
function report() {
  const { tab, office, selection } = editor
  // A key such as `desk-3/seat` splits into the piece and its anchor, as `selectAnchor` joins
  // them. Without a selected place both are undefined, and the anchor is sent as null.
  const [pieceId, anchorName] = selection.placeKey?.split('/') ?? []
  const piece = office.pieces.find(({ id }) => id === selection.pieceId)
  sizeButtons.hidden = !editor.isActive || tab !== 'world'
  tell({
    type: 'tarvio:editor-inventory',
    props: PROP_IDS.map((id) => ({ id, src: picture.thumbnail(id) })),
    tiles: TILE_IDS.map((id) => ({ id, src: picture.tileThumbnail(id) })),
    citizens: people.citizens.map(({ id, name, state, type, place, sprite }) => ({
      id,
      name,
      state,
      type,
      position: place ? place.pieceId.replace(/-\d+$/, '').replaceAll('_', ' ') : 'on the move',
      ...(sprite && { src: `${location.origin}/assets/processed/${encodeURIComponent(sprite)}_profile.png` }),
    })),
    behavior: listPlaces(office).map(({ pieceId, name, type }) => ({ pieceId, anchorName: name, anchorType: type })),
    selection: {
      activeTab: tab,
      propIds: piece ? [piece.prop] : [],
      tileId: selection.tileId,
      citizenId: selection.citizenId,
      anchor: pieceId ? { pieceId, anchorName } : null,
    },
  })
}

/**
 * What the parent may ask for by name. `report` follows each command, which is why `getInventory`
 * has nothing to do itself.
 */
const commands: Record<string, (payload: Record<string, string>) => void> = {
  getInventory() {},
  switchTab({ tab }) {
    if (tab === 'props' || tab === 'world' || tab === 'citizens' || tab === 'behavior') editor.tab = tab satisfies Tab
  },
  addProp: ({ propId }) => editor.add(propId as PropId),
  selectTile({ tileId }) {
    // An unknown tile leaves the old choice standing, whereas an unknown agent below clears the
    // selection.
    if (tileId && TILE_IDS.includes(tileId)) editor.selection.tileId = tileId
  },
  selectCitizen({ agentId }) {
    editor.selection.citizenId = findCitizen(agentId ?? null)?.id ?? null
  },
  selectAnchor({ pieceId, anchorName }) {
    editor.selection.placeKey = `${pieceId}/${anchorName}`
  },
  undo: () => editor.undo(),
  redo: () => editor.redo(),
  save: () => editor.save(),
}

// As when the user closes the dashboard over it.
addEventListener('pagehide', () => editor.save())
addEventListener('message', ({ source, data }) => {
  // Other windows can post here as well; only the page that directly holds this one is heard.
  if (source !== parent || typeof data !== 'object' || data === null) return
  switch (data.type) {
    case 'tarvio:agents':
      if (!Array.isArray(data.agents)) return
      // Drops empty entries and unknown states. An agent with the id of the cat would be confused
      // with it, since citizens are found by id.
      agents = data.agents.filter((agent: Agent) => agent && STATES.includes(agent.state) && agent.id !== CAT_ID)
      // The office grows before the agents are welcomed into it.
      editor.makeRoomFor(agents.length)
      return welcome()
    case 'tarvio:editor':
      // Any other action leaves the mode as it is and still gets the answer below, so the parent
      // can use it to ask for the state.
      if (data.action === 'toggle') editor.isActive = !editor.isActive
      if (!editor.isActive) editor.save() // who is done expects to find it so the next day
      // A pan mode chosen earlier would otherwise swallow the first presses meant for editing.
      isPanning = false
      tell({ type: 'tarvio:editor-state', active: editor.isActive })
      return report()
    case 'tarvio:editor-command':
      // Own keys only, so that a command called `toString` doesn't reach a method inherited from
      // `Object`.
      if (!Object.hasOwn(commands, data.command)) return
      commands[data.command]!(data.payload ?? {})
      return report()
    case 'roomlet:zoom':
      return camera.zoomBy(data.direction)
    case 'roomlet:view-mode':
      isPanning = data.mode === 'pan'
      return
    case 'roomlet:viewport':
      // A missing or unreadable inset gives NaN, which becomes 0 here.
      camera.leftInset = Number(data.leftInset) || 0
  }
})

welcome()
requestAnimationFrame(draw)
// A page opened by itself is its own parent, and would only be talking to itself.
if (parent !== window) tell({ type: 'tarvio:editor-state', active: false })
