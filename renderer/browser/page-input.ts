/** Turns what the user does on the picture of a page into what happens in the page itself. */
import type { BrowserInputEvent, InputModifier } from '../../window-bridge/browser.ts'
import { IS_MAC } from '../is-mac.ts'

/** Every picture has this shape. */
const PAGE = { width: 1_280, height: 800 }

const KEY_NAMES: Record<string, string> = {
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
  Enter: 'Return',
}

type Box = { left: number; top: number; width: number; height: number }
type Pointer = { clientX: number; clientY: number }
type Keys = { key: string; shiftKey: boolean; ctrlKey: boolean; metaKey: boolean; altKey: boolean }

/** The picture fills the box with its shape kept; beside it there is no page, and the answer is null. */
export function toPagePoint(box: Box, { clientX, clientY }: Pointer): { x: number; y: number } | null {
  const { x, y } = nearestPagePoint(box, { clientX, clientY }, false)
  return x < 0 || y < 0 || x > PAGE.width || y > PAGE.height ? null : { x: Math.round(x), y: Math.round(y) }
}

/** For a button that is let go of beside the picture: it must not stay down in the page. */
export function nearestPagePoint(box: Box, { clientX, clientY }: Pointer, isKeptInside = true) {
  const scale = Math.min(box.width / PAGE.width, box.height / PAGE.height)
  const x = (clientX - box.left - (box.width - PAGE.width * scale) / 2) / scale
  const y = (clientY - box.top - (box.height - PAGE.height * scale) / 2) / scale
  if (!isKeptInside) return { x, y }
  const keep = (value: number, most: number) => Math.round(Math.min(most, Math.max(0, value)))
  return { x: keep(x, PAGE.width), y: keep(y, PAGE.height) }
}

export function buttonOf(button: number): 'left' | 'middle' | 'right' {
  return button === 2 ? 'right' : button === 1 ? 'middle' : 'left'
}

export function keyEvents(type: 'keyDown' | 'keyUp', keys: Keys, isMac = IS_MAC): BrowserInputEvent[] {
  const { key, shiftKey, ctrlKey, metaKey, altKey } = keys
  const held: [InputModifier, boolean][] = [
    ['shift', shiftKey],
    ['control', ctrlKey],
    ['meta', metaKey],
    ['alt', altKey],
  ]
  const modifiers = held.flatMap(([name, isHeld]) => (isHeld ? [name] : []))
  const event: BrowserInputEvent = { type, keyCode: KEY_NAMES[key] ?? key, modifiers }
  // On a Mac, "@" and many other characters are typed with Alt.
  const isTyped = type === 'keyDown' && key.length === 1 && !ctrlKey && !metaKey && (!altKey || isMac)
  return isTyped
    ? [event, { type: 'char', keyCode: key, modifiers: modifiers.filter((held) => held !== 'alt') }]
    : [event]
}

/** An address without its scheme gets one, words are searched for, and null stands for nothing. */
export function toAddress(text: string): string | null {
  const typed = text.trim()
  if (!typed || /^https?:\/\//.test(typed)) return typed || null
  const address = `https://${typed}`
  const isHost = URL.canParse(address) && /^(?:localhost\b|[^/?#]*[.:])/i.test(typed)
  const isNumber = /^\d+(?:[.:]\d+){1,2}$/.test(typed) // also a time; 3.14 would be opened as 3.0.0.14
  return isHost && !isNumber ? address : `https://www.google.com/search?q=${encodeURIComponent(typed)}`
}
