/** Pictures of a desktop of X11, without the app's own windows. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Extensions } from 'x11'
import type { Rectangle } from '../desktop/desktop.ts'
import type { X11Connection } from './x11-connection.ts'
import type { OwnFrame, X11Windows } from './x11-windows.ts'

const PIXMAP_FORMAT = 2
const ALL_PLANES = 0xffffffff
/** Until the programs have painted what was covered before. */
const REPAINTING_MS = 150
const SOURCE = 1
const OVER = 3
const INCLUDE_INFERIORS = 1
const BOUNDING_SHAPE = 0
const COLOUR_BITS = 24
const BLACK = [0, 0, 0, 1]

type Format = { width?: number; height?: number; quality: number }

type LaidWindow = { id: number; format: number; bounds: Rectangle; shape: Rectangle[] }

export class Pictures {
  readonly #x11: X11Connection
  readonly #windows: X11Windows
  #keepingPictures: Promise<void> | undefined

  constructor(x11: X11Connection, windows: X11Windows) {
    this.#x11 = x11
    this.#windows = windows
  }

  /** A JPEG of what of the rectangle lies on the screen. */
  async take(wanted: Rectangle, { width, height, quality }: Format): Promise<Buffer> {
    const { client, root } = this.#x11
    const screen = await this.#x11.ask<{ width: number; height: number }>((answer) => client.GetGeometry(root, answer))
    const area = intersect(wanted, { x: 0, y: 0, width: screen.width, height: screen.height })
    if (!area) throw new Error('This place is not on the screen.')
    const [pixels, own] = await Promise.all([this.#read(root, area), this.#windows.listOwnFrames()])
    for (const { bounds } of own) {
      const covered = intersect(bounds, area)
      if (covered) paste(await this.#lookBehind(own, covered), covered, pixels, area)
    }
    return encode(pixels, area, { width, height, quality })
  }

  async takeOfWindow(id: number, { width, quality }: Format): Promise<Buffer> {
    await this.#keepPicturesOfWindows()
    const bounds = await this.#windows.findVisiblePlace(id)
    if (!bounds) throw new Error('This window is not shown.')
    const pixels = await this.#read(id, { ...bounds, x: 0, y: 0 })
    return encode(pixels, bounds, { width, quality })
  }

  async #read(drawable: number, { x, y, width, height }: Rectangle): Promise<Buffer> {
    const { data, depth } = await this.#x11.ask<{ data: Buffer; depth: number }>((answer) =>
      this.#x11.client.GetImage(PIXMAP_FORMAT, drawable, x, y, width, height, ALL_PLANES, answer),
    )
    if (depth !== 24 && depth !== 32) throw new Error(`Screens with ${depth} bits of colour cannot be pictured.`)
    return data
  }

  /** Lays the windows over each other from back to front, as the screen would without those of the app. */
  async #lookBehind(own: OwnFrame[], area: Rectangle): Promise<Buffer> {
    const { client, root } = this.#x11
    const render = await this.#x11.extension('render')
    await this.#keepPicturesOfWindows()
    const [{ children }, [background]] = await Promise.all([
      this.#x11.ask<{ children: number[] }>((answer) => client.QueryTree(root, answer)),
      this.#x11.numbers(root, '_XROOTPMAP_ID'),
    ])
    const others = children.filter((id) => !own.some((frame) => frame.id === id))
    const windows = await Promise.all(others.map((id) => this.#describe(id)))

    const [canvas, target] = [client.AllocID(), client.AllocID()]
    client.CreatePixmap(canvas, root, COLOUR_BITS, area.width, area.height)
    render.CreatePicture(target, canvas, render.rgb24)
    render.FillRectangles(SOURCE, target, BLACK, [0, 0, area.width, area.height])
    if (background) {
      const whole = { ...area, x: 0, y: 0, width: area.x + area.width, height: area.y + area.height }
      this.#lay(render, { id: background, format: render.rgb24, bounds: whole, shape: [whole] }, area, target)
    }
    for (const window of windows) if (window) this.#lay(render, window, area, target)
    try {
      return await this.#read(canvas, { ...area, x: 0, y: 0 })
    } finally {
      render.FreePicture(target)
      client.FreePixmap(canvas)
      for (const id of [canvas, target]) client.ReleaseID(id)
    }
  }

  #lay(render: Extensions['render'], { id, format, bounds, shape }: LaidWindow, area: Rectangle, target: number) {
    const { client } = this.#x11
    const source = client.AllocID()
    render.CreatePicture(source, id, format, { subwindowMode: INCLUDE_INFERIORS })
    for (const part of shape) {
      const shown = intersect({ ...part, x: bounds.x + part.x, y: bounds.y + part.y }, area)
      if (!shown) continue
      const [x, y] = [shown.x - bounds.x, shown.y - bounds.y]
      const [toX, toY] = [shown.x - area.x, shown.y - area.y]
      render.Composite(OVER, source, 0, target, x, y, 0, 0, toX, toY, shown.width, shown.height)
    }
    render.FreePicture(source)
    client.ReleaseID(source)
  }

  /** null for what is not shown. */
  async #describe(id: number): Promise<LaidWindow | null> {
    const { client } = this.#x11
    const [render, shape] = await Promise.all([this.#x11.extension('render'), this.#x11.extension('shape')])
    try {
      const [bounds, { visual }, { rectangles }] = await Promise.all([
        this.#windows.findVisiblePlace(id),
        this.#x11.ask<{ visual: number }>((answer) => client.GetWindowAttributes(id, answer)),
        this.#x11.ask<{ rectangles: number[][] }>((answer) => shape.GetRectangles(id, BOUNDING_SHAPE, answer)),
      ])
      const format = render.findVisualFormat(visual)
      if (!bounds || format === undefined) return null
      const parts = rectangles.map(([x = 0, y = 0, width = 0, height = 0]) => ({ x, y, width, height }))
      return { id, format, bounds, shape: parts }
    } catch {
      return null // it was closed meanwhile
    }
  }

  /** From then on each window has a picture of its own, also where another covers it. */
  #keepPicturesOfWindows(): Promise<void> {
    this.#keepingPictures ??= this.#x11.extension('composite').then(async ({ RedirectSubwindows }) => {
      RedirectSubwindows(this.#x11.root, 0)
      await wait(REPAINTING_MS)
    })
    return this.#keepingPictures
  }
}

