/** Draws a figure from its name: the same name always gives the same one. */
export type Color = readonly [red: number, green: number, blue: number]
/**
 * Rows come first, so a pixel is read as pixels[y][x]; undefined is a transparent place.
 */
export type Pixels = (Color | undefined)[][]
export type Facing = 'down' | 'left' | 'right' | 'up'

export const WIDTH = 16
export const HEIGHT = 24

const SKINS = ['#f7d3b5', '#eebb93', '#d99f74', '#b97a50', '#93583a', '#6f412c']
const HAIRS = [
  '#2b2330',
  '#4b3226',
  '#7a4a2b',
  '#a9703c',
  '#d9a94f',
  '#efd99a',
  '#b5482f',
  '#8d8f9c',
  '#d7d9e2',
  '#5f6fb8',
]
const CLOTHES = [
  ...['#e2605b', '#ef8f4c', '#f0c04f', '#7dbb62', '#3f9c7a', '#45a5b8', '#4f7fd0', '#7666c9', '#b565b4', '#e58aa8'],
  ...['#5d6577', '#e9e4da'],
]
const TROUSERS = ['#39435e', '#54483f', '#2e3140', '#6a7186', '#7b5c46']
const CUTS = ['short', 'parted', 'bob', 'long', 'bun', 'spikes', 'curls', 'cap', 'bald'] as const
/**
 * Half of the six entries are 'none', so an extra is drawn about every second time.
 */
const EXTRAS = ['none', 'none', 'glasses', 'beard', 'headphones', 'none'] as const
const PATTERNS = ['plain', 'stripes', 'tie', 'buttons', 'scarf'] as const
const OUTLINE = parse('#2a2433')
const EYE = parse('#2a2433')

type Look = {
  skin: Color
  hair: Color
  shirt: Color
  second: Color
  trousers: Color
  cut: (typeof CUTS)[number]
  extra: (typeof EXTRAS)[number]
  pattern: (typeof PATTERNS)[number]
}

/** `step` is 0 while it stands, and 1 and 2 in turn while it walks. */
export function drawFigure(name: string, facing: Facing, step: 0 | 1 | 2): Pixels {
  // Only the left side is drawn by hand. The mirrored rows are new arrays, so the figure faces
  // right with the same step.
  if (facing === 'right') return drawFigure(name, 'left', step).map((row) => row.toReversed())
  const look = chooseLook(name)
  const pixels: Pixels = Array.from({ length: HEIGHT }, () => Array(WIDTH).fill(undefined))
  const box: Box = (x, y, width, height, color) => {
    // Rows outside the picture are skipped, and fill stops at the right edge by itself. A negative
    // x would count from the right end of the row, so callers must keep x at 0 or more.
    for (let row = y; row < y + height; row++) pixels[row]?.fill(color, x, x + width)
  }
  // Later boxes paint over earlier ones: the head must follow the body so that long hair falls
  // over the shoulders. The outline comes last because it fills only places that are still empty.
  drawBody(box, look, facing, step)
  drawHead(box, look, facing)
  return withOutline(pixels)
}

type Box = (x: number, y: number, width: number, height: number, color: Color | undefined) => void

