/*
 * Lays out one department as a drop area for workers, between the manager's seat above and the
 * button that adds a worker below. Requests go out through the actions with the department's id,
 * while the drag store tells it whether a dragged card is over it. The list is marked as the end
 * of the workers, and the cards inside carry markers of their own with their index.
 */
import { memo } from 'react'
import { useBoardDrag } from '../../../stores.ts'
import type { DeptRender } from '../board-model.ts'
import { markTarget } from '../drag/drop-target.ts'
import type { BoardActions } from '../use-board-actions.ts'
import { SeatCard } from './seat-card.tsx'
import { WorkerCard } from './worker-card.tsx'

/**
 * The cell is memoised, so a new object for the department or the actions draws it again even when
 * the contents are equal.
 */
type DepartmentCellProps = { dept: DeptRender; divisionName: string; actions: BoardActions }

/** A department: its manager's seat, and the workers below. */
export const DepartmentCell = memo(function DepartmentCell({ dept, divisionName, actions }: DepartmentCellProps) {
  const { departmentId: deptId, displayName, node, workers } = dept
  // The selector gives a boolean, so a drag that moves between departments redraws the cell it
  // leaves and the one it enters, not the others.
  const isOver = useBoardDrag((state) => state.overDeptId === deptId)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a layout of its own.
    <div className="board-department" role="group" aria-label={displayName} data-dept-id={deptId}>
      <SeatCard
        node={node}
        onAssignManager={() =>
          actions.pickManager('department', deptId, `Assign ${divisionName} / ${displayName} manager`)
        }
        onRename={(name) => actions.renameDepartment(deptId, name)}
        onDelete={() => actions.askToDeleteDepartment(dept)}
      />
      <div
        className="board-workers"
        data-over={isOver}
        data-empty={workers.length === 0}
        {...markTarget({ kind: 'worker-list-end', deptId })}
      >
        {workers.map(({ id, agent }, index) => (
          <WorkerCard key={id} agent={agent} deptId={deptId} index={index} />
        ))}
      </div>
      <button
        type="button"
        className="board-add"
        aria-label="Add worker"
        title="Add worker"
        onClick={() => actions.pickWorker(deptId, `Add worker to ${displayName}`)}
      >
        + Add worker
      </button>
    </div>
  )
})
