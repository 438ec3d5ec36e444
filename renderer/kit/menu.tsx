import { createContext, type KeyboardEvent } from 'react'
import { menuKeys, moveFocus } from './move-focus.ts'
import { Popover, type PopoverProps } from './popover.tsx'

/** Closes the menu that a row stands in, with all that it was opened from. */
export const CloseMenuContext = createContext(() => {})

type MenuProps = PopoverProps & {
  /** Given by a `Flyout`: closes the menus that it belongs to. */
  closeAll?: () => void
}

/** A pop-up of `MenuRow`s and `Flyout`s, with `MenuDivider`s between them or in `MenuGroup`s. */
export function Menu({ closeAll, children, ...props }: MenuProps) {
  const { onClose } = props
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (!event.currentTarget.contains(event.target as Node)) return // from what was opened out of this menu
    if (event.key === 'Tab') (closeAll ?? onClose)()
    else if (closeAll && event.key === 'ArrowLeft') onClose()
    else moveFocus(event, '[role^="menuitem"], input', menuKeys)
  }
  return (
    <Popover {...props} role="menu" onKeyDown={onKeyDown}>
      <CloseMenuContext value={closeAll ?? onClose}>{children}</CloseMenuContext>
    </Popover>
  )
}
