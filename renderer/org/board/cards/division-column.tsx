import { type KeyboardEvent, memo, useState } from 'react'
import type { DivisionRender } from '../board-model.ts'
import type { BoardActions } from '../use-board-actions.ts'
import { DepartmentCell } from './department-cell.tsx'
import { SeatCard } from './seat-card.tsx'

export const DivisionColumn = memo(function DivisionColumn(props: { division: DivisionRender; actions: BoardActions }) {
  const { division, actions } = props
  const { divisionId, displayName, node, depts } = division
  return (
    <div
      className="board-division"
      data-drop-target-kind="division"
      data-drop-target-payload={JSON.stringify({ divisionId })}
    >
      <SeatCard
        node={node}
        onAssignManager={() => actions.pickManager('division', divisionId, `Assign ${displayName} chief`)}
        onRename={(name) => actions.renameDivision(divisionId, name)}
        onDelete={() => actions.askToDeleteDivision(division)}
      />
      {depts.map((dept) => (
        <DepartmentCell key={dept.departmentId} dept={dept} divisionName={displayName} actions={actions} />
      ))}
      <AddDepartment onAdd={(name) => actions.addDepartment(name, divisionId)} />
    </div>
  )
})

function AddDepartment({ onAdd }: { onAdd: (name: string) => Promise<void> }) {
  const [state, setState] = useState<'closed' | 'naming' | 'adding'>('closed')
  const commit = async (text: string) => {
    if (state !== 'naming') return
    const name = text.trim()
    setState(name ? 'adding' : 'closed')
    if (name) await onAdd(name).finally(() => setState('closed'))
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    if (event.key === 'Enter' && !event.nativeEvent.isComposing) void commit(event.currentTarget.value)
    if (event.key !== 'Escape') return
    event.preventDefault()
    setState('closed')
  }
  if (state === 'closed') {
    return (
      <button
        type="button"
        className="board-add"
        aria-label="Add department"
        title="Add department"
        onClick={() => setState('naming')}
      >
        + Add department
      </button>
    )
  }
  return (
    <input
      className="board-tag-field"
      placeholder="Department name"
      aria-label="New department name"
      disabled={state === 'adding'}
      // biome-ignore lint/a11y/noAutofocus: it takes the place of the button that was pressed.
      autoFocus
      onBlur={(event) => void commit(event.target.value)}
      onKeyDown={onKeyDown}
    />
  )
}
