/** What stands in an office, drawn in the colours of its world. */
import type { Paint, World } from './worlds.ts'

/**
 * Side of a tile in scene pixels. Pieces and anchors are in tiles and become pixels by this
 * factor.
 */
export const TILE = 16

export type AnchorType = 'work' | 'rest' | 'social' | 'utility' | 'wander'
/** Where somebody stands, in tiles from the piece's upper left one. */
export type Anchor = { name: string; type: AnchorType; x: number; y: number }

/**
 * Footprint and picture are separate: columns and rows decide where one can walk and what lies in
 * front, height only how far the picture rises.
 */
type Prop = {
  /** What it covers of the floor, in tiles. It may be higher than that. */
  columns: number
  rows: number
  /** In pixels. */
  height: number
  /** One walks over it. */
  isFlat?: boolean
  /**
   * Fractions and values outside the footprint are allowed. Each anchor becomes a place for one
   * citizen; an empty list makes a piece that is only in the way.
   */
  anchors: Anchor[]
  /**
   * Paints in pixels from the upper left of the picture, within columns * TILE by height. Later
   * calls cover earlier ones, and the result is kept, so it must not depend on time or chance.
   */
  draw: (paint: Paint, world: World) => void
}

const DARK = '#2f2a3a'
const SCREEN = '#7fd6e8'
const LEAF = '#4fa35a'
const PAPER = '#f6f2e8'
const BOOKS = ['#d9604f', '#4f86c6', '#e0b04a', '#5aa06a', '#8a6cc0']

