/** Arrow keys, Home, End and letters in menus and tabs: the group is one stop for Tab. */
import type { KeyboardEvent } from 'react'

type Keys = { next: string; previous: string; letters: boolean }
export const menuKeys: Keys = { next: 'ArrowDown', previous: 'ArrowUp', letters: true }
export const tabKeys: Keys = { next: 'ArrowRight', previous: 'ArrowLeft', letters: false }

/** Moves the focus among those elements inside the one that listens which match the selector. */
export function moveFocus(event: KeyboardEvent<HTMLElement>, selector: string, keys: Keys) {
  const group = event.currentTarget
  const isFromPopUp = !group.contains(event.target as Node)
  if (isFromPopUp || event.ctrlKey || event.metaKey || event.altKey) return
  const items = [...group.querySelectorAll<HTMLElement>(selector)]
  const labels = items.map((item) => item.textContent.trim())
  const next = itemForKey(event.key, labels, items.indexOf(document.activeElement as HTMLElement), keys)
  if (next === null) return
  event.preventDefault()
  items[next]!.focus()
}

/** The item that a key leads to, or null. `current` is -1 while none has the focus. */
export function itemForKey(key: string, labels: string[], current: number, keys: Keys): number | null {
  const count = labels.length
  if (count === 0) return null
  if (key === keys.next) return (current + 1) % count
  if (key === keys.previous) return (Math.max(current, 0) + count - 1) % count
  if (key === 'Home') return 0
  if (key === 'End') return count - 1
  if (!keys.letters || key.length !== 1 || key === ' ') return null

  const letter = key.toLocaleLowerCase()
  const fromNextOn = labels.map((_, step) => (current + 1 + step) % count)
  return fromNextOn.find((item) => labels[item]!.toLocaleLowerCase().startsWith(letter)) ?? null
}
