import type { WindowHost } from '../../../desktop/desktop-shell.ts'
import type { ClickType, DesktopInput, ScrollDirection } from './desktop.ts'
import type { DesktopSystem } from './desktop-system.ts'
import { ESCAPE, type InputCommand } from './input-command.ts'
import type { InputDaemon } from './input-daemon.ts'

/** A text up to this length is typed key by key. */
const MAX_TYPED_LENGTH = 5
/** At 8 ms for each, well within the time that a command has. */
const MAX_CHARACTERS_PER_COMMAND = 200

type PointerCommand = Extract<InputCommand, { action: 'click' | 'scroll' | 'drag' }>

type Dependencies = {
  daemon: Pick<InputDaemon, 'sendCommand'>
  system: Pick<DesktopSystem, 'pasteText' | 'takeInputTurn'>
  appWindows: Pick<WindowHost, 'all'>
}

export class DesktopControls implements DesktopInput {
  readonly #dependencies: Dependencies
  readonly #signal: AbortSignal | undefined

  constructor(dependencies: Dependencies, signal?: AbortSignal) {
    this.#dependencies = dependencies
    this.#signal = signal
  }

  until(signal: AbortSignal): DesktopControls {
    return new DesktopControls(this.#dependencies, this.#signal ? AbortSignal.any([this.#signal, signal]) : signal)
  }

  async typeText(text: string): Promise<void> {
    await this.#inTurn(() => this.#type(text))
  }

  async typeTextFast(text: string): Promise<void> {
    if ([...text].length <= MAX_TYPED_LENGTH) return this.typeText(text)
    await this.#inTurn(async () => {
      const input = { keyCombo: (keys: string[]) => this.#send({ action: 'key_press', keys }) }
      if (!(await this.#dependencies.system.pasteText(text, input))) await this.#type(text)
    })
  }

  async keyPress(key: string): Promise<void> {
    await this.#press([key])
  }

  /** Shift is named where it is meant: who writes Cmd+C doesn't want it. */
  async keyCombo(keys: string[]): Promise<void> {
    if (keys.length) await this.#press(keys.map((key) => key.toLowerCase()))
  }

  clickAt(x: number, y: number): Promise<void> {
    return this.#click(x, y, 'single')
  }

  doubleClickAt(x: number, y: number): Promise<void> {
    return this.#click(x, y, 'double')
  }

  rightClickAt(x: number, y: number): Promise<void> {
    return this.#click(x, y, 'right')
  }

  tripleClickAt(x: number, y: number): Promise<void> {
    return this.#click(x, y, 'triple')
  }

  middleClickAt(x: number, y: number): Promise<void> {
    return this.#click(x, y, 'middle')
  }

  async scroll(x: number, y: number, direction: ScrollDirection, amount = 3): Promise<void> {
    await this.#point({ action: 'scroll', ...pointOf(x, y), direction, amount })
  }

  async drag(x: number, y: number, toX: number, toY: number): Promise<void> {
    const end = pointOf(toX, toY)
    await this.#point({ action: 'drag', ...pointOf(x, y), toX: end.x, toY: end.y })
  }

  async getCursorPosition(): Promise<{ x: number; y: number }> {
    const { data = '0,0' } = await this.#dependencies.daemon.sendCommand({ action: 'cursor_position' })
    const [x = 0, y = 0] = data.split(',').map((part) => Number.parseInt(part, 10) || 0)
    return { x, y }
  }

  async #type(text: string): Promise<void> {
    const characters = [...text]
    for (let start = 0; start < characters.length; start += MAX_CHARACTERS_PER_COMMAND) {
      const part = characters.slice(start, start + MAX_CHARACTERS_PER_COMMAND).join('')
      await this.#send({ action: 'type', text: part })
    }
  }

  async #press(keys: string[]): Promise<void> {
    const press = () => this.#send({ action: 'key_press', keys })
    await (keys.some((key) => ESCAPE.test(key)) ? press() : this.#inTurn(press))
  }

  async #click(x: number, y: number, clickType: ClickType): Promise<void> {
    await this.#point({ action: 'click', ...pointOf(x, y), clickType })
  }

  /** The models never see the app's own windows, so they must not press what stands there, such as "Allow". */
  async #point(command: PointerCommand): Promise<void> {
    await this.#inTurn(async () => {
      const windows = this.#dependencies.appWindows.all()
      for (const window of windows) window.setOutOfReach(true)
      try {
        await this.#send(command)
      } finally {
        for (const window of windows) window.setOutOfReach(false)
      }
    })
  }

  /** Others may work on the same desktop, each by itself, such as two coding CLIs. */
  async #inTurn(work: () => Promise<void>): Promise<void> {
    this.#signal?.throwIfAborted()
    const end = await this.#dependencies.system.takeInputTurn(this.#signal)
    try {
      this.#signal?.throwIfAborted()
      await work()
    } finally {
      end()
    }
  }

  /** Ends in the middle of a text, too, and before a key that the daemon has not come to yet. */
  async #send(command: InputCommand): Promise<void> {
    this.#signal?.throwIfAborted()
    try {
      const { ok, error } = await this.#dependencies.daemon.sendCommand(command, this.#signal)
      if (!ok) throw new Error(error || 'The desktop did not take the input.')
      this.#signal?.throwIfAborted() // it was done in part
    } catch (error) {
      this.#signal?.throwIfAborted()
      throw error
    }
  }
}

function pointOf(x: number, y: number) {
  if (!Number.isFinite(x) || !Number.isFinite(y)) throw new Error(`${x}, ${y} is no place on the screen.`)
  return { x: Math.round(x), y: Math.round(y) }
}