function drawBody(box: Box, { skin, shirt, second, trousers, pattern }: Look, facing: Facing, step: 0 | 1 | 2) {
  const shoe = mix(trousers, OUTLINE, 0.6)
  if (facing === 'left') {
    // From the side both walking steps spread the legs alike, by one pixel each way. Only the arm
    // tells them apart: it swings to column 6 in step 1 and to column 8 in step 2.
    const stride = step === 0 ? 0 : 1
    box(6 - stride, 19, 2, 3, trousers)
    box(8 + stride, 19, 2, 3, mix(trousers, OUTLINE, 0.25))
    box(5 - stride, 21, 3, 1, shoe)
    box(8 + stride, 21, 2, 1, shoe)
    box(5, 13, 6, 6, shirt)
    box(5, 18, 6, 1, mix(shirt, OUTLINE, 0.2))
    const arm = [7, 6, 8][step]!
    box(arm, 14, 2, 4, mix(shirt, OUTLINE, 0.25))
    box(arm, 17, 2, 1, skin)
    if (pattern === 'scarf') box(5, 13, 6, 1, second)
    return
  }
  for (const [leg, x] of [5, 9].entries()) {
    // Step 1 lifts the leg at column 5 and step 2 the one at column 9. A lifted leg is one pixel
    // shorter and its shoe sits in row 20 instead of 21; in step 0 neither matches.
    const isLifted = step === leg + 1
    box(x, 19, 2, isLifted ? 2 : 3, trousers)
    box(x, isLifted ? 20 : 21, 2, 1, shoe)
  }
  box(4, 13, 8, 6, shirt)
  box(4, 18, 8, 1, mix(shirt, OUTLINE, 0.2))
  for (const [side, x] of [3, 12].entries()) {
    // The arm on the side of the lifted leg is drawn up: length 3 puts the hand in row 16, length
    // 4 in row 17.
    const length = step === side + 1 ? 3 : 4
    box(x, 14, 1, length, mix(shirt, OUTLINE, 0.2))
    box(x, 13 + length, 1, 1, skin)
  }
  if (pattern === 'stripes') for (const y of [14, 16]) box(4, y, 8, 1, second)
  if (pattern === 'scarf') box(4, 13, 8, 1, second)
  // Stripes and scarf go around the body and show from behind too; tie and buttons are on the
  // front only.
  if (facing === 'up') return
  if (pattern === 'tie') box(7, 13, 2, 4, second)
  if (pattern === 'buttons') for (const y of [14, 16]) box(8, y, 1, 1, second)
}

function drawHead(box: Box, look: Look, facing: Facing) {
  const { skin, hair, second, cut, extra } = look
  const light = mix(hair, [255, 255, 255], 0.22)
  const isBald = cut === 'bald'
  const back = isBald ? skin : hair
  box(4, 3, 8, 10, skin)
  box(3, 4, 10, 8, skin)
  if (facing === 'up') {
    box(4, 3, 8, 8, back)
    box(3, 4, 10, 6, back)
  } else if (facing === 'left') {
    box(9, 4, 4, 6, back)
    box(4, 8, 1, 2, EYE)
    box(5, 10, 1, 1, mix(skin, [235, 90, 90], 0.35))
    if (extra === 'beard') box(4, 11, 7, 2, hair)
  } else {
    for (const x of [5, 10]) box(x, 8, 1, 2, EYE)
    for (const x of [4, 11]) box(x, 10, 1, 1, mix(skin, [235, 90, 90], 0.35))
    if (extra === 'beard') {
      box(4, 11, 8, 2, hair)
      box(3, 10, 1, 2, hair)
      box(12, 10, 1, 2, hair)
    }
    // Painted after the beard, which covers the same rows and would otherwise hide the mouth.
    box(7, 11, 2, 1, mix(skin, [150, 50, 60], 0.5))
  }
  if (isBald) box(6, 3, 3, 1, mix(skin, [255, 255, 255], 0.4))
  else if (cut === 'cap') {
    box(4, 2, 8, 1, second)
    box(3, 3, 10, 3, second)
    if (facing === 'left') box(1, 5, 4, 1, mix(second, OUTLINE, 0.3))
    if (facing === 'down') box(4, 5, 8, 1, mix(second, OUTLINE, 0.3))
  } else {
    box(4, 2, 8, 1, hair)
    box(3, 3, 10, 3, hair)
    box(5, 3, 3, 1, light)
    drawCut(box, cut, hair, facing)
  }
  if (extra === 'glasses' && facing !== 'up') {
    const frame = mix(second, OUTLINE, 0.55)
    const lenses = facing === 'left' ? [3] : [4, 9]
    for (const x of lenses) {
      box(x, 7, 3, 1, frame)
      box(x, 10, 3, 1, frame)
    }
    if (facing === 'down') box(7, 8, 2, 1, frame)
  }
  if (extra === 'headphones') {
    // Hair and cap begin in row 2, so the band lies above them in row 1. A bald head begins in row
    // 3, and there the band moves down to row 2 to touch it.
    box(4, isBald ? 2 : 1, 8, 1, second)
    const ears = facing === 'left' ? [8] : [2, 12]
    for (const x of ears) box(x, 7, 2, 3, second)
  }
}

