/** Moves the pointer of X11 and presses its buttons. */
import { setTimeout as wait } from 'node:timers/promises'
import type { ClickType, ScrollDirection } from '../desktop/desktop.ts'
import { ClickThrough, type Point } from './click-through.ts'
import type { X11Connection } from './x11-connection.ts'
import type { X11Windows } from './x11-windows.ts'

/**
 * Core event numbers of X11, which XTEST takes as the type of a faked event.
 */
const BUTTON_PRESS = 4
const BUTTON_RELEASE = 5
const MOTION = 6
const SETTLE_MS = 50
const FRAME_MS = 1_000 / 60
/**
 * At FRAME_MS each, a whole drag lasts about half a second.
 */
const DRAG_FRAMES = 30
const MAX_SCROLL_LINES = 100
/** The first three, as the X server tells them. */
const BUTTONS = 0x700
const MAX_HELD_MS = 3_000
const HELD_INTERVAL_MS = 20

const CLICKS: Record<ClickType, { button: number; times: number }> = {
  single: { button: 1, times: 1 },
  double: { button: 1, times: 2 },
  triple: { button: 1, times: 3 },
  middle: { button: 2, times: 1 },
  right: { button: 3, times: 1 },
}
/**
 * In X11 a step of the wheel is a press and release of one of these buttons, so scrolling shares
 * #strike with clicking.
 */
const WHEEL: Record<ScrollDirection, number> = { up: 4, down: 5, left: 6, right: 7 }

type Fake = (type: number, detail: number, x?: number, y?: number) => void

export class Pointer {
  readonly #x11: X11Connection
  readonly #clickThrough: ClickThrough
  readonly #fake: Fake

  static async open(x11: X11Connection, windows: X11Windows): Promise<Pointer> {
    const { FakeInput } = await x11.extension('xtest')
    // The detail is the button for a press or release; for a motion, 0 makes x and y absolute.
    // Presses carry no place of their own and land where the last motion left the pointer.
    const fake: Fake = (type, detail, x = 0, y = 0) => FakeInput(type, detail, 0, 0, x, y)
    fake(BUTTON_RELEASE, 1) // a predecessor may have been killed in the middle of a drag
    return new Pointer(x11, await ClickThrough.open(x11, windows), fake)
  }

  private constructor(x11: X11Connection, clickThrough: ClickThrough, fake: Fake) {
    this.#x11 = x11
    this.#clickThrough = clickThrough
    this.#fake = fake
  }

  async click(point: Point, type: ClickType, signal: AbortSignal): Promise<void> {
    const { button, times } = CLICKS[type]
    await this.#untilFree(signal)
    await this.#clickThrough.during([point, point], async () => {
      // An abort while the pointer settles rejects here, before a button goes down.
      await this.#moveTo(point, signal)
      this.#strike(button, times)
    })
  }

  async scroll(point: Point, direction: ScrollDirection, lines: number, signal: AbortSignal): Promise<void> {
    // Own keys only, so that an inherited name such as "toString" is refused too.
    if (!Object.hasOwn(WHEEL, direction)) throw new Error(`Nothing scrolls "${direction}".`)
    await this.#untilFree(signal)
    await this.#clickThrough.during([point, point], async () => {
      await this.#moveTo(point, signal)
      // Between 1 and 100 whole steps: 0 becomes 1, 2.6 becomes 3 and 250 becomes 100.
      this.#strike(WHEEL[direction], Math.min(Math.max(1, Math.round(lines)), MAX_SCROLL_LINES))
    })
  }

  /** When it is stopped, what is dragged goes back: let go on the way, it would land in another place. */
  async drag(from: Point, to: Point, signal: AbortSignal): Promise<void> {
    await this.#untilFree(signal)
    await this.#clickThrough.during([from, to], async () => {
      await this.#moveTo(from, signal)
      // Once the button is down, each way out must pass the release in the finally block.
      this.#fake(BUTTON_PRESS, 1)
      try {
        for (let frame = 1; frame <= DRAG_FRAMES && !signal.aborted; frame++) {
          // Fast at first, then slowing: frame 15 of 30 is already at 1 - 0.5 ** 3 = 0.875 of the
          // way, and frame 30 at exactly 1, so the last motion hits the target.
          const way = 1 - (1 - frame / DRAG_FRAMES) ** 3
          this.#fake(MOTION, 0, Math.round(from.x + (to.x - from.x) * way), Math.round(from.y + (to.y - from.y) * way))
          // Takes no signal: a rejection here would skip the motion back and release the button on
          // the way. The loop's condition notices the abort instead.
          await wait(FRAME_MS)
        }
        if (signal.aborted) this.#fake(MOTION, 0, from.x, from.y)
      } finally {
        this.#fake(BUTTON_RELEASE, 1)
      }
    })
  }

  async find(): Promise<Point> {
    const { rootX, rootY } = await this.#query()
    return { x: rootX, y: rootY }
  }

  /** What the user is dragging would land where the model clicks. */
  async #untilFree(signal: AbortSignal): Promise<void> {
    // The state is read before the deadline is checked, so a free pointer passes at once. An abort
    // rejects during the wait between two looks.
    const deadline = performance.now() + MAX_HELD_MS
    while ((await this.#query()).keyMask & BUTTONS) {
      if (performance.now() > deadline) throw new Error('The user is holding a mouse button down.')
      await wait(HELD_INTERVAL_MS, undefined, { signal })
    }
  }

  #query() {
    const { client, root } = this.#x11
    return this.#x11.ask<{ rootX: number; rootY: number; keyMask: number }>((answer) =>
      client.QueryPointer(root, answer),
    )
  }

  async #moveTo({ x, y }: Point, signal: AbortSignal) {
    // The pause gives programs time to notice the pointer before a press follows.
    this.#fake(MOTION, 0, x, y)
    await wait(SETTLE_MS, undefined, { signal })
  }

  #strike(button: number, times: number) {
    for (let time = 0; time < times; time++) {
      this.#fake(BUTTON_PRESS, button)
      this.#fake(BUTTON_RELEASE, button)
    }
  }
}
