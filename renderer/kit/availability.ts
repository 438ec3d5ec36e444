/**
 * For a control that can't be used just now. `disabled` would take the focus away from whoever has pressed it and waits,
 * so it stays where it is, says that it is off, and lets no press through.
 */
import type { MouseEvent, MouseEventHandler } from 'react'

export function availability(isOff: boolean | undefined, onClick: MouseEventHandler<HTMLButtonElement> | undefined) {
  return isOff ? { 'aria-disabled': true, onClick: refuse } : { onClick }
}

/** Also submits no form, and presses nothing that the control stands in. */
function refuse(press: MouseEvent) {
  press.preventDefault()
  press.stopPropagation()
}
