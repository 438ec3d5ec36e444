import { type SyntheticEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import { usePopoverLayer } from './popover-layer.tsx'
import './tooltip.css'

/** Names the buttons of a rail at once, to their right. Elsewhere the browser's own tooltips do. */
export function useTooltip(text: string) {
  const layer = usePopoverLayer()
  const [place, setPlace] = useState<{ left: number; top: number } | null>(null)
  const show = ({ currentTarget }: SyntheticEvent) => {
    const { right, top, height } = currentTarget.getBoundingClientRect()
    setPlace({ left: right + 8, top: top + height / 2 })
  }
  const hide = () => setPlace(null)
  return {
    trigger: {
      onPointerEnter: show,
      onPointerLeave: hide,
      onPointerDown: hide, // or it would lie on the page that the press has opened
      onFocus: (event: SyntheticEvent) => event.currentTarget.matches(':focus-visible') && show(event),
      onKeyDown: hide, // so does Enter
      onBlur: hide,
    },
    tooltip:
      place &&
      layer &&
      createPortal(
        <span className="kit-tooltip" style={place} aria-hidden="true">
          {text}
        </span>,
        layer,
      ),
  }
}
