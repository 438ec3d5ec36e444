import { createContext, type KeyboardEvent, useRef } from 'react'
import { menuKeys, moveFocus } from './move-focus.ts'
import { Popover, type PopoverProps } from './popover.tsx'
import { RoleOwner } from './role-owner.tsx'

/** Closes the menu that a row stands in, with all that it was opened from. */
export const CloseMenuContext = createContext(() => {})

type MenuProps = PopoverProps & {
  /** Given by a `Flyout`: closes the menus that it belongs to. */
  closeAll?: () => void
}

/** Shorter than between two choices, and longer than between two letters. */
const WITHIN_WORDS_MS = 500

/** A pop-up of `MenuRow`s and `Flyout`s, with `MenuDivider`s between them or in `MenuGroup`s. */
export function Menu({ closeAll, children, ...props }: MenuProps) {
  const { onClose } = props
  const letterAt = useRef(Number.NEGATIVE_INFINITY)
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (!event.currentTarget.contains(event.target as Node)) return // from what was opened out of this menu
    const isRow = !(event.target instanceof HTMLInputElement)
    const isWriting = isRow && event.timeStamp - letterAt.current < WITHIN_WORDS_MS
    if (/^\S$/.test(event.key)) letterAt.current = event.timeStamp
    // Somebody who writes and looks elsewhere chooses nothing.
    if (event.key === ' ' && isWriting) event.preventDefault()
    else if (event.key === 'Tab') (closeAll ?? onClose)()
    else if (closeAll && event.key === 'ArrowLeft') onClose()
    else moveFocus(event, '[role^="menuitem"], input', menuKeys)
  }
  return (
    <Popover {...props} role="group" onKeyDown={onKeyDown}>
      <RoleOwner role="menu" label={props.label} owns='[role^="menuitem"]' />
      <CloseMenuContext value={closeAll ?? onClose}>{children}</CloseMenuContext>
    </Popover>
  )
}
