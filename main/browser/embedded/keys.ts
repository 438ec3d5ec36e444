/** How keys are sent to a page, where they shall do the same as under the fingers of a user. */
import type { BrowserInputEvent, InputModifier } from '../../../window-bridge/browser.ts'
import type { BrowserTab } from './browser-tab.ts'

type KeyEvent = Extract<BrowserInputEvent, { keyCode: string }>
type KeyRecord = {
  key: string
  code: string
  windowsVirtualKeyCode: number
  text?: string
  /** What the key does in a text field; without it some do nothing there. */
  commands?: string[]
}

const KEY_CODES: Record<string, number> = { Enter: 13, Escape: 27, Tab: 9, Backspace: 8 }
const EDITING_COMMANDS: Record<string, string> = {
  Delete: 'deleteForward',
  Home: 'moveToBeginningOfLine',
  End: 'moveToEndOfLine',
  ArrowUp: 'moveUp',
  ArrowDown: 'moveDown',
  ArrowLeft: 'moveLeft',
  ArrowRight: 'moveRight',
}
/** The same keys scroll the page while no text is written. */
const SCROLLING_COMMANDS: Record<string, string> = {
  Home: 'scrollToBeginningOfDocument',
  End: 'scrollToEndOfDocument',
  PageUp: 'scrollPageBackward',
  PageDown: 'scrollPageForward',
}
const IS_IN_FIELD = `(() => {
  let focused = document.activeElement
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
  const mayHoldField = focused?.localName.includes('-') || focused?.matches('iframe, frame, embed, object')
  return Boolean(mayHoldField || focused?.isContentEditable || focused?.matches('input, textarea, select'))
})()`

/** `name` as in a keyboard event, such as "ArrowDown". */
export function keyRecord(name: string): KeyRecord {
  const pressed = pressesFocused(name)
  const key = pressed ? { enter: 'Enter', space: ' ' }[pressed] : name
  const command = EDITING_COMMANDS[key]
  return {
    key,
    code: key.length === 1 ? `Key${key.toUpperCase()}` : key,
    windowsVirtualKeyCode: KEY_CODES[key] ?? 0,
    ...(key === 'Enter' && { text: '\r' }), // without it no form is submitted and no button pressed
    ...(command && { commands: [command] }),
  }
}

/** As the agent wants it. Answers null for what is no single key, such as "Control+a": it would do nothing. */
export async function findKey(tab: BrowserTab, name: string): Promise<KeyRecord | null> {
  if (!name || /.\+./.test(name)) return null
  const record = keyRecord(name)
  const scrolling = SCROLLING_COMMANDS[record.key]
  const scrolls = scrolling && (await tab.evaluate(IS_IN_FIELD).catch(() => true)) === false
  return scrolls ? { ...record, commands: [scrolling] } : record
}

export async function pressKey(tab: BrowserTab, { text, commands, ...key }: Partial<KeyRecord>): Promise<void> {
  await tab.call('Input.dispatchKeyEvent', { type: 'keyDown', ...key, text, commands })
  await tab.call('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
}

/** A button is pressed by them, as by a click. Models also know the first one as "Return". */
export function pressesFocused(key: string): 'enter' | 'space' | null {
  if (/^(?:enter|return)$/i.test(key)) return 'enter'
  return key === ' ' || /^space(?:bar)?$/i.test(key) ? 'space' : null
}

/** A click puts the cursor into the middle of a text. */
export const GO_TO_END = { key: 'End', code: 'End', commands: ['moveToEndOfDocument'] }
export const SELECT_ALL = { key: 'a', code: 'KeyA', modifiers: 4, commands: ['selectAll'] }

// ---- keys of the user

/** The panel calls some keys by other names than a keyboard event does. */
const NAMES: Record<string, string> = {
  Return: 'Enter',
  Up: 'ArrowUp',
  Down: 'ArrowDown',
  Left: 'ArrowLeft',
  Right: 'ArrowRight',
}
const USER_KEY_CODES: Record<string, number> = {
  ...KEY_CODES,
  Shift: 16,
  Control: 17,
  Alt: 18,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
  Meta: 91,
}
const MODIFIERS: Record<InputModifier, number> = { alt: 1, control: 2, meta: 4, shift: 8 }

/** The letters of the user come as a key without text, followed by the character. */
export function userKeyParams({ type, keyCode, modifiers: held }: KeyEvent): object {
  const modifiers = held.reduce((mask, modifier) => mask | MODIFIERS[modifier], 0)
  if (type === 'char') return { type: 'char', text: keyCode, modifiers }
  const key = NAMES[keyCode] ?? keyCode
  const isLetter = /^[a-z0-9]$/i.test(key)
  const isEnter = key === 'Enter'
  const command = held.length === 0 && type === 'keyDown' ? EDITING_COMMANDS[key] : undefined
  return {
    type: type === 'keyUp' ? 'keyUp' : isEnter ? 'keyDown' : 'rawKeyDown',
    key,
    code: isLetter ? (/\d/.test(key) ? `Digit${key}` : `Key${key.toUpperCase()}`) : key === ' ' ? 'Space' : key,
    windowsVirtualKeyCode: isLetter
      ? key.toUpperCase().charCodeAt(0)
      : key === ' '
        ? 32
        : (USER_KEY_CODES[key] ?? functionKeyCode(key)),
    modifiers,
    ...(isEnter && type === 'keyDown' && { text: '\r' }),
    ...(command && { commands: [command] }),
  }
}

function functionKeyCode(key: string): number {
  const number = /^F(\d\d?)$/.exec(key)?.[1]
  return number ? 111 + Number(number) : 0
}
