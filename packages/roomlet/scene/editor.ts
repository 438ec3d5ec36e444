/** Lets the user furnish the office. The page around the scene has its lists and buttons; the mouse works in the scene. */
import {
  furnishOffice,
  listPlaces,
  loadOffice,
  MAX_SIZE,
  MIN_SIZE,
  newPiece,
  type Office,
  type Point,
  saveOffice,
} from './office.ts'
import { CAT_ID } from './people.ts'
import { type AnchorType, PROPS, type PropId, propOf, TILE, TILES } from './props.ts'

export type Tab = 'props' | 'world' | 'citizens' | 'behavior'
export type Selection = {
  pieceId: string | null
  tileId: string | null
  citizenId: string | null
  placeKey: string | null
}
/**
 * Takes the pointer's present position in the scene, not the distance since the last call.
 */
type Drag = { move: (to: Point) => void }

const TYPES: AnchorType[] = ['work', 'rest', 'social', 'utility', 'wander']
const MAX_UNDOS = 100

export class Editor {
  /**
   * Undo, redo and growth put a new object here, so others should read it afresh instead of
   * keeping it.
   */
  office: Office
  isActive = false
  tab: Tab = 'props'
  selection: Selection = { pieceId: null, tileId: null, citizenId: null, placeKey: null }
  readonly #world: string
  /** Somebody has moved in, or the furniture was moved. */
  readonly #changed: () => void
  /** As long as the user has changed nothing, the office grows with those who work there. */
  #isOwn: boolean
  #desks = 12
  /**
   * Both stacks hold whole offices as JSON text, which later changes to the live office cannot
   * touch. This one serves redo, the next one undo.
   */
  #undone: string[] = []
  #done: string[] = []

