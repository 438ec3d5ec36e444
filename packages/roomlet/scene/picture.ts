/** Draws the office as it is at this moment. */
import type { Size, View } from './camera.ts'
import type { Office, Piece, Place, Point } from './office.ts'
import { CAT_ID, type Citizen } from './people.ts'
import { darker, drawTile, lighter, type PropId, propOf, TILE } from './props.ts'
import { type Paint, VIEW, type World } from './worlds.ts'

/** In pixels of the scene, as all here but the name tags. */
const WALL = 34
const EDGE = 4
const FIGURE = { width: 16, height: 24 }
/**
 * The order of the rows in a sprite sheet; the index is used to cut out the figure.
 */
const FACINGS = ['down', 'left', 'right', 'up']
const STEP_MS = 160
const MAX_TAG_WIDTH = 116
/** Below this, names would lie on each other. */
const MIN_SCALE_OF_NAMES = 1.2
const MIN_SCALE_OF_TASKS = 2

const STATE_COLORS = { working: '#4ade80', idle: '#cbd5e1', error: '#f87171', sleeping: '#a5b4fc' }
const ANCHOR_COLORS = { work: '#22c55e', rest: '#818cf8', social: '#f59e0b', utility: '#06b6d4', wander: '#94a3b8' }

type Box = Size & { left: number; top: number }

/**
 * What the user has singled out: an outline for the piece, a full tag for the citizen, dots for
 * the places and a ring around the chosen one.
 */
export type Marks = {
  piece: Piece | undefined
  citizen: Citizen | undefined
  /** Shown only where they are edited. */
  places: Place[]
  place: Place | undefined
}

/**
 * The wall stands above the floor and the edge runs along the other three sides. An office of 19
 * by 10 tiles is 312 by 198 pixels.
 */
export const roomSize = ({ columns, rows }: Office): Size => ({
  width: columns * TILE + 2 * EDGE,
  height: rows * TILE + WALL + EDGE,
})
/**
 * From the screen to floor pixels, undoing what draw sets up. With the view at 100,50 and scale 2,
 * the screen point 208,150 becomes 108 / 2 - 4 = 50 and 100 / 2 - 34 = 16.
 */
export const toRoom = ({ x, y, scale }: View, at: Point): Point => ({
  x: (at.x - x) / scale - EDGE,
  y: (at.y - y) / scale - WALL,
})

/**
 * Paints a whole frame on each draw and keeps what is costly to make: prop pictures, sprite
 * sheets, shortened texts and the empty room. The world is fixed for the lifetime of the object,
 * so prop pictures are stored by id alone.
 */
export class Picture {
  readonly #context: CanvasRenderingContext2D
  readonly #world: World
  readonly #props = new Map<PropId, HTMLCanvasElement>()
  readonly #sheets = new Map<string, HTMLImageElement>()
  readonly #texts = new Map<string, string>()
  #room: { office: string; canvas: HTMLCanvasElement } | null = null

  constructor(context: CanvasRenderingContext2D, world: World) {
    this.#context = context
    this.#world = world
  }

