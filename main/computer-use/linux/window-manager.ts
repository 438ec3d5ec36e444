/** Tells when the window manager has handled all that happened before, such as a click that it holds back while it decides. */
import { setTimeout as wait } from 'node:timers/promises'
import type { XEvent } from 'x11'
import type { X11Connection } from './x11-connection.ts'

const PROPERTY_CHANGE = 0x400000
const ANSWER_TIMEOUT_MS = 2_000
/** For one that can't be asked. */
const USUAL_MS = 100

export class WindowManager {
  readonly #x11: X11Connection
  /** Never shown. The manager is asked how it would frame it. */
  readonly #window: number

  constructor(x11: X11Connection) {
    this.#x11 = x11
    this.#window = x11.client.AllocID()
    x11.client.CreateWindow(this.#window, x11.root, -1, -1, 1, 1, 0, 0, 0, 0, { eventMask: PROPERTY_CHANGE })
  }

  async untilHandled(): Promise<void> {
    const { client, root } = this.#x11
    const [question, answer, known] = await Promise.all([
      this.#x11.atom('_NET_REQUEST_FRAME_EXTENTS'),
      this.#x11.atom('_NET_FRAME_EXTENTS'),
      this.#x11.numbers(root, '_NET_SUPPORTED'),
    ])
    if (!known.includes(question)) return wait(USUAL_MS)
    const answered = Promise.withResolvers<void>()
    const listen = ({ name, wid, atom }: XEvent) => {
      if (name === 'PropertyNotify' && wid === this.#window && atom === answer) answered.resolve()
    }
    client.on('event', listen)
    client.SendClientMessage(root, this.#window, question, 32, [0, 0, 0, 0, 0])
    await Promise.race([answered.promise, wait(ANSWER_TIMEOUT_MS)])
    client.off('event', listen)
  }
}
