/**
 * What the user does in the picture of a page, replayed in the page. The agents' browsers have a clipboard of their own; copying
 * and pasting joins it to the user's.
 */
import type { BrowserInputEvent } from '../../../window-bridge/browser.ts'
import type { BrowserTab } from './browser-tab.ts'
import { userKeyParams } from './keys.ts'

const BUTTONS = { left: 1, right: 2, middle: 4 }
const MOUSE_TYPES = { mouseDown: 'mousePressed', mouseUp: 'mouseReleased', mouseMove: 'mouseMoved' }
const SELECTED_TEXT = `(() => {
  const field = document.activeElement
  if (field?.type === 'password') return ''
  return typeof field?.selectionStart === 'number'
    ? field.value.slice(field.selectionStart, field.selectionEnd)
    : String(getSelection())
})()`

export type Clipboard = { read: () => Promise<string>; write: (text: string) => Promise<void> }

export class UserInput {
  readonly #clipboard: Clipboard
  /** One after the other, as the user did it. */
  #last: Promise<void> = Promise.resolve()
  #heldButtons = 0
  #pressedTab: BrowserTab | null = null

  constructor(clipboard: Clipboard) {
    this.#clipboard = clipboard
  }

  /** `shown` is the tab that the user sees. */
  send(shown: BrowserTab, event: BrowserInputEvent): void {
    const tab = this.#receiverOf(shown, event)
    // A page that has gone needs no input.
    this.#last = this.#last.then(() => this.#dispatch(tab, event)).catch(() => {})
  }

  /** The agent may show another tab meanwhile: a button is let go of where it was pressed, or it would stay down there. */
  #receiverOf(shown: BrowserTab, event: BrowserInputEvent): BrowserTab {
    if (event.type === 'mouseDown') this.#pressedTab = shown
    const pressed = event.type === 'mouseUp' || event.type === 'mouseMove' ? this.#pressedTab : null
    if (event.type === 'mouseUp') this.#pressedTab = null
    return pressed ?? shown
  }

  /** Does not wait for the page, which may hang. */
  async #dispatch(tab: BrowserTab, event: BrowserInputEvent) {
    const send = (method: string, params: object) => void tab.call(method, params).catch(() => {})
    if (event.type === 'mouseWheel') {
      const { x, y, deltaX, deltaY } = event
      return send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX: -deltaX, deltaY: -deltaY })
    }
    if ('button' in event) {
      const { type, x, y, button, clickCount } = event
      if (type === 'mouseDown') this.#heldButtons |= BUTTONS[button]
      if (type === 'mouseUp') this.#heldButtons &= ~BUTTONS[button]
      const params = { type: MOUSE_TYPES[type], x, y, button, buttons: this.#heldButtons, clickCount }
      return send('Input.dispatchMouseEvent', params)
    }
    if (event.type === 'keyDown' && (await this.#joinClipboards(tab, event))) return
    send('Input.dispatchKeyEvent', userKeyParams(event))
  }

  /** Answers whether the key is dealt with. */
  async #joinClipboards(
    tab: BrowserTab,
    { keyCode, modifiers }: Extract<BrowserInputEvent, { keyCode: string }>,
  ): Promise<boolean> {
    const [held, ...others] = modifiers
    if (others.length > 0 || held !== (process.platform === 'darwin' ? 'meta' : 'control')) return false
    const key = keyCode.toLowerCase()
    if (key === 'v') {
      await tab.call('Input.insertText', { text: await this.#clipboard.read() })
      return true
    }
    if (key === 'c' || key === 'x') {
      const text = await tab.evaluate(SELECTED_TEXT).catch(() => '')
      if (typeof text === 'string' && text) await this.#clipboard.write(text)
    }
    return false
  }
}