function drawCut(box: Box, cut: Look['cut'], hair: Color, facing: Facing) {
  // How many rows the hair hangs down from row 6: 'long' with 9 reaches row 14, over the
  // shoulders. Cap and bald never get here; their zeros only complete the table for the type.
  const sides = { short: 2, parted: 2, bob: 6, long: 9, bun: 2, spikes: 1, curls: 4, cap: 0, bald: 0 }[cut]
  if (facing === 'left') box(cut === 'long' ? 10 : 11, 6, 2, sides, hair)
  else for (const x of [3, 12]) box(x, 6, 1, sides, hair)
  // The back of the head is already covered down to row 10 or so, and this closes the gap between
  // the long sides: two rows for 'bob', five for 'long'.
  if (facing === 'up' && sides > 4) box(4, 10, 8, sides - 4, hair)
  if (facing === 'down') {
    if (cut === 'parted' || cut === 'long') box(4, 6, 4, 1, hair)
    if (cut === 'bob') box(4, 6, 8, 1, hair)
    if (cut === 'short') box(9, 6, 3, 1, hair)
  }
  if (cut === 'bun') box(facing === 'left' ? 10 : 6, facing === 'left' ? 1 : 0, 4, 3, hair)
  if (cut === 'spikes') for (const x of [4, 7, 10]) box(x, 1, 2, 1, hair)
  if (cut === 'curls') {
    for (const x of [4, 7, 10]) box(x, 1, 2, 1, hair)
    for (const y of [4, 7]) {
      box(2, y, 1, 2, hair)
      box(13, y, 1, 2, hair)
    }
  }
}

/** What stands on any ground is seen best with a dark line around it. */
function withOutline(pixels: Pixels): Pixels {
  const neighbours = [
    [0, 1],
    [0, -1],
    [1, 0],
    [-1, 0],
  ] as const
  // Neighbours are looked up in the old pixels while new rows are built, so the line stays one
  // pixel thick instead of spreading over its own outline. Diagonal neighbours do not count, which
  // leaves corners open.
  return pixels.map((row, y) =>
    row.map(
      (color, x) =>
        color ?? (neighbours.some(([dx, dy]) => pixels[y + dy]?.[x + dx] !== undefined) ? OUTLINE : undefined),
    ),
  )
}

function chooseLook(name: string): Look {
  let seed = 2166136261
  // The name is folded into one 32-bit number; Math.imul keeps the product within 32 bits, where
  // plain multiplication would lose low digits.
  for (const letter of name) seed = Math.imul(seed ^ letter.charCodeAt(0), 16777619)
  // Each call moves the seed on, so a choice depends on how many were made before it. The unsigned
  // shift keeps the index from being negative.
  const choose = <Item>(items: readonly Item[]): Item => {
    seed = Math.imul(seed ^ (seed >>> 15), 2246822507) + 0x9e3779b9
    return items[((seed ^ (seed >>> 13)) >>> 0) % items.length]!
  }
  const shirt = choose(CLOTHES)
  // The fields are evaluated in the order written, and each takes the next number. Reordering
  // them, or changing the length of a list, gives existing names another look. The second colour
  // is chosen from the clothes without the shirt's own, so that patterns stay visible on it.
  return {
    skin: parse(choose(SKINS)),
    hair: parse(choose(HAIRS)),
    shirt: parse(shirt),
    second: parse(choose(CLOTHES.filter((color) => color !== shirt))),
    trousers: parse(choose(TROUSERS)),
    cut: choose(CUTS),
    extra: choose(EXTRAS),
    pattern: choose(PATTERNS),
  }
}

/** The ground on which a face is shown: the colour of the shirt, far lighter. */
export function groundOf(name: string): Color {
  // For a shirt of '#e2605b', which is 226, 96, 91, this gives 246, 204, 203.
  return mix(chooseLook(name).shirt, [255, 255, 255], 0.68)
}

/**
 * Expects a hash sign and six hex digits: '#e2605b' becomes 226, 96, 91.
 */
function parse(color: string): Color {
  const value = Number.parseInt(color.slice(1), 16)
  return [value >> 16, (value >> 8) & 255, value & 255]
}

/**
 * A share of 0 gives the first colour and 1 the second; between them each channel is rounded to a
 * whole number.
 */
function mix(one: Color, other: Color, share: number): Color {
  const part = (index: 0 | 1 | 2) => Math.round(one[index] + (other[index] - one[index]) * share)
  return [part(0), part(1), part(2)]
}
