/** Has the clipboard of X11, which is no place but a program: whoever pastes asks its owner for the content. */
import type { XEvent } from 'x11'
import type { X11Connection } from './x11-connection.ts'

const PROPERTY_CHANGE = 0x400000
const ATOM_TYPE = 4
/** What fits into one answer. */
export const MAX_CLIPBOARD_BYTES = 200_000

/** By the names of the kinds in which it is offered. A text that has several is given once. */
export type ClipboardContent = Record<string, Buffer>
const TEXT_KINDS = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'TEXT', 'STRING']

export function textContent(text: Buffer): ClipboardContent {
  return Object.fromEntries(TEXT_KINDS.map((kind) => [kind, text]))
}

type Listeners = {
  lost?: () => void
  /** Also by programs that only want to know what there is. */
  asked?: (requestor: number, gotContent: boolean) => void
}

export class ClipboardOwner {
  readonly window: number
  readonly #x11: X11Connection
  readonly #selection: number
  /** What is asked for to learn which kinds there are. */
  readonly #list: number
  readonly #kinds = new Map<number, Buffer>()
  #onLost: () => void = () => {}
  #onAsked: NonNullable<Listeners['asked']> = () => {}

  static async open(x11: X11Connection): Promise<ClipboardOwner> {
    return new ClipboardOwner(x11, await x11.atom('CLIPBOARD'), await x11.atom('TARGETS'))
  }

  private constructor(x11: X11Connection, selection: number, list: number) {
    this.#x11 = x11
    this.#selection = selection
    this.#list = list
    this.window = x11.client.AllocID()
    x11.client.CreateWindow(this.window, x11.root, -1, -1, 1, 1, 0, 0, 0, 0, { eventMask: PROPERTY_CHANGE })
    x11.client.on('event', (event: XEvent) => {
      if (event.selection !== this.#selection || event.owner !== this.window) return
      if (event.name === 'SelectionRequest') this.#answer(event)
      if (event.name === 'SelectionClear') this.#lose()
    })
  }

  get isOwner(): boolean {
    return this.#kinds.size > 0
  }

  /** Until another program takes the clipboard over; `onLost` is told then. */
  async offer(content: ClipboardContent, on: Listeners = {}) {
    const kinds = await Promise.all(Object.keys(content).map((kind) => this.#x11.atom(kind)))
    this.#kinds.clear()
    for (const [index, data] of Object.values(content).entries()) this.#kinds.set(kinds[index]!, data)
    this.#onLost = on.lost ?? (() => {})
    this.#onAsked = on.asked ?? (() => {})
    this.#x11.client.SetSelectionOwner(this.window, this.#selection)
    await this.#x11.settle()
  }

  /** The window of the program that has the clipboard; 0 when nothing is copied. */
  findCurrent(): Promise<number> {
    return this.#x11.ask<number>((answer) => this.#x11.client.GetSelectionOwner(this.#selection, answer))
  }

  async clear(): Promise<void> {
    this.#kinds.clear()
    this.#x11.client.SetSelectionOwner(0, this.#selection)
    await this.#x11.settle()
  }

  #lose() {
    this.#kinds.clear()
    this.#onLost()
  }

  #answer({ requestor = 0, target = 0, property = 0, time }: XEvent): void {
    const { client } = this.#x11
    const place = property || target // as very old programs want it
    const data = this.#kinds.get(target)
    const kinds = target === this.#list && [this.#list, ...this.#kinds.keys()]
    if (data) client.ChangeProperty(0, requestor, place, target, 8, data)
    if (kinds) client.ChangeProperty(0, requestor, place, ATOM_TYPE, 32, kinds)
    const answer = { name: 'SelectionNotify', requestor, selection: this.#selection, target, time }
    client.SendEvent(requestor, 0, 0, { ...answer, property: data || kinds ? place : 0 })
    this.#onAsked(requestor, data !== undefined)
  }
}
