import { type MouseEvent, useRef, useState } from 'react'

/**
 * The open state of a pop-up and what joins it to its trigger:
 * `<IconButton {...more.trigger} … />` and `<Menu {...more.popUp} …>`.
 */
export function usePopUp(kind: 'menu' | 'dialog' = 'menu') {
  const trigger = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  return {
    trigger: {
      ref: trigger,
      'aria-haspopup': kind,
      'aria-expanded': open,
      'data-once': true, // a double click opens it, too
      onClick: () => setOpen(!open),
      onMouseDown: leaveFocusInText,
    },
    popUp: { trigger, open, onClose: () => setOpen(false) },
  }
}

/** Whoever was writing writes on: in a menu, the same letters and Enter would choose something. */
function leaveFocusInText(press: MouseEvent) {
  if (document.activeElement?.matches('textarea, input')) press.preventDefault()
}
