import { useRef, useState } from 'react'

/**
 * The open state of a pop-up and what joins it to its trigger:
 * `<IconButton {...more.trigger} … />` and `<Menu {...more.popUp} …>`.
 */
export function usePopUp(kind: 'menu' | 'dialog' = 'menu') {
  const trigger = useRef<HTMLButtonElement>(null)
  const writingIn = useRef<Element | null>(null)
  const [open, setOpen] = useState(false)
  return {
    trigger: {
      ref: trigger,
      'aria-haspopup': kind,
      'aria-expanded': open,
      onClick: () => setOpen(!open),
      // The press itself takes the focus from the text.
      onPointerDown() {
        if (!open) writingIn.current = document.querySelector(':is(textarea, input):focus')
      },
      onKeyDown() {
        writingIn.current = null
      },
    },
    popUp: { trigger, writingIn, open, onClose: () => setOpen(false) },
  }
}
