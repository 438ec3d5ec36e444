/*
 * Draws the small card that accompanies a drag, and nothing while nobody is dragged. React renders
 * it from the dragged agent alone; the pointer's position goes past React, from the store straight
 * into the card's style.
 */
import { useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { levels } from '../../../kit/index.ts'
import { useBoardDrag } from '../../../stores.ts'
import { AgentAvatar } from '../../agent-avatar.tsx'
import type { Point } from '../pan-zoom.ts'
import './drag-preview.css'

const FROM_POINTER = 12

/** Follows the pointer while an agent is dragged. It is moved by itself: nothing is drawn anew for that. */
export function DragPreview() {
  const drag = useBoardDrag((state) => state.drag)
  const card = useRef<HTMLDivElement>(null)
  // Without a dependency list this runs after each render, so the card that has just been mounted
  // is placed before the browser paints it.
  useLayoutEffect(() => {
    const place = ({ position: { x, y } }: { position: Point }) => {
      if (card.current) card.current.style.translate = `${x + FROM_POINTER}px ${y + FROM_POINTER}px`
    }
    // A subscription tells only of later changes, so the position of the press is applied by hand.
    place(useBoardDrag.getState())
    return useBoardDrag.subscribe(place)
  })
  if (!drag) return null
  return createPortal(
    <div ref={card} className="board-drag-preview" style={{ zIndex: levels.dialog }} aria-hidden="true">
      <AgentAvatar agentId={drag.agentId} agentName={drag.name} size={16} />
      <span>
        {drag.name}
        {drag.role && <small>{drag.role}</small>}
      </span>
    </div>,
    document.body,
  )
}
