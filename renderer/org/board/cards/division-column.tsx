/*
 * Draws a division as a column: the chief's seat, its departments, and a button that turns into a
 * field for naming a new department. The column passes the actions down and adds its own id to
 * them. The field goes from closed to naming to adding and back to closed, and the focus returns
 * to the button when the keyboard ended it.
 */
import { type KeyboardEvent, memo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { whenLeft } from '../../../kit/index.ts'
import type { DivisionRender } from '../board-model.ts'
import type { BoardActions } from '../use-board-actions.ts'
import { DepartmentCell } from './department-cell.tsx'
import { SeatCard } from './seat-card.tsx'

export const DivisionColumn = memo(function DivisionColumn(props: { division: DivisionRender; actions: BoardActions }) {
  const { division, actions } = props
  const { divisionId, displayName, node, depts } = division
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a layout of its own.
    <div
      className="board-division"
      role="group"
      aria-label={displayName}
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
  // While adding, the field stays in view but disabled, until the request has ended.
  const [state, setState] = useState<'closed' | 'naming' | 'adding'>('closed')
  const button = useRef<HTMLButtonElement>(null)
  const close = (byKey: boolean) => {
    // The button is not in the document while the field is shown. Without the flush its ref would
    // still be null on the next line.
    flushSync(() => setState('closed'))
    // The focus falls to the body when the focused field goes. If the user has moved on to
    // something else during the request, it stays there.
    if (byKey && document.activeElement === document.body) button.current?.focus()
  }
  const commit = async (text: string, byKey: boolean) => {
    // A blur or key that comes while the department is being added must not send the name a second
    // time.
    if (state !== 'naming') return
    const name = text.trim()
    // A blank name closes the field and adds nothing. Escape relies on this too, as it commits an
    // empty text.
    if (!name) return close(byKey)
    setState('adding')
    // The field closes whether the request succeeds or fails.
    await onAdd(name).finally(() => close(byKey))
  }
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation()
    // An Enter that ends the composition of a character, as in Japanese input, belongs to the
    // input method and must not commit.
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault() // or Enter would go on to press the button that gets the focus
    void commit(event.key === 'Enter' ? event.currentTarget.value : '', true)
  }
  if (state === 'closed') {
    return (
      <button
        ref={button}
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
      onBlur={whenLeft((event) => void commit(event.target.value, false))}
      onKeyDown={onKeyDown}
    />
  )
}
