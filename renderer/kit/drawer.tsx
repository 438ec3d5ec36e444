/*
 * Puts a head and a scrolling body into a `DialogFrame`. Escape, the backdrop and the close button
 * all call `onClose`; the caller then closes it through `open`.
 */
import { type ReactNode, useId } from 'react'
import { DialogFrame, type DialogProps } from './dialog-frame.tsx'
import { IconButton } from './icon-button.tsx'
import * as icons from './icons.ts'
import { ScrollArea } from './scroll-area.tsx'
import './drawer.css'

/**
 * Both are left out because `rest` is spread last and would override `onClose`.
 */
type DrawerProps = Omit<DialogProps, 'onBackdropClick' | 'onEscape'> & {
  onClose: () => void
  title: ReactNode
  subtitle?: ReactNode
  picture?: ReactNode
  /** `IconButton`s before the one that closes the drawer. */
  actions?: ReactNode
}

/** Details that slide in from the right edge of the window. */
export function Drawer({ onClose, title, subtitle, picture, actions, width = 540, children, ...rest }: DrawerProps) {
  // Ties the heading to the frame, which takes its accessible name from there unless `label` is
  // given.
  const titleId = useId()
  return (
    <DialogFrame kind="drawer" titleId={titleId} width={width} onBackdropClick={onClose} onEscape={onClose} {...rest}>
      <header className="kit-drawer-head">
        {picture}
        <div>
          <h2 id={titleId}>{title}</h2>
          {subtitle && <p>{subtitle}</p>}
        </div>
        {actions}
        <IconButton place="row" icon={icons.close} label="Close" onClick={onClose} />
      </header>
      <ScrollArea className="kit-drawer-body">{children}</ScrollArea>
    </DialogFrame>
  )
}