  draw(screen: Size, view: View, office: Office, citizens: Citizen[], marks: Marks, now: number) {
    const context = this.#context
    // Replaces whatever transform the last frame left, and lets the surroundings be painted in
    // screen units before the view is applied.
    context.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0)
    this.#drawOutside(screen)
    context.translate(view.x, view.y)
    context.scale(view.scale, view.scale)
    // Keeps enlarged pixels sharp. Set in each frame, since resizing a canvas resets its context.
    context.imageSmoothingEnabled = false
    context.drawImage(this.#drawRoom(office), 0, 0)
    // From here on, 0,0 is the upper left of the floor, the origin of pieces and citizens.
    context.translate(EDGE, WALL)

    // Tests the feet only, so the margins keep those whose body or tag still reaches into the
    // screen.
    const isSeen = ({ x, y }: Point) => {
      const [left, top] = [(x + EDGE) * view.scale + view.x, (y + WALL) * view.scale + view.y]
      return left > -60 && top > -20 && left < screen.width + 60 && top < screen.height + 60
    }
    const seen = citizens.filter(isSeen)
    // Sorted by where things touch the floor, so that the lower one covers the upper. A desk in
    // row 1 ends at 32 and its seat is at 44.8, which puts the sitter in front.
    const things = [
      ...office.pieces
        .filter(({ prop }) => !propOf(prop).isFlat)
        .map((piece) => ({ y: (piece.y + propOf(piece.prop).rows) * TILE, draw: () => this.#drawPiece(piece) })),
      ...seen.map((citizen) => ({ y: citizen.y, draw: () => this.#drawCitizen(citizen, now) })),
    ]
    for (const thing of things.sort((one, other) => one.y - other.y)) thing.draw()
    this.#drawMarks(marks)
    // After all furniture, so that no piece hides a state.
    for (const citizen of seen) this.#drawState(citizen, now)
    const taken: Box[] = []
    for (const citizen of seen) {
      if (view.scale >= MIN_SCALE_OF_NAMES && citizen !== marks.citizen) this.#drawTag(citizen, view, taken)
    }
    // Last and without the list of taken boxes, so it stays right under its citizen and lies over
    // the other tags.
    if (marks.citizen) this.#drawTag(marks.citizen, view)
  }

  /** Its address, for lists of what there is. */
  thumbnail(prop: PropId): string {
    return this.#pictureOf(prop).toDataURL()
  }

  tileThumbnail(tile: string): string {
    return paintCanvas(TILE, TILE, (paint) => drawTile(paint, tile, this.#world)).toDataURL()
  }

  #drawOutside({ width, height }: Size) {
    const [ground, dots] = this.#world.outside
    this.#context.fillStyle = ground
    this.#context.fillRect(0, 0, width, height)
    this.#context.fillStyle = dots
    for (let y = 0, row = 0; y < height; y += 38, row++) {
      for (let x = (row % 2) * 44; x < width; x += 88) {
        // Scatters the tufts by -14 to 14 pixels. It is computed from the position, not drawn by
        // chance, so the ground looks the same in each frame. For x = 88 in row 0, 616 % 29 is 7
        // and the shift -7.
        const shift = ((x * 7 + row * 31) % 29) - 14
        this.#context.fillRect(x + shift, y + (shift % 9), 9, 3)
        this.#context.fillRect(x + shift + 3, y + (shift % 9) - 3, 3, 3)
      }
    }
  }

  /** All that does not change from moment to moment. */
  #drawRoom(office: Office): HTMLCanvasElement {
    // Everything of the office that the room picture depends on. As text it also notices an office
    // changed in place. Pieces that are not flat are left out, so moving a desk doesn't repaint
    // the room.
    const state = JSON.stringify([office.columns, office.rows, office.tiles, office.pieces.filter(isFlat)])
    if (this.#room?.office === state) return this.#room.canvas
    const { width, height } = roomSize(office)
    const world = this.#world
    const canvas = paintCanvas(width, height, (paint, context) => {
      // Fills the whole canvas first; what the later layers leave open remains as the border.
      paint(0, 0, width, height, darker(world.skirting))
      paint(EDGE, EDGE, width - 2 * EDGE, WALL - EDGE, world.wall)
      paint(EDGE, WALL - 4, width - 2 * EDGE, 4, world.skirting)
      for (let x = EDGE + 12; x + VIEW.width + 8 < width; x += 4 * TILE) {
        paint(x, 7, VIEW.width + 4, VIEW.height + 4, world.skirting)
        // The view gets a canvas of its own, which cuts off whatever it paints beyond the window.
        context.drawImage(paintCanvas(VIEW.width, VIEW.height, world.view), x + 2, 9)
        paint(x + 2 + VIEW.width / 2, 9, 1, VIEW.height, world.skirting)
      }
      for (let tile = 0; tile < office.columns * office.rows; tile++) {
        const [column, row] = [tile % office.columns, Math.floor(tile / office.columns)]
        // Lets drawTile paint from 0,0 while the result lands on this tile.
        const paintHere: Paint = (x, y, ...rest) => paint(EDGE + column * TILE + x, WALL + row * TILE + y, ...rest)
        drawTile(paintHere, office.tiles[`${column},${row}`] ?? 'floor', world)
      }
      for (const { prop, x, y } of office.pieces.filter(isFlat)) {
        context.drawImage(this.#pictureOf(prop), EDGE + x * TILE, WALL + y * TILE)
      }
    })
    this.#room = { office: state, canvas }
    return canvas
  }

  #pictureOf(id: PropId): HTMLCanvasElement {
    const known = this.#props.get(id)
    if (known) return known
    const prop = propOf(id)
    // As wide as the footprint but as high as the prop, which may rise above the tiles it covers.
    const picture = paintCanvas(prop.columns * TILE, prop.height, (paint) => prop.draw(paint, this.#world))
    this.#props.set(id, picture)
    return picture
  }

  #drawPiece({ prop, x, y }: Piece) {
    const { rows, height } = propOf(prop)
    // Aligned at the bottom of the footprint. A desk in row 1 with a height of 30 starts at 2 * 16
    // - 30 = 2, so it stands 14 pixels above its tile.
    this.#context.drawImage(this.#pictureOf(prop), x * TILE, (y + rows) * TILE - height)
  }

  #drawCitizen(citizen: Citizen, now: number) {
    const context = this.#context
    const [x, y] = [Math.round(citizen.x), Math.round(citizen.y)]
    context.fillStyle = '#0003'
    context.fillRect(x - 5, y - 2, 10, 3)
    const step = Math.floor(now / STEP_MS)
    if (citizen.id === CAT_ID) return this.#drawCat(x, y, citizen, step)
    const sheet = this.#sheetOf(citizen.sprite)
    // Until a sheet has loaded, only the shadow is visible.
    if (!sheet) return
    // The first frame is for standing; walking alternates between the second and third every 160
    // ms.
    const frame = citizen.isWalking ? (step % 2) + 1 : 0
    // One step in four the figure sits a pixel lower.
    const isTyping = citizen.state === 'working' && !citizen.isWalking && step % 4 === 0
    const { width, height } = FIGURE
    const row = FACINGS.indexOf(citizen.facing)
    // Centred on x, with the lowest of its 24 pixel rows at the feet.
    context.drawImage(
      sheet,
      frame * width,
      row * height,
      width,
      height,
      x - 8,
      y - 23 + (isTyping ? 1 : 0),
      width,
      height,
    )
  }

  #drawCat(x: number, y: number, { facing, isWalking }: Citizen, step: number) {
    const { color } = this.#world.cat
    const side = facing === 'right' ? 1 : -1
    // The cat is described looking right and mirrored otherwise, up and down included. The width
    // has to be subtracted then: a part from 2 to 9 goes from -9 to -2.
    const paint: Paint = (left, top, width, height, fill) => {
      this.#context.fillStyle = fill
      this.#context.fillRect(side > 0 ? x + left : x - left - width, y + top, width, height)
    }
    const leg = isWalking && step % 2 ? 1 : 0
    paint(-6, -7, 9, 5, color)
    for (const at of [-6 + leg, -3, 1 - leg]) paint(at, -2, 2, 2, darker(color))
    paint(-8, -11, 2, 6, darker(color))
    paint(2, -11, 7, 6, color)
    paint(2, -13, 2, 2, darker(color))
    paint(7, -13, 2, 2, darker(color))
    paint(4, -9, 1, 2, '#2a2433')
    paint(7, -9, 1, 2, '#2a2433')
    paint(-4, -7, 2, 2, lighter(color))
  }

  /** What can't be had is drawn as another figure. */
  #sheetOf(sprite: string): HTMLImageElement | null {
    let sheet = this.#sheets.get(sprite)
    if (!sheet) {
      sheet = new Image()
      sheet.src = `/assets/processed/${encodeURIComponent(sprite)}_walk.png`
      // Stored before it has loaded, so that later frames wait for the same image instead of
      // requesting another.
      this.#sheets.set(sprite, sheet)
    }
    if (sheet.complete && sheet.naturalWidth > 0) return sheet
    // A finished image without a width has failed to load. The fallback figure is not replaced by
    // itself, which ends the recursion.
    return sheet.complete && sprite !== 'abel' ? this.#sheetOf('abel') : null
  }

  #drawState({ x, y, state, isWalking }: Citizen, now: number) {
    if (state === 'idle' || isWalking) return
    const context = this.#context
    const beat = Math.floor(now / 400)
    const paint: Paint = (left, top, width, height, color) => {
      context.fillStyle = color
      context.fillRect(Math.round(x) + left, Math.round(y) + top, width, height)
    }
    if (state === 'sleeping') {
      // Climbs by 0, 1 and 2 pixels, then starts over, changing every 400 ms.
      const rise = beat % 3
      for (const [left, top, size] of [
        [7, -26 - rise, 3],
        [11, -31 - rise, 4],
      ] as const) {
        paint(left, top, size, 1, '#ffffff')
        // The slanted stroke between the two bars of the letter, from upper right to lower left.
        for (let at = 1; at < size - 1; at++) paint(left + size - 1 - at, top + at, 1, 1, '#ffffff')
        paint(left, top + size - 1, size, 1, '#ffffff')
      }
      return
    }
    // A bubble with its tail: red with an exclamation mark for an error, otherwise white with one
    // to three dots that follow the beat.
    paint(6, -33, 13, 8, state === 'error' ? '#e5484d' : '#ffffff')
    paint(8, -25, 2, 2, state === 'error' ? '#e5484d' : '#ffffff')
    if (state === 'error') {
      paint(12, -32, 1, 4, '#ffffff')
      paint(12, -27, 1, 1, '#ffffff')
    } else for (let dot = 0; dot <= beat % 3; dot++) paint(8 + dot * 3, -30, 2, 2, '#4a4560')
  }

  #drawMarks({ piece, places, place }: Marks) {
    const context = this.#context
    context.lineWidth = 1
    context.strokeStyle = '#ffd84d'
    if (piece) {
      const { columns, rows, height } = propOf(piece.prop)
      const bottom = (piece.y + rows) * TILE
      // A line of width 1 is centred on its path, so the half pixels make it fill whole pixels
      // just outside the picture.
      context.strokeRect(piece.x * TILE - 0.5, bottom - height - 0.5, columns * TILE + 1, height + 1)
    }
    for (const { x, y, type, key } of places) {
      context.fillStyle = ANCHOR_COLORS[type]
      context.beginPath()
      // 7 is more than a full turn in radians, so the circle closes.
      context.arc(x, y - 3, 3, 0, 7)
      context.fill()
      if (key === place?.key) context.stroke()
    }
  }

  /** In letters of the screen, so that they are always easy to read. It goes below those that are there already. */
  #drawTag({ name, x, y, task, state }: Citizen, view: View, taken?: Box[]) {
    const context = this.#context
    const isMarked = !taken
    // The matching restore brings back the room's transform, on which the next tag and the other
    // drawing rely.
    context.save()
    context.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0)
    const showsTask = task && (isMarked || view.scale >= MIN_SCALE_OF_TASKS)
    // Desks in a new office are three tiles apart, so this leaves neighbours side by side. At
    // scale 1.5 it is 72 - 8 = 64 pixels; from 2.6 on the maximum of 116 applies.
    const width = isMarked ? 3 * MAX_TAG_WIDTH : Math.min(MAX_TAG_WIDTH, 3 * TILE * view.scale - 8)
    // The font must be set before shortening and measuring, since both use the one in force.
    context.font = '600 11px system-ui, sans-serif'
    const title = this.#shorten(name, width - 20)
    const titleWidth = context.measureText(title).width + 10
    context.font = '10px system-ui, sans-serif'
    const line = showsTask ? this.#shorten(task, width - 10) : ''
    const [boxWidth, boxHeight] = [Math.max(titleWidth, context.measureText(line).width) + 10, line ? 30 : 17]
    const left = (x + EDGE) * view.scale + view.x - boxWidth / 2
    const box = { left, top: (y + WALL) * view.scale + view.y + 4, width: boxWidth, height: boxHeight }
    const top = taken ? freeTop(box, taken) : box.top
    // Records where the tag really ends up, so that the following ones avoid it.
    taken?.push({ ...box, top })
    context.fillStyle = isMarked ? '#1b1826' : '#1b1826cc'
    context.beginPath()
    context.roundRect(left, top, boxWidth, boxHeight, 5)
    context.fill()
    context.fillStyle = '#d6d3e0'
    context.fillText(line, left + 5, top + 25)
    context.font = '600 11px system-ui, sans-serif'
    context.fillStyle = '#ffffff'
    context.fillText(title, left + 15, top + 12)
    context.fillStyle = STATE_COLORS[state]
    context.beginPath()
    context.arc(left + 8, top + 8.5, 3, 0, 7)
    context.fill()
    context.restore()
  }

  #shorten(text: string, width: number): string {
    // Font and width are part of the key because the same text is cut differently for each.
    const key = `${this.#context.font} ${Math.round(width)} ${text}`
    const known = this.#texts.get(key)
    if (known !== undefined) return known
    // Splits by code point, so cutting can't leave half of a surrogate pair.
    const letters = Array.from(text.replace(/\s+/g, ' '))
    const isTooWide = (end: string) => this.#context.measureText(letters.join('') + end).width > width
    const isCut = isTooWide('')
    // Whether the text is cut was decided before the first letter goes; from then on the ellipsis
    // has to fit as well. One letter remains, however narrow the space.
    while (letters.length > 1 && isTooWide(isCut ? '…' : '')) letters.pop()
    const short = letters.join('').trimEnd() + (isCut ? '…' : '')
    // Widths change with the zoom and would let this grow without end. Cleared entries are simply
    // measured again.
    if (this.#texts.size > 5_000) this.#texts.clear()
    this.#texts.set(key, short)
    return short
  }
}

/** The nearest place below where nothing is yet. */
function freeTop(box: Box, taken: Box[]): number {
  // Only boxes that overlap sideways can be in the way. The filter returns a new list, so the
  // sorting below leaves the caller's order alone.
  const beside = taken.filter(({ left, width }) => left < box.left + box.width && box.left < left + width)
  let { top } = box
  // From top to bottom one pass is enough, as the tag only moves down. With a height of 17 and a
  // top of 100, a box from 95 to 112 moves it to 113, and the next from 110 to 127 to 128.
  for (const other of beside.sort((one, another) => one.top - another.top)) {
    if (other.top < top + box.height && top < other.top + other.height) top = other.top + other.height + 1
  }
  return top
}

const isFlat = ({ prop }: Piece) => propOf(prop).isFlat ?? false

function paintCanvas(
  width: number,
  height: number,
  draw: (paint: Paint, context: CanvasRenderingContext2D) => void,
): HTMLCanvasElement {
  // The size is set before painting, because changing it later would clear the canvas.
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')!
  draw((x, y, columns, rows, color) => {
    context.fillStyle = color
    context.fillRect(x, y, columns, rows)
  }, context)
  return canvas
}
