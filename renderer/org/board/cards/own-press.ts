import type { PointerEvent } from 'react'

/** Menus and dialogs are drawn elsewhere, but React tells their presses to the card too. Those on buttons are the button's. */
export function isOwnPress({ button, isPrimary, currentTarget, target }: PointerEvent<HTMLElement>): boolean {
  const pressed = target as Element
  return button === 0 && isPrimary && currentTarget.contains(pressed) && !pressed.closest('button, input')
}
