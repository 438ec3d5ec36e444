/** A connection to the X server of the user's desktop, whose requests answer promises. */
import x11, { type Display, type Extensions, type XClient } from 'x11'

const WAYLAND_SESSION = 'Tarvio can control the desktop of X11 sessions only.'

const CONNECTING_TIMEOUT_MS = 3_000
/** Of a property that is no longer than any text or picture should be. */
const MAX_PROPERTY_WORDS = 4_000_000
const ANY_TYPE = 0

type Send<Value> = (answer: (error: unknown, value: Value) => boolean) => void

/** Rejects with a sentence for the user where there is no desktop of X11. */
export async function connectToX11(environment = process.env): Promise<X11Connection> {
  // Programs of Wayland would never see the input, although every request for it succeeds.
  const { XDG_SESSION_TYPE: session, WAYLAND_DISPLAY: wayland } = environment
  if (session === 'wayland' || (wayland && session !== 'x11')) throw new Error(WAYLAND_SESSION)
  const name = environment['DISPLAY']
  if (!name) throw new Error('There is no desktop to control: DISPLAY is not set.')
  const display = await new Promise<Display>((resolve, reject) => {
    const refuse = (error: unknown) =>
      reject(new Error(`The desktop ${name} cannot be reached: ${error instanceof Error ? error.message : error}`))
    setTimeout(refuse, CONNECTING_TIMEOUT_MS, 'it does not answer').unref()
    try {
      const client = x11.createClient({ display: name, bufferRequests: true }, (error, connected) =>
        error ? refuse(error) : resolve(connected),
      )
      client.on('error', refuse)
    } catch (error) {
      refuse(error)
    }
  })
  return new X11Connection(display)
}

export class X11Connection {
  readonly client: XClient
  readonly display: Display
  readonly root: number
  readonly #atoms = new Map<string, Promise<number>>()
  readonly #waiting = new Set<(error: Error) => void>()
  #hasEnded = false

  constructor(display: Display) {
    this.display = display
    this.client = display.client
    this.root = display.screen[0]!.root
    // A window may go at any time, and requests about it that nobody waits for then fail.
    this.client.on('error', () => {})
    this.client.stream.once('close', () => {
      this.#hasEnded = true
      for (const reject of this.#waiting) reject(new Error('The connection to the desktop has ended.'))
    })
  }

  onEnd(run: () => void): void {
    this.client.stream.once('close', run)
  }

  close(): void {
    this.client.stream.end()
  }

  ask<Value>(send: Send<Value>): Promise<Value> {
    return new Promise((resolve, reject) => {
      if (this.#hasEnded) return reject(new Error('The connection to the desktop has ended.'))
      this.#waiting.add(reject)
      send((error, value) => {
        this.#waiting.delete(reject)
        if (error) reject(error)
        else resolve(value)
        return true
      })
    })
  }

  /** Answers once the server has done all that it was told. */
  async settle(): Promise<void> {
    await this.ask((answer) => this.client.GetInputFocus(answer))
  }

  extension<Name extends keyof Extensions>(name: Name): Promise<Extensions[Name]> {
    return this.ask<Extensions[Name]>((answer) => this.client.require(name, answer))
  }

  atom(name: string): Promise<number> {
    let atom = this.#atoms.get(name)
    if (!atom) {
      atom = this.ask<number>((answer) => this.client.InternAtom(false, name, answer))
      this.#atoms.set(name, atom)
    }
    return atom
  }

  /** Empty when the window has none, or is gone. */
  async property(window: number, name: string): Promise<Buffer> {
    const atom = await this.atom(name)
    try {
      const property = await this.ask<{ data: Buffer }>((answer) =>
        this.client.GetProperty(0, window, atom, ANY_TYPE, 0, MAX_PROPERTY_WORDS, answer),
      )
      return property.data
    } catch {
      return Buffer.alloc(0)
    }
  }

  /** Of a property that holds windows, atoms or numbers. */
  async numbers(window: number, name: string): Promise<number[]> {
    const data = await this.property(window, name)
    return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4))
  }
}
