/*
 * Shows a seat in one of two forms: with its holder, who can be dragged away and has a menu, or as
 * a button for choosing someone. The whole seat is marked as a drop target by scope and id, and
 * the same pair makes the key that lights it up during a drag. A press on the holder starts the
 * drag in the shared store, which other cards watch as well.
 */
import { memo, type PointerEvent, useRef } from 'react'
import { useBoardDrag } from '../../../stores.ts'
import type { OrgBoardNode } from '../board-model.ts'
import { seatKey } from '../drag/board-drag.ts'
import { markTarget } from '../drag/drop-target.ts'
import { AgentLines } from './agent-lines.tsx'
import { AgentActionMenu } from './agent-menu.tsx'
import { isOwnPress } from './own-press.ts'
import { TagStrip } from './tag-strip.tsx'

/**
 * Keyed by the node's variant. The holder's word stands in for an agent without a name in the drag
 * preview.
 */
const LOOKS = {
  owner: { avatar: 24, glyph: 15, menu: 11, empty: '+ Assign executive', holder: 'Executive' },
  division: { avatar: 22, glyph: 15, menu: 9, empty: '+ Assign chief', holder: 'Manager' },
  dept: { avatar: 20, glyph: 14, menu: 8, empty: '+ Manager', holder: 'Manager' },
}

/**
 * Rename and delete are optional; a seat without both shows its tag with no menu.
 */
type SeatCardProps = {
  node: OrgBoardNode
  onAssignManager: () => void
  onRename?: (name: string) => void
  onDelete?: () => void
}

/** A seat of the organisation, with who holds it. */
export const SeatCard = memo(function SeatCard({ node, onAssignManager, onRename, onDelete }: SeatCardProps) {
  const { variant, tag, agent, scope, scopeId } = node
  const look = LOOKS[variant]
  const body = useRef<HTMLDivElement>(null)
  const isOver = useBoardDrag((state) => state.overSeat === seatKey(scope, scopeId))
  // An empty seat has to be ruled out first, since there is no agent whose id could be compared.
  const isDragged = useBoardDrag((state) => agent !== undefined && state.drag?.agentId === agent.id)
  const startDrag = (press: PointerEvent<HTMLElement>) => {
    // Presses on the menu button, or in the menu that opens from it, must not pick up the card.
    if (!agent || !isOwnPress(press)) return
    press.preventDefault()
    // The scope and id tell the drop which seat is being given up, not just who is moving.
    const payload = { agentId: agent.id, source: 'manager-seat', sourceScope: scope, sourceScopeId: scopeId } as const
    const preview = { name: agent.name || look.holder, role: agent.role }
    useBoardDrag.getState().start(payload, preview, { x: press.clientX, y: press.clientY })
  }
  return (
    <div
      className="board-seat"
      data-org-card
      data-variant={variant}
      data-over={isOver}
      data-dragged={isDragged}
      {...markTarget({ kind: 'manager-seat', scope, scopeId })}
    >
      <TagStrip tag={tag} scope={scope} onRename={onRename} onDelete={onDelete} />
      {agent ? (
        <div ref={body} className="board-seat-body" onPointerDown={startDrag}>
          <AgentLines agent={agent} avatar={look.avatar} glyph={look.glyph} dot={5} showsRole />
          <AgentActionMenu agentId={agent.id} agentName={agent.name} card={body} iconSize={look.menu} />
        </div>
      ) : (
        <button type="button" className="board-empty-seat" onClick={onAssignManager}>
          {look.empty}
        </button>
      )}
    </div>
  )
})
