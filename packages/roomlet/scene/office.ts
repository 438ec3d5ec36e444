/** A room with its furniture. It has a desk for everybody, until the user furnishes it. */
import { type Anchor, type AnchorType, PROPS, type PropId, propOf, TILE, TILES } from './props.ts'

/**
 * A piece's x and y count whole tiles and mark its upper left tile. Its anchors are its own copy
 * in tiles relative to that tile, so editing them moves the places of this piece alone.
 */
export type Piece = { id: string; prop: PropId; x: number; y: number; anchors: Anchor[] }
export type Office = {
  columns: number
  rows: number
  /** By place, as `x,y`; everywhere else is the floor of the world. */
  tiles: Record<string, string>
  pieces: Piece[]
  hasCat: boolean
}
/**
 * Units depend on the use: places, citizens and ways are in floor pixels, while findWay also uses
 * this type for tile indices.
 */
export type Point = { x: number; y: number }
export type Place = Point & { key: string; pieceId: string; name: string; type: AnchorType }

const LOUNGE = 6
const SLOT = 3
export const MIN_SIZE = 6
export const MAX_SIZE = 200

/**
 * The desks form a grid a little wider than deep, at least 3 by 3, with the lounge to its right.
 * For 10 desks, sqrt(13) rounds up to 4 in a row and 10 / 4 to 3 rows, so the room gets 1 + 4 * 3
 * + 6 = 19 columns and 10 rows. The grid is filled completely, which gives 12 desks.
 */
export function furnishOffice(desks: number): Office {
  const inRow = Math.max(3, Math.ceil(Math.sqrt(desks * 1.3)))
  const deskRows = Math.max(3, Math.ceil(desks / inRow))
  const columns = 1 + inRow * SLOT + LOUNGE
  const rows = deskRows * SLOT + 1
  const office: Office = { columns, rows, tiles: {}, pieces: [], hasCat: true }
  const put = (prop: PropId, x: number, y: number) => office.pieces.push(newPiece(office, prop, x, y))
  for (let desk = 0; desk < inRow * deskRows; desk++) {
    put('writing_desk', 1 + (desk % inRow) * SLOT, 1 + Math.floor(desk / inRow) * SLOT)
  }
  const lounge = columns - LOUNGE
  put('coffee_bar', lounge + 1, 0)
  put('book_shelf', lounge + 3, 0)
  put('potted_plant', lounge + 5, 0)
  put('rug', lounge + 1, 3)
  put('sofa', lounge + 2, 3)
  put('round_table', lounge + 2, 5)
  put('floor_lamp', lounge + 5, 3)
  put('arcade_game', lounge + 5, 7)
  put('aquarium', lounge + 1, rows - 2)
  put('potted_plant', 0, rows - 1)
  return office
}

export function newPiece({ pieces }: Office, prop: PropId, x: number, y: number): Piece {
  // One more than the highest number in use, whatever the prop, and 1 in an empty room. The number
  // is read from behind the first hyphen, so prop names must not contain one.
  const number = Math.max(0, ...pieces.map(({ id }) => Number(id.split('-')[1]))) + 1
  // The clone keeps changes to this piece's anchors out of the shared PROPS entry.
  return { id: `${prop}-${number}`, prop, x, y, anchors: structuredClone(propOf(prop).anchors) }
}

export function listPlaces({ pieces }: Office): Place[] {
  return pieces.flatMap(({ id, x, y, anchors }) =>
    anchors.map((anchor) => ({
      key: `${id}/${anchor.name}`,
      pieceId: id,
      name: anchor.name,
      type: anchor.type,
      x: (x + anchor.x) * TILE,
      y: (y + anchor.y) * TILE,
    })),
  )
}

/** The tiles on which nobody can walk, as `x,y`. */
export function listCovered({ pieces }: Office): Set<string> {
  const covered = new Set<string>()
  for (const { prop, x, y } of pieces) {
    // Only the footprint counts, not the height of the picture. A sofa at 15,3 covers 15,3 and
    // 16,3 and 17,3; a flat piece covers nothing.
    const { columns, rows, isFlat = false } = propOf(prop)
    for (let tile = 0; tile < columns * rows && !isFlat; tile++) {
      covered.add(`${x + (tile % columns)},${y + Math.floor(tile / columns)}`)
    }
  }
  return covered
}