  constructor(world: string, changed: () => void) {
    const own = loadOffice(world)
    this.office = own ?? furnishOffice(this.#desks)
    this.#isOwn = own !== null
    this.#world = world
    this.#changed = changed
  }

  makeRoomFor(people: number) {
    // An office that the user has changed is never furnished anew, since that would throw the
    // changes away.
    if (this.#isOwn || people <= this.#desks) return
    // Doubling keeps refurnishing rare: 30 people take 12 desks to 24 and then to 48, which lasts
    // until the 49th.
    while (this.#desks < people) this.#desks *= 2
    this.office = furnishOffice(this.#desks)
    this.#changed()
  }

  // ---- the lists and buttons of the page around

  add(prop: PropId) {
    if (!Object.hasOwn(PROPS, prop)) return
    this.#change(() => {
      const { columns, rows } = this.office
      const piece = newPiece(this.office, prop, Math.floor(columns / 2), Math.floor(rows / 2))
      this.office.pieces.push(piece)
      this.selection.pieceId = piece.id
    })
  }

  undo() {
    this.#restore(this.#done, this.#undone)
  }

  redo() {
    this.#restore(this.#undone, this.#done)
  }

  save() {
    // An untouched office is not stored, because one that is loaded counts as the user's own and
    // would no longer grow.
    if (this.#isOwn) saveOffice(this.#world, this.office)
  }

  resize(columns: number, rows: number) {
    const within = (size: number) => Math.min(MAX_SIZE, Math.max(MIN_SIZE, size))
    this.#change(() => {
      this.office.columns = within(this.office.columns + columns)
      this.office.rows = within(this.office.rows + rows)
      // Runs after the new size is set. A piece goes when its own column or row lies outside; undo
      // brings it back, as the state before was remembered.
      this.office.pieces = this.office.pieces.filter(({ x, y }) => x < this.office.columns && y < this.office.rows)
    })
  }

  // ---- mouse and keys in the scene

  /** `citizenId` is who stands there. */
  press(at: Point, citizenId: string | null): Drag | null {
    if (this.tab === 'citizens') this.selection.citizenId = citizenId
    if (this.tab === 'world') return this.#startPainting(at)
    if (this.tab === 'props') return this.#startMoving(at)
    if (this.tab === 'behavior') return this.#startPlacing(at)
    return null
  }

  pressKey(key: string) {
    if (key === 'Delete' || key === 'Backspace') this.#removeSelected()
    if (key.toLowerCase() === 't') {
      const anchor = this.#selectedAnchor
      // Goes to the next type and from the last back to the first: 'wander' has index 4, and 5 % 5
      // is 0, 'work'.
      if (anchor)
        this.#change(() => Object.assign(anchor, { type: TYPES[(TYPES.indexOf(anchor.type) + 1) % TYPES.length] }))
    }
  }

  #removeSelected() {
    const { pieceId, citizenId } = this.selection
    if (this.tab === 'props' && pieceId) {
      this.#change(() => {
        this.office.pieces = this.office.pieces.filter(({ id }) => id !== pieceId)
        this.selection.pieceId = null
      })
    }
    // Agents are here as long as they work for the user.
    if (this.tab === 'citizens' && citizenId === CAT_ID) {
      this.#change(() => {
        this.office.hasCat = false
        this.selection.citizenId = null
      })
    }
  }

  #startPainting(from: Point): Drag | null {
    const { tileId } = this.selection
    if (!tileId) return null
    const paint = ({ x, y }: Point) => {
      const [column, row] = [Math.floor(x / TILE), Math.floor(y / TILE)]
      if (column < 0 || row < 0 || column >= this.office.columns || row >= this.office.rows) return
      // Bare floor is stored as the absence of an entry, so painting it removes the key.
      if (tileId === 'floor') delete this.office.tiles[`${column},${row}`]
      else this.office.tiles[`${column},${row}`] = tileId
    }
    // Only the first tile passes through #change, so undo takes back the whole stroke at once.
    this.#change(() => paint(from))
    return { move: paint }
  }

  #startMoving(from: Point): Drag | null {
    // Where pieces overlap, the later one in the list is taken. The height is in pixels and counts
    // up from the bottom edge, so a tall piece can also be grabbed above the tiles it stands on.
    const piece = this.office.pieces.findLast(({ x, y, prop }) => {
      const { columns, rows, height } = propOf(prop)
      const bottom = (y + rows) * TILE
      return from.x >= x * TILE && from.x < (x + columns) * TILE && from.y < bottom && from.y >= bottom - height
    })
    this.selection.pieceId = piece?.id ?? null
    if (!piece) return null
    const start = { x: piece.x, y: piece.y }
    // Each move is reckoned from where the drag began, so rounding does not add up. From column 3,
    // a pull of 0.4 tiles stays at 3 and one of 0.6 gives 4.
    return this.#startDrag(({ x, y }) => {
      const { columns, rows } = propOf(piece.prop)
      const place = (tile: number, last: number) => Math.min(last, Math.max(0, Math.round(tile)))
      piece.x = place(start.x + (x - from.x) / TILE, this.office.columns - columns)
      piece.y = place(start.y + (y - from.y) / TILE, this.office.rows - rows)
    })
  }

  #startPlacing(from: Point): Drag | null {
    // A place is hit within 6 pixels of a point 3 pixels above it; the first such place in the
    // list wins.
    const near = listPlaces(this.office).find(({ x, y }) => Math.hypot(x - from.x, y - 3 - from.y) < 6)
    this.selection.placeKey = near?.key ?? null
    const anchor = this.#selectedAnchor
    if (!anchor) return null
    const start = { x: anchor.x, y: anchor.y }
    return this.#startDrag(({ x, y }) => {
      // Unlike pieces, anchors are not rounded to whole tiles.
      anchor.x = start.x + (x - from.x) / TILE
      anchor.y = start.y + (y - from.y) / TILE
    })
  }

  get #selectedAnchor() {
    // The key is the piece's id and the anchor's name with a slash between. With no selection, or
    // a piece that is gone, nothing is found.
    const [pieceId, name] = this.selection.placeKey?.split('/') ?? []
    return this.office.pieces.find(({ id }) => id === pieceId)?.anchors.find((anchor) => anchor.name === name)
  }

  /** A press that moves nothing is no change. */
  #startDrag(move: (to: Point) => void): Drag {
    let hasMoved = false
    return {
      move: (to) => {
        // The state must be stored before the first move alters it; later moves of the same drag
        // add no further undo steps.
        if (!hasMoved) this.#remember()
        hasMoved = true
        move(to)
        this.#changed()
      },
    }
  }

  #change(change: () => void) {
    this.#remember()
    change()
    this.#changed()
  }

  #remember() {
    // Must run before the office is altered, as it stores the present state. A new change also
    // empties the redo stack, whose states no longer follow from this one.
    this.#isOwn = true
    this.#done = [...this.#done.slice(-MAX_UNDOS), JSON.stringify(this.office)]
    this.#undone = []
  }

  /**
   * Undo and redo are the same step with the stacks swapped: the present state goes onto one
   * before the other's latest replaces it. An empty stack changes nothing. The office stays the
   * user's own even when all is undone.
   */
  #restore(from: string[], to: string[]) {
    const state = from.pop()
    if (!state) return
    to.push(JSON.stringify(this.office))
    this.office = JSON.parse(state)
    this.#changed()
  }
}

export const TILE_IDS = Object.keys(TILES)
export const PROP_IDS = Object.keys(PROPS) as PropId[]
