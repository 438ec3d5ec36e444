/** Types on a keyboard of X11, also what the user's own keyboard has no key for. */
import { setTimeout as wait } from 'node:timers/promises'
import x11 from 'x11'
import { WindowPing } from './window-ping.ts'
import type { X11Connection } from './x11-connection.ts'
import { X11Windows } from './x11-windows.ts'

const KEY_PRESS = 2
const KEY_RELEASE = 3
const CHARACTER_MS = 8
const LOCK_MASK = 2
/** Shift, Control, Alt and Super. */
const HELD_MASK = 1 | 4 | 8 | 64
const MAX_HELD_MS = 1_000
const LAST_OF_LATIN = 0xff
const FIRST_FUNCTION = 0xfe00
const FIRST_OF_UNICODE = 0x0100_0000
/** More may follow. */
const KEPT_AFTER_TYPING_MS = 1_000

/** Both are Control here: what a Mac does with Command, other desktops do with Control. */
const KEYS = new Map(
  Object.entries({
    cmd: 'Control_L',
    command: 'Control_L',
    ctrl: 'Control_L',
    control: 'Control_L',
    alt: 'Alt_L',
    option: 'Alt_L',
    opt: 'Alt_L',
    shift: 'Shift_L',
    super: 'Super_L',
    win: 'Super_L',
    meta: 'Super_L',
    enter: 'Return',
    return: 'Return',
    escape: 'Escape',
    esc: 'Escape',
    tab: 'Tab',
    space: 'space',
    delete: 'Delete',
    forwarddelete: 'Delete',
    del: 'Delete',
    backspace: 'BackSpace',
    insert: 'Insert',
    up: 'Up',
    down: 'Down',
    left: 'Left',
    right: 'Right',
    home: 'Home',
    end: 'End',
    pageup: 'Prior',
    page_up: 'Prior',
    pagedown: 'Next',
    page_down: 'Next',
    capslock: 'Caps_Lock',
    menu: 'Menu',
    printscreen: 'Print',
  }),
)

type Key = { code: number; isShifted: boolean }
type Press = (code: number, isDown: boolean) => void

export class Keyboard {
  readonly #x11: X11Connection
  readonly #press: Press
  readonly #ping: WindowPing
  /** Keys without a meaning that now have a character. */
  readonly #borrowed = new Set<number>()
  #returning: NodeJS.Timeout | undefined
  #returned = Promise.resolve()
  #shiftCode = 0

  static async open(connection: X11Connection, windows = new X11Windows(connection)): Promise<Keyboard> {
    const { FakeInput } = await connection.extension('xtest')
    const press: Press = (code, isDown) => FakeInput(isDown ? KEY_PRESS : KEY_RELEASE, code, 0, 0, 0, 0)
    // A predecessor that was killed may have left one down, which then repeats for ever. Those under the user's fingers stay.
    const down = await connection.ask<Buffer>((answer) => connection.client.QueryKeymap(answer))
    for (let code = 0; code < down.length * 8; code++) if (down[code >> 3]! & (1 << (code & 7))) press(code, false)
    return new Keyboard(connection, press, new WindowPing(connection, windows))
  }

  private constructor(connection: X11Connection, press: Press, ping: WindowPing) {
    this.#x11 = connection
    this.#press = press
    this.#ping = ping
  }

  /** Stops in the middle once the signal is aborted. */
  async type(text: string, signal: AbortSignal): Promise<void> {
    let heldMs = 0
    const symbols = [...text.replaceAll('\r\n', '\n')].flatMap((character) => symbolOf(character) ?? [])
    const typing = this.#withoutCapsLock(async () => {
      for (let start = 0; start < symbols.length && !signal.aborted; ) {
        const { keys, end } = await this.#findKeys(symbols, start)
        for (const symbol of symbols.slice(start, end)) {
          // With the user's Control a letter would be a command, such as to close the program.
          while ((await this.#readModifiers()) & HELD_MASK) {
            if (heldMs >= MAX_HELD_MS)
              throw new Error('The user is holding a key down, and the text has not been typed to its end.')
            await wait(CHARACTER_MS)
            heldMs += CHARACTER_MS
          }
          if (signal.aborted) break
          this.#strike([keys.get(symbol)!])
          await wait(CHARACTER_MS)
        }
        start = end
      }
    })
    await typing.finally(() => this.#finish())
  }