/** Around the furniture; straight through it where there is no other way. */
export function findWay(office: Office, covered: Set<string>, from: Point, to: Point): Point[] {
  // Feet exactly on a border belong to the tile above, hence y - 1: a y of 32 gives row 1, not 2.
  // Points outside the room are pulled to its nearest tile.
  const tileAt = ({ x, y }: Point): Point => ({
    x: Math.min(office.columns - 1, Math.max(0, Math.floor(x / TILE))),
    y: Math.min(office.rows - 1, Math.max(0, Math.floor((y - 1) / TILE))),
  })
  const key = ({ x, y }: Point) => `${x},${y}`
  const [start, goal] = [tileAt(from), tileAt(to)]
  // Each tile reached points to the next one towards the goal. The goal's null ends the chain when
  // the way is read out.
  const cameFrom = new Map<string, Point | null>([[key(goal), null]])
  const open = [goal] // backwards, so that the way comes out in its order
  // Breadth first, so the first way to reach the start has the fewest tiles. The goal is not
  // checked against the covered tiles, since a seat on a sofa lies on one.
  for (let tile = open.shift(); tile && key(tile) !== key(start); tile = open.shift()) {
    for (const [dx, dy] of [
      [0, 1],
      [0, -1],
      [1, 0],
      [-1, 0],
    ] as const) {
      const next = { x: tile.x + dx, y: tile.y + dy }
      const isInside = next.x >= 0 && next.y >= 0 && next.x < office.columns && next.y < office.rows
      // The start may be covered too, when somebody gets up from a sofa; without this exception
      // the search would not reach them.
      const isFree = !covered.has(key(next)) || key(next) === key(start)
      if (!isInside || !isFree || cameFrom.has(key(next))) continue
      cameFrom.set(key(next), tile)
      open.push(next)
    }
  }
  const way: Point[] = []
  // Begins one tile after the start. If the search did not reach the start, or start and goal are
  // the same tile, the way stays empty and only the exact target is returned.
  for (let tile = cameFrom.get(key(start)); tile; tile = cameFrom.get(key(tile))) {
    way.push({ x: (tile.x + 0.5) * TILE, y: (tile.y + 0.9) * TILE })
  }
  // The exact target replaces the middle of the goal tile. It is rebuilt as a bare point because
  // walk copies it onto the citizen, and the name and type of a Place would overwrite the
  // citizen's own.
  return [...way.slice(0, -1), { x: to.x, y: to.y }]
}

// ---- what the user has saved

const storageKey = (world: string) => `roomlet-office-${world}`

export function saveOffice(world: string, office: Office) {
  localStorage.setItem(storageKey(world), JSON.stringify(office))
}

/** null where nothing is stored, or nothing that makes sense: other programs use this address, too. */
export function loadOffice(world: string): Office | null {
  try {
    // With nothing stored this parses to null, and reading its columns below throws into the
    // catch. Broken JSON and missing lists end there as well.
    const office = JSON.parse(localStorage.getItem(storageKey(world)) ?? 'null') as Office
    const isSize = (size: number) => Number.isInteger(size) && size >= MIN_SIZE && size <= MAX_SIZE
    // Adding the two coordinates tests both at once: if either is missing, the sum is NaN. An
    // unknown prop has to be refused here, because propOf would return undefined for it later.
    const isPiece = ({ prop, x, y, anchors }: Piece) =>
      Object.hasOwn(PROPS, prop) &&
      Number.isFinite(x + y) &&
      anchors.every((anchor) => Number.isFinite(anchor.x + anchor.y))
    const isSound =
      isSize(office.columns) &&
      isSize(office.rows) &&
      office.pieces.every(isPiece) &&
      Object.values(office.tiles).every((tile) => Object.hasOwn(TILES, tile))
    return isSound ? office : null
  } catch {
    return null
  }
}
