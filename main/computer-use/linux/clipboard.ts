/** Pastes a text and puts back what the user had copied. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { XEvent } from 'x11'
import { type ClipboardContent, ClipboardOwner, MAX_CLIPBOARD_BYTES, textContent } from './clipboard-owner.ts'
import type { X11Connection } from './x11-connection.ts'

const READING_TIMEOUT_MS = 500
/** A busy program that asked later would get the old text. */
const TAKING_TIMEOUT_MS = 2_500
const QUIET_MS = 300
/** Programs that keep a history of the clipboard read it as soon as it changes. */
const HISTORY_MS = 20
const HANDING_OVER_TIMEOUT_MS = 20_000
const ANY_TYPE = 0
const MAX_PROPERTY_WORDS = 1_000_000
/** Files, pictures, and passwords: the program that offers one takes it back after a while. */
const NOT_KEPT = /^(image\/|text\/uri-list|x-special\/|application\/x-kde-cutselection|x-kde-passwordManagerHint)/
const FORMATTED_TEXT = /^(text\/(html|rtf|richtext)|application\/rtf)$/

export class Clipboard {
  readonly #x11: X11Connection
  readonly #owner: ClipboardOwner
  /** What the user had copied, while this program offers it. */
  #kept: ClipboardContent | null = null
  #restoring: Promise<void> = Promise.resolve()

  static async open(x11: X11Connection): Promise<Clipboard> {
    return new Clipboard(x11, await ClipboardOwner.open(x11))
  }

  private constructor(x11: X11Connection, owner: ClipboardOwner) {
    this.#x11 = x11
    this.#owner = owner
  }

  /** Resolves when the clipboard holds again what it held before the last text. */
  get restored(): Promise<void> {
    return this.#restoring
  }

  /** Answers false, and does nothing, when the clipboard holds what could not be put back. */
  async paste(text: string, pressPaste: () => Promise<void>): Promise<boolean> {
    await this.restored
    const data = Buffer.from(text)
    const saved = this.#kept ?? (await this.#read())
    if (!saved || data.length > MAX_CLIPBOARD_BYTES) return false
    const { focus } = await this.#x11.ask<{ focus: number }>((answer) => this.#x11.client.GetInputFocus(answer))
    const taken = Promise.withResolvers<boolean>()
    const state = { isPressed: false, isLost: false, wasTakenByOther: false, lastAskedAt: 0 }
    const content = { ...textContent(data), 'x-kde-passwordManagerHint': Buffer.from('secret') } // for no history
    await this.#owner.offer(content, {
      lost: () => {
        state.isLost = true
      },
      asked: (requestor, gotContent) => {
        state.lastAskedAt = performance.now()
        if (!state.isPressed || !gotContent) return
        if (this.#isOfSameProgram(requestor, focus)) taken.resolve(true)
        else state.wasTakenByOther = true
      },
    })
    try {
      await wait(HISTORY_MS)
      state.isPressed = true
      await pressPaste()
      const giveUp = wait(TAKING_TIMEOUT_MS).then(() => state.wasTakenByOther || state.isLost)
      if (await Promise.race([taken.promise, giveUp])) return true
      throw new Error('The window in front did not take the text. Does a text field have the focus?')
    } finally {
      this.#restoring = this.#restoreWhenQuiet(saved, data, state).catch(() => {})
    }
  }

  /** Chromium, for one, asks many times before it has pasted a text. */
  async #restoreWhenQuiet(saved: ClipboardContent, data: Buffer, state: { isLost: boolean; lastAskedAt: number }) {
    while (performance.now() - state.lastAskedAt < QUIET_MS) await wait(QUIET_MS / 10)
    // Another program may have taken the text over, to give it out itself. All else was copied by the user meanwhile.
    const isOurs = !state.isLost || (await this.#read())?.['UTF8_STRING']?.equals(data)
    if (isOurs) await this.#restore(saved)
    else this.#kept = null
  }

  /** The content would end with this process, so another one keeps it until something else is copied. */
  async close(): Promise<void> {
    await this.restored
    if (!this.#kept) return
    const handedOver = Promise.withResolvers<void>()
    const content = Object.entries(this.#kept).map(([kind, data]) => [kind, data.toString('base64')])
    await this.#owner.offer(this.#kept, { lost: handedOver.resolve })
    const args = [...process.execArgv, join(import.meta.dirname, 'clipboard-keeper.ts')]
    const keeper = spawn(process.execPath, args, { detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
    keeper.on('error', () => handedOver.resolve())
    keeper.stdin.on('error', () => {})
    keeper.stdin.end(JSON.stringify({ from: this.#owner.window, content: Object.fromEntries(content) }))
    keeper.unref()
    await Promise.race([handedOver.promise, wait(HANDING_OVER_TIMEOUT_MS)])
    await wait(QUIET_MS) // who asked just before still waits for an answer
  }

  async #restore(saved: ClipboardContent) {
    if (Object.keys(saved).length === 0) return this.#owner.clear()
    this.#kept = saved
    await this.#owner.offer(saved, {
      lost: () => {
        this.#kept = null
      },
    })
  }

  /** Empty when nothing was copied; null for what can't be kept. */
  async #read(): Promise<ClipboardContent | null> {
    const { client } = this.#x11
    if (!(await this.#owner.findCurrent())) return {}
    const offered = await this.#fetch('TARGETS')
    if (!offered) return null
    const atoms = Array.from({ length: offered.length >> 2 }, (_, index) => offered.readUInt32LE(index * 4))
    const kinds = await Promise.all(
      atoms.map((atom) => this.#x11.ask<string>((answer) => client.GetAtomName(atom, answer))),
    )
    if (kinds.some((kind) => NOT_KEPT.test(kind))) return null
    const text = await this.#fetch('UTF8_STRING')
    if (!text) return null
    const content = textContent(text)
    for (const kind of kinds.filter((name) => FORMATTED_TEXT.test(name))) {
      const data = await this.#fetch(kind)
      if (!data) return null
      content[kind] = data
    }
    return content
  }

  /** null when the owner doesn't answer, or not in one piece. */
  async #fetch(kind: string): Promise<Buffer | null> {
    const { client } = this.#x11
    const [selection, target, property, inPieces] = await Promise.all(
      ['CLIPBOARD', kind, 'TARVIO_CLIPBOARD', 'INCR'].map((name) => this.#x11.atom(name)),
    )
    const answered = Promise.withResolvers<XEvent | null>()
    const listen = (event: XEvent) => {
      if (event.name === 'SelectionNotify' && event.requestor === this.#owner.window && event.target === target) {
        answered.resolve(event)
      }
    }
    client.on('event', listen)
    try {
      client.ConvertSelection(this.#owner.window, selection!, target!, property!)
      const answer = await Promise.race([answered.promise, wait(READING_TIMEOUT_MS, null)])
      if (!answer?.property) return null
      const { data, type } = await this.#x11.ask<{ data: Buffer; type: number }>((done) =>
        client.GetProperty(1, this.#owner.window, property!, ANY_TYPE, 0, MAX_PROPERTY_WORDS, done),
      )
      return type === inPieces || data.length > MAX_CLIPBOARD_BYTES ? null : Buffer.from(data)
    } finally {
      client.off('event', listen)
    }
  }

  #isOfSameProgram(window: number, other: number): boolean {
    const { resource_mask: mask } = this.#x11.display
    return (window & ~mask) === (other & ~mask)
  }
}