  /** Modifiers first. */
  async pressTogether(names: string[]): Promise<void> {
    const isSwitchingWindows = names.length > 1 && names.at(-1) === 'tab'
    const symbols = names.map((name) => symbolOfKey(isSwitchingWindows && isCommand(name) ? 'alt' : name))
    const press = async () => {
      const { keys, end } = await this.#findKeys(symbols, 0)
      if (end < symbols.length) throw new Error('These are too many keys.')
      this.#strike(symbols.map((symbol) => keys.get(symbol)!))
    }
    const isForCharacter = names.some((name) => [...name].length === 1)
    await (isForCharacter ? this.#withoutCapsLock(press) : press())
    await this.#finish()
  }

  async returnKeys(): Promise<void> {
    clearTimeout(this.#returning)
    if (!this.#borrowed.size) return
    await this.#ping.untilHandled()
    for (const code of this.#borrowed) this.#x11.client.ChangeKeyboardMapping(code, 1, [0])
    this.#borrowed.clear()
    await this.#x11.settle()
  }

  #strike(keys: Key[]) {
    const shift = keys.some(({ isShifted }) => isShifted) ? [this.#shiftCode] : []
    const codes = [...new Set([...shift, ...keys.map(({ code }) => code)])]
    for (const code of codes) this.#press(code, true)
    for (const code of codes.toReversed()) this.#press(code, false)
  }

  /** Keys for the symbols from `start` to `end`: as many as there are free keys for what the keyboard lacks. */
  async #findKeys(symbols: number[], start: number): Promise<{ keys: Map<number, Key>; end: number }> {
    clearTimeout(this.#returning)
    await this.#returned
    const { keys, free } = await this.#readKeys()
    this.#shiftCode = keys.get(SHIFT)?.code ?? 0
    let end = start
    for (; end < symbols.length; end++) {
      const symbol = symbols[end]!
      if (keys.has(symbol)) continue
      const code = free.pop()
      if (code === undefined) break
      this.#x11.client.ChangeKeyboardMapping(code, 2, [symbol, symbol])
      this.#borrowed.add(code)
      keys.set(symbol, { code, isShifted: false })
    }
    if (end > start) return { keys, end }
    if (!this.#borrowed.size) throw new Error('The keyboard has no free key for this character.')
    await this.returnKeys()
    return this.#findKeys(symbols, start)
  }

  async #readKeys() {
    const { client, display } = this.#x11
    const first = display.min_keycode
    const [mapping, modifiers] = await Promise.all([
      this.#x11.ask<number[][]>((answer) => client.GetKeyboardMapping(first, display.max_keycode - first + 1, answer)),
      this.#readModifiers(),
    ])
    const layout = (modifiers >> 13) & 3
    const keys = new Map<number, Key>()
    const free: number[] = []
    for (const [index, symbols] of mapping.entries()) {
      const code = first + index
      const [plain, shifted] = readLayout(symbols, layout).map((symbol) => IN_UNICODE.get(symbol) ?? symbol)
      if (plain && !keys.has(plain)) keys.set(plain, { code, isShifted: false })
      if (shifted && !keys.has(shifted)) keys.set(shifted, { code, isShifted: true })
      if (!symbols.some(Boolean)) free.push(code)
    }
    return { keys, free }
  }

  async #readModifiers(): Promise<number> {
    const { client, root } = this.#x11
    return (await this.#x11.ask<{ keyMask: number }>((answer) => client.QueryPointer(root, answer))).keyMask
  }

  async #withoutCapsLock(work: () => Promise<void>): Promise<void> {
    const isLocked = ((await this.#readModifiers()) & LOCK_MASK) !== 0
    if (isLocked) await this.pressTogether(['capslock'])
    try {
      await work()
    } finally {
      if (isLocked) await this.pressTogether(['capslock'])
    }
  }

  async #finish(): Promise<void> {
    if (this.#borrowed.size) {
      this.#returning = setTimeout(() => {
        this.#returned = this.returnKeys().catch(() => {})
      }, KEPT_AFTER_TYPING_MS)
    }
    await this.#x11.settle()
  }
}

/** What the key means in the layout that the user has chosen, alone and with Shift. */
function readLayout(symbols: number[], layout: number): number[] {
  if (layout === 0 || !symbols[2]) return symbols
  if (layout === 1) return symbols.slice(2)
  // Where those of further layouts stand differs from key to key. Keys without a character mean the same in all.
  return symbols.slice(0, 1).filter((symbol) => symbol >= FIRST_FUNCTION && symbol < FIRST_OF_UNICODE)
}

function isCommand(name: string): boolean {
  return name === 'cmd' || name === 'command'
}

const SHIFT = keySymbol('Shift_L')

/** Keyboards name many letters, such as the Russian ones, as it was done before Unicode. */
const IN_UNICODE = new Map(
  Object.values(x11.keySyms).flatMap(({ code, description }): [number, number][] => {
    const character = /^\((.)\)/u.exec(description ?? '')?.[1]
    return character && code > LAST_OF_LATIN && code < FIRST_FUNCTION ? [[code, symbolOf(character)!]] : []
  }),
)

/** As X11 calls them, such as "plus" and "KP_Enter"; models know these names, too. */
const BY_NAME = new Map(Object.entries(x11.keySyms).map(([name, { code }]) => [name.slice(3).toLowerCase(), code]))

function symbolOfKey(name: string): number {
  const key =
    name
      .trim()
      .toLowerCase()
      .replace(/^arrow_?/, '') || name
  const known = KEYS.get(key) ?? (/^f([1-9]|[12]\d)$/.test(key) ? key.toUpperCase() : undefined)
  if (known) return keySymbol(known)
  const symbol = [...name].length === 1 ? symbolOf(name) : BY_NAME.get(key)
  if (symbol === undefined) throw new Error(`There is no key "${name}".`)
  return symbol
}

function keySymbol(name: string): number {
  return x11.keySyms[`XK_${name}`]!.code
}

/** None for control characters. */
function symbolOf(character: string): number | undefined {
  if (character === '\n' || character === '\r') return keySymbol('Return')
  if (character === '\t') return keySymbol('Tab')
  const point = character.codePointAt(0)!
  if (point < 0x20 || (point >= 0x7f && point < 0xa0)) return undefined
  return point <= LAST_OF_LATIN ? point : FIRST_OF_UNICODE + point
}