export const PROPS = {
  writing_desk: {
    columns: 2,
    rows: 1,
    height: 30,
    anchors: [{ name: 'seat', type: 'work', x: 1, y: 1.8 }],
    // The seat at 1.8 lies 28.8 pixels down, in the row below the desk. That tile has to be free
    // for the sitter to be reached around the furniture.
    draw(paint, { wood, metal }) {
      paint(9, 0, 14, 11, DARK)
      paint(10, 1, 12, 8, SCREEN)
      paint(11, 3, 6, 1, PAPER)
      paint(11, 5, 8, 1, PAPER)
      paint(15, 11, 2, 3, metal)
      paint(0, 13, 32, 8, wood)
      paint(0, 13, 32, 1, lighter(wood))
      paint(10, 16, 12, 2, PAPER)
      paint(25, 14, 4, 4, '#e2605b')
      paint(1, 21, 30, 6, darker(wood))
      paint(1, 27, 3, 3, darker(wood))
      paint(28, 27, 3, 3, darker(wood))
    },
  },
  sofa: {
    columns: 3,
    rows: 1,
    height: 22,
    anchors: [
      { name: 'left', type: 'rest', x: 0.95, y: 1.02 },
      { name: 'right', type: 'rest', x: 2.05, y: 1.02 },
    ],
    // The seats at 1.02 are just past the lower border: 16.32 against 16. That draws the sitter in
    // front of the sofa, while findWay, which subtracts a pixel, still counts them as on the
    // sofa's own tile.
    draw(paint, { fabric }) {
      paint(2, 0, 44, 10, fabric)
      paint(2, 0, 44, 1, lighter(fabric))
      paint(0, 6, 5, 13, darker(fabric))
      paint(43, 6, 5, 13, darker(fabric))
      paint(5, 10, 38, 6, lighter(fabric))
      paint(23, 10, 1, 6, fabric)
      paint(5, 16, 38, 4, darker(fabric))
      paint(3, 20, 3, 2, DARK)
      paint(42, 20, 3, 2, DARK)
    },
  },
  round_table: {
    columns: 2,
    rows: 1,
    height: 19,
    anchors: [
      { name: 'left', type: 'social', x: -0.4, y: 0.9 },
      { name: 'right', type: 'social', x: 2.4, y: 0.9 },
    ],
    // The anchors at -0.4 and 2.4 lie on the tiles to the left and right of the two it covers, so
    // the guests stand beside the table.
    draw(paint, { wood }) {
      paint(4, 0, 24, 1, lighter(wood))
      paint(1, 1, 30, 8, wood)
      paint(3, 9, 26, 2, darker(wood))
      paint(13, 11, 6, 6, darker(wood))
      paint(9, 17, 14, 2, darker(wood))
      paint(8, 3, 4, 3, PAPER)
      paint(19, 2, 5, 4, '#f0c04f')
    },
  },
  coffee_bar: {
    columns: 2,
    rows: 1,
    height: 30,
    anchors: [{ name: 'counter', type: 'utility', x: 1, y: 1.8 }],
    draw(paint, { wood, metal }) {
      paint(3, 0, 12, 13, metal)
      paint(5, 2, 8, 3, DARK)
      paint(7, 8, 4, 5, DARK)
      paint(8, 10, 2, 3, PAPER)
      for (const x of [19, 24]) paint(x, 9, 4, 4, PAPER)
      paint(0, 13, 32, 5, lighter(wood))
      paint(0, 18, 32, 12, wood)
      // Two darker doors over the wooden front, each 13 wide with a strip left between them.
      for (const x of [2, 17]) paint(x, 20, 13, 8, darker(wood))
    },
  },
  book_shelf: {
    columns: 2,
    rows: 1,
    height: 36,
    anchors: [{ name: 'books', type: 'utility', x: 1, y: 1.8 }],
    draw(paint, { wood }) {
      paint(0, 0, 32, 36, wood)
      // Each pair is the number of the shelf and its upper edge.
      for (const [shelf, y] of [2, 13, 24].entries()) {
        paint(2, y, 28, 9, darker(wood))
        for (let book = 0; book < 9; book++) {
          const height = 6 + ((book * 3 + shelf) % 3)
          // Books stand on the lower edge of their shelf, 2 pixels wide with a gap of 1. Steps of
          // 2 through 5 colours give 0, 2, 4, 1, 3 on the first shelf, so neighbours differ and
          // all colours appear before one returns.
          paint(3 + book * 3, y + 9 - height, 2, height, BOOKS[(book * 2 + shelf) % BOOKS.length]!)
        }
      }
    },
  },
  white_board: {
    columns: 2,
    rows: 1,
    height: 30,
    anchors: [{ name: 'talk', type: 'social', x: 0.6, y: 1.7 }],
    draw(paint, { metal }) {
      paint(0, 0, 32, 20, metal)
      paint(1, 1, 30, 18, PAPER)
      paint(4, 4, 9, 2, '#4f86c6')
      paint(4, 8, 14, 1, DARK)
      paint(4, 11, 10, 1, DARK)
      paint(20, 6, 7, 7, '#f0c04f')
      // The legs reach from the lower edge of the board at 20 down to the full height of 30.
      for (const x of [4, 26]) paint(x, 20, 2, 10, metal)
    },
  },
  potted_plant: {
    columns: 1,
    rows: 1,
    height: 26,
    anchors: [],
    // Uses none of the world's colours, so a plant looks the same everywhere.
    draw(paint) {
      paint(6, 0, 4, 16, LEAF)
      paint(2, 4, 4, 8, LEAF)
      paint(10, 3, 4, 8, LEAF)
      paint(4, 8, 8, 8, darker(LEAF))
      paint(7, 2, 1, 6, lighter(LEAF))
      paint(3, 5, 1, 3, lighter(LEAF))
      paint(4, 16, 8, 2, '#d98a5f')
      paint(5, 18, 6, 7, '#c4744b')
    },
  },
  floor_lamp: {
    columns: 1,
    rows: 1,
    height: 32,
    anchors: [],
    draw(paint, { metal }) {
      paint(4, 0, 8, 8, '#ffe7a8')
      paint(3, 6, 10, 3, '#ffd777')
      paint(7, 9, 2, 20, metal)
      paint(4, 29, 8, 2, metal)
    },
  },
  rug: {
    columns: 5,
    rows: 3,
    height: 48,
    isFlat: true,
    anchors: [{ name: 'corner', type: 'wander', x: 4.4, y: 2.8 }],
    // Flat pieces are painted into the room from their upper left tile, without being lifted. The
    // height therefore has to equal the rows: 3 * 16 = 48.
    draw(paint, { fabric }) {
      paint(0, 2, 80, 44, darker(fabric))
      paint(2, 4, 76, 40, lighter(fabric))
      paint(6, 8, 68, 32, fabric)
      // Five spots, at 14, 26, 38, 50 and 62.
      for (let x = 14; x < 70; x += 12) paint(x, 22, 4, 4, lighter(fabric))
    },
  },
  aquarium: {
    columns: 2,
    rows: 1,
    height: 30,
    anchors: [{ name: 'fish', type: 'wander', x: 1, y: 1.8 }],
    // The order matters: the dark case first, then the water inside it, then sand, fish and plant
    // over the water.
    draw(paint, { wood }) {
      paint(0, 0, 32, 19, DARK)
      paint(1, 2, 30, 16, '#58b9d6')
      paint(1, 15, 30, 3, '#e3cf97')
      paint(6, 6, 4, 2, '#ffb347')
      paint(18, 9, 5, 3, '#f2695c')
      paint(26, 7, 2, 8, LEAF)
      paint(1, 19, 30, 11, wood)
    },
  },
  arcade_game: {
    columns: 1,
    rows: 1,
    height: 34,
    anchors: [{ name: 'play', type: 'social', x: 0.5, y: 1.8 }],
    // The anchor is centred below the single column, so the player stands in the next row and
    // hides the lower part of the machine.
    draw(paint) {
      paint(1, 0, 14, 34, '#7666c9')
      paint(2, 1, 12, 4, '#f0c04f')
      paint(2, 7, 12, 10, DARK)
      paint(4, 9, 3, 3, '#f2695c')
      paint(9, 12, 3, 2, '#8fe388')
      paint(1, 18, 14, 5, '#5d4fb0')
      paint(4, 18, 1, 3, PAPER)
      paint(9, 20, 2, 1, '#f2695c')
    },
  },
} satisfies Record<string, Prop>

