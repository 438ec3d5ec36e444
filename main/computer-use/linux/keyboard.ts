/** Types on a keyboard of X11, also what the user's own keyboard has no key for. */
import { setTimeout as wait } from 'node:timers/promises'
import x11 from 'x11'
import type { X11Connection } from './x11-connection.ts'

const KEY_PRESS = 2
const KEY_RELEASE = 3
const CHARACTER_MS = 8
const LOCK_MASK = 2
/** Programs look up what a key means when they handle it, not when it was pressed. */
const KEPT_AFTER_TYPING_MS = 1_000

/** Both are Control here: what a Mac does with Command, other desktops do with Control. */
const MODIFIERS: Record<string, string> = {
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
}
const KEYS: Record<string, string> = {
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
}

type Key = { code: number; isShifted: boolean }
type Press = (code: number, isDown: boolean) => void

export class Keyboard {
  readonly #x11: X11Connection
  readonly #press: Press
  /** Keys without a meaning that now have a character. */
  readonly #borrowed = new Set<number>()
  #returning: NodeJS.Timeout | undefined
  #shiftCode = 0

  static async open(connection: X11Connection): Promise<Keyboard> {
    const { FakeInput } = await connection.extension('xtest')
    return new Keyboard(connection, (code, isDown) => FakeInput(isDown ? KEY_PRESS : KEY_RELEASE, code, 0, 0, 0, 0))
  }

  private constructor(connection: X11Connection, press: Press) {
    this.#x11 = connection
    this.#press = press
  }

  /** Stops in the middle once the signal is aborted. */
  async type(text: string, signal: AbortSignal): Promise<void> {
    const symbols = [...text.replaceAll('\r\n', '\n')].flatMap((character) => symbolOf(character) ?? [])
    const wasLocked = await this.#switchCapsLock()
    for (let start = 0; start < symbols.length && !signal.aborted; ) {
      const { keys, end } = await this.#findKeys(symbols, start)
      for (const symbol of symbols.slice(start, end)) {
        if (signal.aborted) break
        this.#strike(keys.get(symbol)!)
        await wait(CHARACTER_MS)
      }
      start = end
    }
    if (wasLocked) await this.#switchCapsLock(true)
    await this.#x11.settle()
  }

  /** Modifiers first. */
  async pressTogether(names: string[]): Promise<void> {
    const isSwitchingWindows = names.length > 1 && names.at(-1) === 'tab'
    const symbols = names.map((name) => symbolOfKey(isSwitchingWindows && isCommand(name) ? 'alt' : name))
    const { keys, end } = await this.#findKeys(symbols, 0)
    if (end < symbols.length) throw new Error('These are too many keys.')
    const codes = symbols.map((symbol) => keys.get(symbol)!)
    const held = codes.some(({ isShifted }) => isShifted) ? [this.#shiftCode] : []
    const all = [...new Set([...held, ...codes.map(({ code }) => code)])]
    for (const code of all) this.#press(code, true)
    for (const code of all.toReversed()) this.#press(code, false)
    await this.#x11.settle()
  }

  async returnKeys(): Promise<void> {
    clearTimeout(this.#returning)
    for (const code of this.#borrowed) this.#x11.client.ChangeKeyboardMapping(code, 1, [0])
    this.#borrowed.clear()
    await this.#x11.settle()
  }

  #strike({ code, isShifted }: Key) {
    const shift = this.#shiftCode
    if (isShifted) this.#press(shift, true)
    this.#press(code, true)
    this.#press(code, false)
    if (isShifted) this.#press(shift, false)
  }

  /** Keys for the symbols from `start` to `end`: as many as there are free keys for what the keyboard lacks. */
  async #findKeys(symbols: number[], start: number): Promise<{ keys: Map<number, Key>; end: number }> {
    clearTimeout(this.#returning)
    const { keys, free } = await this.#readKeys()
    this.#shiftCode = keys.get(keySymbol('Shift_L'))?.code ?? 0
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
    if (end === start && symbols.length > start) {
      if (!this.#borrowed.size) throw new Error('The keyboard has no free key for this character.')
      await wait(KEPT_AFTER_TYPING_MS)
      await this.returnKeys()
      return this.#findKeys(symbols, start)
    }
    if (this.#borrowed.size) {
      this.#returning = setTimeout(() => void this.returnKeys().catch(() => {}), KEPT_AFTER_TYPING_MS)
    }
    return { keys, end }
  }

  async #readKeys() {
    const { client, display, root } = this.#x11
    const first = display.min_keycode
    const [mapping, { keyMask }] = await Promise.all([
      this.#x11.ask<number[][]>((answer) => client.GetKeyboardMapping(first, display.max_keycode - first + 1, answer)),
      this.#x11.ask<{ keyMask: number }>((answer) => client.QueryPointer(root, answer)),
    ])
    const isSecondLayout = ((keyMask >> 13) & 3) === 1
    const keys = new Map<number, Key>()
    const free: number[] = []
    for (const [index, symbols] of mapping.entries()) {
      const code = first + index
      const [plain, shifted] = isSecondLayout && symbols[2] ? symbols.slice(2) : symbols
      if (plain && !keys.has(plain)) keys.set(plain, { code, isShifted: false })
      if (shifted && !keys.has(shifted)) keys.set(shifted, { code, isShifted: true })
      if (!symbols.some(Boolean)) free.push(code)
    }
    return { keys, free }
  }

  /** Answers whether it was on, and had to be switched. */
  async #switchCapsLock(on = false): Promise<boolean> {
    const { client, root } = this.#x11
    const { keyMask } = await this.#x11.ask<{ keyMask: number }>((answer) => client.QueryPointer(root, answer))
    if (Boolean(keyMask & LOCK_MASK) === on) return false
    await this.pressTogether(['capslock'])
    return true
  }
}

function isCommand(name: string): boolean {
  return name === 'cmd' || name === 'command'
}

function symbolOfKey(name: string): number {
  const key = name.trim().toLowerCase() || name
  const known = MODIFIERS[key] ?? KEYS[key] ?? (/^f([1-9]|[12]\d)$/.test(key) ? key.toUpperCase() : undefined)
  if (known) return keySymbol(known)
  const symbol = [...name].length === 1 ? symbolOf(name) : undefined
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
  return point <= 0xff ? point : 0x0100_0000 + point
}
