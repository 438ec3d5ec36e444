import { useRef, useState } from 'react'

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
      onClick: () => setOpen(!open),
    },
    popUp: { trigger, open, onClose: () => setOpen(false) },
  }
}
