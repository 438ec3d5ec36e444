/*
 * Draws one worker in a department's list, as something to drag and as a place to drop on. A press
 * starts a drag that carries the agent and the department it comes from. As a target, the card
 * stands for the slot at its own index.
 */
import { memo, type PointerEvent, useRef } from 'react'
import type { AgentStatusRow } from '../../../../window-bridge/agents.ts'
import { useBoardDrag } from '../../../stores.ts'
import { markTarget } from '../drag/drop-target.ts'
import { AgentLines } from './agent-lines.tsx'
import { AgentActionMenu } from './agent-menu.tsx'
import { isOwnPress } from './own-press.ts'

/**
 * The index must be the card's place among the workers shown, since a drop on it means before this
 * one: index 2 is ahead of the third card.
 */
type WorkerCardProps = { agent: AgentStatusRow; deptId: string; index: number }

export const WorkerCard = memo(function WorkerCard({ agent, deptId, index }: WorkerCardProps) {
  const { id: agentId, name, role } = agent
  const card = useRef<HTMLDivElement>(null)
  const isDragged = useBoardDrag((state) => state.drag?.agentId === agentId)
  const startDrag = (press: PointerEvent<HTMLElement>) => {
    // The whole card can be gripped, so presses on its menu button have to be let through here.
    if (!isOwnPress(press)) return
    press.preventDefault()
    const payload = { agentId, source: 'worker-list', sourceDeptId: deptId } as const
    useBoardDrag.getState().start(payload, { name, role }, { x: press.clientX, y: press.clientY })
  }
  return (
    <div
      ref={card}
      className="board-worker"
      data-org-card
      data-worker-card
      data-agent-id={agentId}
      data-dragged={isDragged}
      onPointerDown={startDrag}
      {...markTarget({ kind: 'worker-slot', deptId, insertIndex: index })}
    >
      <AgentLines agent={agent} avatar={13} glyph={9} dot={4} />
      <AgentActionMenu agentId={agentId} agentName={name} card={card} iconSize={8} />
    </div>
  )
})
