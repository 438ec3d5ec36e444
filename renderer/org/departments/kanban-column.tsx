/*
 * Draws one department of the board as a column: a header to drag it by, the cards of its agents,
 * and a footer to add agents or delete it. A press on the header or on a card goes to the same
 * `onDragStart`, which is told what was grabbed. The resulting `drag` comes back as a prop, and
 * from it each column and card works out whether it is dragged or pointed at.
 */
import { motion } from 'motion/react'
import { type PointerEvent, useState } from 'react'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { appearances, Button, icons, OneLine } from '../../kit/index.ts'
import { type DepartmentView, getDepartmentDisplayName, isUnassignedDepartment } from '../chart-view.ts'
import { AgentAvatar, ManagerMark } from '../index.ts'
import type { Drag, StartDrag } from './use-kanban-drag.ts'

type KanbanColumnProps = {
  department: DepartmentView
  /** Those of it that are shown. */
  agents: AgentStatusRow[]
  /** Changes when somebody or something has moved: only then is it measured where all are. */
  arrangement: string
  /**
   * Null while nothing is dragged.
   */
  drag: Drag | null
  onDragStart: StartDrag
  onAddAgents: (departmentId: string) => void
  onDelete: (departmentId: string) => Promise<void>
}

export function KanbanColumn(props: KanbanColumnProps) {
  const { department, agents, arrangement, drag, onDragStart, onAddAgents, onDelete } = props
  const { id } = department
  // The kind has to be checked too, because `overId` names a division while a department is
  // dragged.
  const isOver = drag?.kind === 'agent' && drag.overId === id
  // The gap for the agent is drawn only where it has no card yet. An agent dragged from A shows a
  // gap over B, but none over A, where its own card still stands.
  const drawsPlace = isOver && !agents.some((agent) => agent.id === drag.id)
  const grab = (press: PointerEvent<HTMLElement>) => onDragStart({ kind: 'department', id }, press)
  return (
    <motion.section
      layout="position"
      layoutId={id}
      layoutDependency={arrangement}
      transition={appearances.GLIDE}
      className="kanban-column"
      aria-label={getDepartmentDisplayName(department)}
      data-kanban-column={id}
      data-over={isOver}
      data-dragged={drag?.kind === 'department' && drag.id === id}
    >
      <header onPointerDown={grab}>
        <OneLine>{getDepartmentDisplayName(department)}</OneLine>
        <span>{agents.length}</span>
      </header>
      <motion.div layoutScroll className="kanban-cards">
        {agents.map((agent) => (
          <KanbanCard
            key={agent.id}
            agent={agent}
            arrangement={arrangement}
            isDragged={drag?.kind === 'agent' && drag.id === agent.id}
            onDragStart={onDragStart}
          />
        ))}
        {drawsPlace && <div className="kanban-place" />}
      </motion.div>
      <footer>
        <Button kind="text" size="small" icon={icons.add} onClick={() => onAddAgents(id)}>
          Add an agent
        </Button>
        {!isUnassignedDepartment(department) && <DeleteButton onDelete={() => onDelete(id)} />}
      </footer>
    </motion.section>
  )
}

type KanbanCardProps = { agent: AgentStatusRow; arrangement: string; isDragged: boolean; onDragStart: StartDrag }

/**
 * `layoutId` is the agent's id, so a card that vanishes from one column and appears in another
 * glides between them as one element.
 */
function KanbanCard({ agent, arrangement, isDragged, onDragStart }: KanbanCardProps) {
  const { id, name, role, isManager } = agent
  return (
    <motion.div
      layout="position"
      layoutId={id}
      layoutDependency={arrangement}
      transition={appearances.GLIDE}
      className="kanban-card"
      data-dragged={isDragged}
      onPointerDown={(press) => onDragStart({ kind: 'agent', id }, press)}
    >
      <AgentAvatar agentId={id} agentName={name} size={40} />
      <div>
        <div className="kanban-card-name">
          <OneLine>{name}</OneLine>
          {isManager && <ManagerMark size={12} />}
        </div>
        <OneLine>{role || 'Agent'}</OneLine>
      </div>
    </motion.div>
  )
}

/**
 * Deleting takes two clicks: the first only swaps the button for Confirm and Cancel, and
 * `onDelete` runs on the second.
 */
function DeleteButton({ onDelete }: { onDelete: () => Promise<void> }) {
  const [state, setState] = useState<'idle' | 'asking' | 'deleting'>('idle')
  if (state === 'idle') {
    return (
      <Button kind="danger" size="small" icon={icons.remove} onClick={() => setState('asking')}>
        Delete
      </Button>
    )
  }
  // The column may outlive the deletion, so the first button is put back once `onDelete` resolves.
  const confirm = async () => {
    setState('deleting')
    await onDelete()
    setState('idle')
  }
  return (
    <div className="kanban-confirm">
      <Button kind="destroy" size="small" busy={state === 'deleting' && 'Deleting...'} onClick={() => void confirm()}>
        Confirm
      </Button>
      <Button size="small" onClick={() => setState('idle')}>
        Cancel
      </Button>
    </div>
  )
}
