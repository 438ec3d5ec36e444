/**
 * For the moment of a pointer event, the app's own windows let it through. The models never see them, so they must not press
 * what stands there, such as "Allow".
 */
import type { Extensions } from 'x11'
import type { Rectangle } from '../desktop/desktop.ts'
import { WindowManager } from './window-manager.ts'
import type { X11Connection } from './x11-connection.ts'
import type { OwnFrame, X11Windows } from './x11-windows.ts'

const SET = 0
const INPUT_SHAPE = 2
const NO_SHAPE = 0

export type Point = { x: number; y: number }

export class ClickThrough {
  readonly #x11: X11Connection
  readonly #windows: X11Windows
  readonly #shape: Extensions['shape']
  readonly #manager: WindowManager

  static async open(x11: X11Connection, windows: X11Windows): Promise<ClickThrough> {
    const clickThrough = new ClickThrough(x11, windows, await x11.extension('shape'))
    await clickThrough.#mend()
    return clickThrough
  }

  private constructor(x11: X11Connection, windows: X11Windows, shape: Extensions['shape']) {
    this.#x11 = x11
    this.#windows = windows
    this.#shape = shape
    this.#manager = new WindowManager(x11)
  }

  /** While the pointer acts between the two points. */
  async during(way: [Point, Point], act: () => Promise<void>): Promise<void> {
    const touched = (await this.#windows.listOwnFrames()).filter(({ bounds }) => isTouched(bounds, way))
    const shapes = await Promise.all(touched.map(async ({ id }) => ({ id, parts: await this.#readInputShape(id) })))
    for (const { id } of shapes) this.#shape.Rectangles(SET, INPUT_SHAPE, id, 0, 0, [])
    try {
      await act()
      if (shapes.length) await this.#manager.untilHandled() // only then is it known which window gets it
    } finally {
      for (const [index, { id, parts }] of shapes.entries()) {
        if (isWhole(parts, touched[index]!)) this.#shape.Mask(SET, INPUT_SHAPE, id, 0, 0, NO_SHAPE)
        else this.#shape.Rectangles(SET, INPUT_SHAPE, id, 0, 0, parts)
      }
      await this.#x11.settle()
    }
  }

  /** A predecessor that was killed in such a moment has left a window that the user can't click any more. */
  async #mend(): Promise<void> {
    for (const { id, content } of await this.#windows.listOwnFrames()) {
      if (id === content || (await this.#readInputShape(id)).length) continue
      const isMeant = (await this.#readInputShape(content)).length === 0
      if (!isMeant) this.#shape.Mask(SET, INPUT_SHAPE, id, 0, 0, NO_SHAPE)
    }
  }

  async #readInputShape(window: number): Promise<number[][]> {
    try {
      const { rectangles } = await this.#x11.ask<{ rectangles: number[][] }>((answer) =>
        this.#shape.GetRectangles(window, INPUT_SHAPE, answer),
      )
      return rectangles
    } catch {
      return [] // it was closed meanwhile
    }
  }
}

/** Then it has no shape of its own, and follows the size of the window. */
function isWhole(parts: number[][], { bounds }: OwnFrame): boolean {
  const [[, , width = 0, height = 0] = [], ...others] = parts
  return others.length === 0 && width >= bounds.width && height >= bounds.height
}

function isTouched({ x, y, width, height }: Rectangle, [one, other]: [Point, Point]): boolean {
  const lies = (from: number, to: number, start: number, length: number) =>
    Math.max(from, to) >= start && Math.min(from, to) < start + length
  return lies(one.x, other.x, x, width) && lies(one.y, other.y, y, height)
}