/**
 * Taken from the keys above, so a new entry is known everywhere at once. Saved offices contain
 * these ids: after a key is renamed or removed, loadOffice rejects every office that still uses
 * it.
 */
export type PropId = keyof typeof PROPS
/**
 * Returned as the general type, so that isFlat can be read from props that don't set it.
 */
export const propOf = (id: PropId): Prop => PROPS[id]

/** null is the floor of the world itself. */
export const TILES: Record<string, [plain: string, line: string] | null> = {
  floor: null,
  carpet: ['#8f7fc4', '#8474ba'],
  grass: ['#8fc777', '#7fb968'],
  stone: ['#b9bcc4', '#a6a9b3'],
  water: ['#6fc1dd', '#8ad2ea'],
  sand: ['#ecd9a6', '#dfca93'],
}

export function drawTile(paint: Paint, tile: string, world: World) {
  // Both null and an unknown name lead to the world's own floor, with its pattern; the named tiles
  // are dotted.
  const [plain, line] = TILES[tile] ?? world.floor
  const pattern = TILES[tile] ? 'dots' : world.floorPattern
  paint(0, 0, TILE, TILE, plain)
  if (pattern === 'planks') {
    // Two boards of 7 pixels, each closed by a line. The seams at 4 and 12 are staggered, and the
    // pattern continues across neighbouring tiles.
    for (const y of [7, 15]) paint(0, y, TILE, 1, line)
    paint(4, 0, 1, 7, line)
    paint(12, 8, 1, 7, line)
  } else if (pattern === 'squares') {
    // Two opposite quarters make a chequerboard that continues over the borders of the tile.
    paint(0, 0, 8, 8, line)
    paint(8, 8, 8, 8, line)
  } else if (pattern === 'plates') {
    // Lines only at the bottom and on the right: the neighbours supply the other two, so joints
    // stay one pixel wide.
    paint(0, 15, TILE, 1, line)
    paint(15, 0, 1, TILE, line)
    paint(2, 2, 1, 1, line)
    paint(12, 12, 1, 1, line)
  } else {
    // Also used for any pattern of the world that has no branch above.
    for (const [x, y] of [
      [2, 3],
      [9, 6],
      [5, 11],
      [13, 13],
    ] as const)
      paint(x, y, 2, 1, line)
  }
}

/**
 * For instance #2f2a3a: 47, 42 and 58 times 0.78 give rgb(37 33 45).
 */
export const darker = (color: string) => shade(color, 0.78)
export const lighter = (color: string) => shade(color, 1.16)

/**
 * Expects # and six hex digits. The result has another form, so it can't be shaded again; start
 * from the original colour instead.
 */
function shade(color: string, factor: number): string {
  const value = Number.parseInt(color.slice(1), 16)
  const parts = [value >> 16, (value >> 8) & 255, value & 255]
  // Capped at 255, which light colours reach: 246 * 1.16 would be 285.
  return `rgb(${parts.map((part) => Math.min(255, Math.round(part * factor))).join(' ')})`
}
