import { createPortal } from 'react-dom'
import { levels } from '../../../kit/index.ts'
import { useBoardDrag } from '../../../stores.ts'
import { AgentAvatar } from '../../agent-avatar.tsx'
import './drag-preview.css'

const FROM_POINTER = 12

/** Follows the pointer while an agent is dragged. */
export function DragPreview() {
  const drag = useBoardDrag((state) => state.drag)
  const { x, y } = useBoardDrag((state) => state.position)
  if (!drag) return null
  const place = { left: x + FROM_POINTER, top: y + FROM_POINTER, zIndex: levels.dialog }
  return createPortal(
    <div className="board-drag-preview" style={place} aria-hidden="true">
      <AgentAvatar agentId={drag.agentId} agentName={drag.name} size={16} />
      <span>
        {drag.name}
        {drag.role && <small>{drag.role}</small>}
      </span>
    </div>,
    document.body,
  )
}
