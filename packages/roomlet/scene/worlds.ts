/** The places where an office can be: what they are made of, and what is seen from their windows. */
export type World = {
  /**
   * Two shades of one floor: the surface, then the lines of its pattern.
   */
  floor: [plain: string, line: string]
  floorPattern: 'planks' | 'squares' | 'plates'
  wall: string
  skirting: string
  wood: string
  fabric: string
  metal: string
  /** Around the room. */
  outside: [ground: string, dots: string]
  /**
   * Paints the window on a grid of 26 by 15, the size in `VIEW`, with (0, 0) at the top left.
   * Later calls cover earlier ones, so each world begins with a background over the whole grid.
   */
  view: (paint: Paint) => void
  cat: { name: string; color: string }
}
/** Pixels of one colour. */
export type Paint = (x: number, y: number, width: number, height: number, color: string) => void

/** A window is so large inside its frame. */
export const VIEW = { width: 26, height: 15 }

/**
 * Must be a key of `WORLDS`: the scene falls back on it without a further check.
 */
export const DEFAULT_WORLD = 'cozy-startup'
export const WORLDS: Record<string, World> = {
  'cozy-startup': {
    floor: ['#d9a878', '#c99566'],
    floorPattern: 'planks',
    wall: '#f3e4cd',
    skirting: '#b98a61',
    wood: '#b07a4c',
    fabric: '#e58a6b',
    metal: '#8a93a6',
    outside: ['#a9cf8f', '#96c07c'],
    // The ground fills rows 11 to 14. The block above it, in rows 9 and 10, has the same green and
    // so reads as a hill.
    view(paint) {
      paint(0, 0, 26, 15, '#a9dcf2')
      paint(18, 2, 5, 5, '#ffe9a3')
      paint(3, 4, 9, 2, '#ffffff')
      paint(5, 3, 5, 1, '#ffffff')
      paint(0, 11, 26, 4, '#8cc77f')
      paint(6, 9, 10, 2, '#8cc77f')
    },
    cat: { name: 'Biscuit', color: '#e5a157' },
  },
  'posh-highrise': {
    floor: ['#59566b', '#4c4960'],
    floorPattern: 'squares',
    wall: '#3b3750',
    skirting: '#c9a45c',
    wood: '#6d4a3d',
    fabric: '#a8466a',
    metal: '#d3b26a',
    outside: ['#262440', '#3d3a62'],
    view(paint) {
      paint(0, 0, 26, 15, '#2b2f63')
      paint(20, 2, 3, 3, '#f6f1d2')
      // Towers by left edge and top row. A height of `15 - top` brings each down to the lower
      // edge: the one at `[6, 3]` is 12 high.
      for (const [x, top] of [
        [1, 6],
        [6, 3],
        [11, 8],
        [15, 5],
        [21, 7],
      ] as const) {
        paint(x, top, 4, 15 - top, '#14162f')
        // A lit window in every third row, from just below the roof and not in the last row. For a
        // top of 3 these are rows 4, 7, 10 and 13.
        for (let y = top + 1; y < 14; y += 3) paint(x + 1, y, 1, 1, '#ffd977')
      }
    },
    cat: { name: 'Duchess', color: '#e9e6f2' },
  },
  'jungle-treehouse': {
    floor: ['#b98a55', '#a37746'],
    floorPattern: 'planks',
    wall: '#7f9a54',
    skirting: '#6b4a2c',
    wood: '#8a5d34',
    fabric: '#d8b04a',
    metal: '#9aa57b',
    outside: ['#3f7a4a', '#56975a'],
    view(paint) {
      paint(0, 0, 26, 15, '#cdeeb1')
      // Clumps of leaves, each three pixels less high than wide, with a light streak in the second
      // row. Size 9 gives 9 by 6 and a streak of 5; size 4 gives 4 by 1 and a streak of width 0. A
      // new size must therefore be at least 4.
      for (const [x, y, size] of [
        [0, 0, 9],
        [17, 0, 9],
        [5, 8, 7],
        [14, 9, 8],
        [22, 7, 4],
      ] as const) {
        paint(x, y, size, size - 3, '#4f9a4e')
        paint(x + 1, y + 1, size - 4, 1, '#7cc169')
      }
      paint(12, 4, 2, 2, '#f2695c')
    },
    cat: { name: 'Mango', color: '#f0b24a' },
  },
  'ocean-lab': {
    floor: ['#8fb6c6', '#7ca6b8'],
    floorPattern: 'plates',
    wall: '#d9e9ee',
    skirting: '#4d8299',
    wood: '#e6eef1',
    fabric: '#3f93ad',
    metal: '#7c97a5',
    outside: ['#1f5878', '#2f6f92'],
    view(paint) {
      paint(0, 0, 26, 15, '#2c86ad')
      paint(0, 12, 26, 3, '#e3cf97')
      // A fish is a block with a strip one pixel wide at its right: this one fills columns 4 to 8
      // and its tail column 9. The second follows the same plan.
      paint(4, 4, 5, 3, '#ffb347')
      paint(9, 4, 1, 3, '#ff8f3f')
      paint(16, 7, 4, 2, '#f4f06d')
      paint(20, 7, 1, 2, '#d9c93f')
      for (const [x, y] of [
        [13, 3],
        [14, 6],
        [23, 2],
      ] as const)
        paint(x, y, 1, 1, '#c9f0ff')
      // Rows 8 to 11, so that it stands on the sand, which begins at row 12.
      paint(22, 8, 1, 4, '#3fae77')
    },
    cat: { name: 'Pearl', color: '#aeb9c9' },
  },
  'gear-supply': {
    floor: ['#a7a3a0', '#96918e'],
    floorPattern: 'plates',
    wall: '#c8654a',
    skirting: '#4a4648',
    wood: '#c79a55',
    fabric: '#4f6d8c',
    metal: '#6f7680',
    outside: ['#6f6a66', '#827c77'],
    view(paint) {
      paint(0, 0, 26, 15, '#f0d2a2')
      paint(3, 5, 5, 10, '#7d6a62')
      // Ends in row 4, right above the block that starts in row 5, so the two read as one. Moving
      // either needs the other moved too.
      paint(4, 1, 2, 4, '#b8a79c')
      paint(10, 8, 15, 7, '#9a8378')
      // Windows at columns 11, 14, 17, 20 and 23, within the building that spans columns 10 to 24.
      for (let x = 11; x < 24; x += 3) paint(x, 10, 1, 2, '#ffe08a')
    },
    cat: { name: 'Rusty', color: '#b8673f' },
  },
}
