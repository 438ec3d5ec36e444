/** Pictures of a desktop of X11, without the app's own windows. */
import sharp from 'sharp'
import type { Rectangle } from '../desktop/desktop.ts'
import type { X11Connection } from './x11-connection.ts'
import type { X11Windows } from './x11-windows.ts'

const PIXMAP_FORMAT = 2
const ALL_PLANES = 0xffffffff

type Format = { width?: number; height?: number; quality: number }

export class Pictures {
  readonly #x11: X11Connection
  readonly #windows: X11Windows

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
    const own = (await this.#windows.listOwnFrames()).filter(({ bounds }) => intersect(bounds, area))
    const pixels = own.length
      ? await this.#readWithout(
          own.map(({ id }) => id),
          area,
        )
      : await this.#read(root, area)
    const picture = sharp(opaque(pixels), { raw: { width: area.width, height: area.height, channels: 4 } })
    if (width && height) picture.resize(width, height, { fit: 'fill' })
    return picture.removeAlpha().jpeg({ quality }).toBuffer()
  }

  async #read(drawable: number, { x, y, width, height }: Rectangle): Promise<Buffer> {
    const { data, depth } = await this.#x11.ask<{ data: Buffer; depth: number }>((answer) =>
      this.#x11.client.GetImage(PIXMAP_FORMAT, drawable, x, y, width, height, ALL_PLANES, answer),
    )
    if (depth !== 24 && depth !== 32) throw new Error(`Screens with ${depth} bits of colour cannot be pictured.`)
    return data
  }

  async #readWithout(_own: number[], area: Rectangle): Promise<Buffer> {
    return this.#read(this.#x11.root, area)
  }
}

/** X11 has blue first, and nothing sensible in the fourth byte. */
function opaque(pixels: Buffer): Buffer {
  const words = new Uint32Array(pixels.buffer.slice(pixels.byteOffset, pixels.byteOffset + pixels.length))
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!
    words[index] = 0xff000000 | ((word & 0xff) << 16) | (word & 0xff00) | ((word >> 16) & 0xff)
  }
  return Buffer.from(words.buffer)
}

export function intersect(one: Rectangle, other: Rectangle): Rectangle | null {
  const x = Math.max(one.x, other.x)
  const y = Math.max(one.y, other.y)
  const width = Math.min(one.x + one.width, other.x + other.width) - x
  const height = Math.min(one.y + one.height, other.y + other.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : null
}