function paste(part: Buffer, at: Rectangle, pixels: Buffer, area: Rectangle): void {
  const rowLength = at.width * 4
  for (let row = 0; row < at.height; row++) {
    const start = ((at.y - area.y + row) * area.width + at.x - area.x) * 4
    part.copy(pixels, start, row * rowLength, (row + 1) * rowLength)
  }
}

/** The height follows the width when it is left out. */
async function encode(pixels: Buffer, { width, height }: Rectangle, format: Format): Promise<Buffer> {
  const { default: sharp } = await import('sharp') // it takes longer to load than all else
  const picture = sharp(toRgb(pixels), { raw: { width, height, channels: 3 } })
  if (format.width) picture.resize(format.width, format.height, { fit: format.height ? 'fill' : 'cover' })
  return picture.jpeg({ quality: format.quality }).toBuffer()
}

/** X11 has blue first, and nothing sensible in each fourth byte. */
function toRgb(pixels: Buffer): Buffer {
  const colours = Buffer.allocUnsafe((pixels.length / 4) * 3)
  for (let from = 0, to = 0; from < pixels.length; from += 4, to += 3) {
    colours[to] = pixels[from + 2]!
    colours[to + 1] = pixels[from + 1]!
    colours[to + 2] = pixels[from]!
  }
  return colours
}

function intersect(one: Rectangle, other: Rectangle): Rectangle | null {
  const x = Math.max(one.x, other.x)
  const y = Math.max(one.y, other.y)
  const width = Math.min(one.x + one.width, other.x + other.width) - x
  const height = Math.min(one.y + one.height, other.y + other.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : null
}
