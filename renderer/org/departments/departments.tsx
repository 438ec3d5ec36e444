/*
 * Shows the selected division as a board on which agents and departments can be dragged, added and
 * removed. The chart comes from the department store and the agents from a hook of their own, so
 * changes that affect who works where are followed by a reload of the agents. Drops go through the
 * functions that change the board first and ask afterwards; the forms for new units share one
 * submit step. Failures of drops and forms end up in the same short message at the bottom.
 */
import { useEffect, useState } from 'react'
import { errorMessage } from '../../../window-bridge/result.ts'
import { BriefToast, Button, EmptyState, icons, Loading, Toasts } from '../../kit/index.ts'
import { useDepartmentStore } from '../../stores.ts'
import { counted } from '../counted.ts'
import { type DepartmentView, useTarvioAgents } from '../index.ts'
import { NameForm } from '../name-form.tsx'
import { useBriefError } from '../use-brief-error.ts'
import { AddAgentsModal } from './add-agents-modal.tsx'
import { dropAgent, dropDepartment } from './commit-drops.ts'
import { DivisionPicker } from './division-picker.tsx'
import { AgentGhost, DepartmentGhost } from './drag-ghosts.tsx'
import { KanbanColumn } from './kanban-column.tsx'
import { currentAgents, visibleDepartments } from './shown.ts'
import { type Dropped, useKanbanDrag } from './use-kanban-drag.ts'
import './departments.css'

/**
 * The text and state of an open form. Where it is kept, null means that the form is closed and its
 * button is shown instead.
 */
type NewUnit = { text: string; busy: boolean }

/** One division of the organisation: a column for each department, a card for each agent. */
export function Departments() {
  const { agents: all, loading, refresh: refreshAgents } = useTarvioAgents()
  // Called without a selector, so the page renders anew on each change of the store.
  const { departments: ofAll, divisions, selectedDivisionId } = useDepartmentStore()
  // Within its own division, the first department is the place of those who have none.
  const departments = ofAll.map(({ divisionName: _, ...department }): DepartmentView => department)
  // Used for the actions, which stay the same for the life of the store. The lists in it are those
  // of this render and must not be read after a wait.
  const store = useDepartmentStore.getState()
  const [newUnit, setNewUnit] = useState<NewUnit | null>(null)
  const [newDivision, setNewDivision] = useState<NewUnit | null>(null)
  // Holds the id and not the department, so that the dialog gets the current members after each
  // change.
  const [addingToId, setAddingToId] = useState<string | null>(null)
  const { error, tell } = useBriefError()
  useEffect(() => {
    const { refreshOrgs, refresh } = useDepartmentStore.getState()
    // The order matters: refreshOrgs settles which organisation is active, and refresh then reads
    // the chart for it and puts the selection right.
    void refreshOrgs().then(refresh)
  }, [])

  const agents = currentAgents(all)
  const shown = visibleDepartments(departments, selectedDivisionId, agents)
  // A text that changes only when the shown departments, their order, their members or the agents
  // change. Being a text, it compares by value, although the arrays behind it are made anew on
  // each render.
  const arrangement = JSON.stringify([shown.map(({ id, agentIds }) => [id, agentIds]), agents.map(({ id }) => id)])
  const division = divisions.find(({ id }) => id === selectedDivisionId)
  // Both drops resolve to a sentence or null, so only a failure is told.
  const drop = async ({ kind, id, overId }: Dropped) => {
    const failure =
      kind === 'agent'
        ? await dropAgent(useDepartmentStore, agents, id, overId)
        : await dropDepartment(useDepartmentStore, id, overId, refreshAgents)
    if (failure) tell(failure)
  }
  const { drag, startDrag } = useKanbanDrag((dropped) => void drop(dropped))
  // Must stay below all the hooks, because React needs them to run in the same order on each
  // render.
  if (loading) return <Loading text="Loading..." />

  // Without a selected division the same form makes a division, as a department would have nowhere
  // to go.
  const unit = division ? 'department' : 'division'
  /** null when it was made, else why not. */
  const createUnit = async (name: string): Promise<string | null> => {
    // A refusal is thrown by addDepartment and caught in submit. The message here is for the other
    // case, in which the call went through but the new department can't be found in the chart.
    if (division) return (await store.addDepartment(name, division.id)) ? null : "Couldn't add department"
    return createDivision(name)
  }
  const createDivision = async (name: string): Promise<string | null> => {
    const answer = await store.createDivision(name)
    return answer.success ? null : answer.error || "Couldn't create division"
  }
  // Shared by both forms. The form is locked during the call, closed on success, and opened again
  // with its text on failure, so that the user need not type the name again.
  const submit = async (form: NewUnit, setForm: (form: NewUnit | null) => void, creation: Creation) => {
    const name = form.text.trim()
    // A blank name does nothing, and a second submit during the call does not create the unit
    // twice.
    if (!name || form.busy) return
    setForm({ ...form, busy: true })
    let failure: string | null
    try {
      failure = await creation.create(name)
      if (!failure) await refreshAgents()
    } catch (thrown) {
      console.error(`[Departments] ${creation.name} threw:`, thrown)
      // An error without a message still needs a sentence for the user, which the fallback gives.
      failure = errorMessage(thrown) || creation.fallback
    }
    // Uses the form as it was submitted, with the untrimmed text that the user typed.
    setForm(failure ? { ...form, busy: false } : null)
    if (failure) tell(failure)
  }
  // The form can be submitted only while it is shown, and it is shown only when newUnit is set, so
  // the assertion holds.
  const create = () =>
    submit(newUnit!, setNewUnit, { name: 'handleCreate', create: createUnit, fallback: "Couldn't create" })
  const addDivision = () =>
    submit(newDivision!, setNewDivision, {
      name: 'handleCreateDivision',
      create: createDivision,
      fallback: "Couldn't create division",
    })
  const openForm = () => setNewUnit({ text: '', busy: false })
  const deleteDepartment = async (departmentId: string) => {
    await store.removeDepartment(departmentId)
    // The agents are read again after the department is gone, since the cards are drawn from them.
    await refreshAgents()
  }

  // Looked up anew on each render: if the department disappears, the dialog goes with it.
  const addingTo = departments.find(({ id }) => id === addingToId)
  const assign = async (department: DepartmentView, agentIds: string[]) => {
    // One after the other and not all together, so that the requests go out in the order in which
    // the agents were ticked.
    for (const agentId of agentIds) await store.assignAgent(department.id, agentId)
    await refreshAgents()
  }
  // Undefined when nothing is dragged or the agent has gone meanwhile; then no ghost is drawn.
  const dragged = drag?.kind === 'agent' ? agents.find(({ id }) => id === drag.id) : undefined
  const draggedDepartment = drag?.kind === 'department' ? departments.find(({ id }) => id === drag.id) : undefined

  return (
    <div className="departments">
      <header>
        <h2>{division?.name ?? 'Divisions'}</h2>
        <span>
          {agents.length} agents · {counted(shown.length, 'department')} · {counted(divisions.length, 'division')}
        </span>
      </header>
      <DivisionPicker
        divisions={divisions}
        selectedId={selectedDivisionId}
        dropTargetId={drag?.kind === 'department' ? drag.overId : null}
        draggedFromId={draggedDepartment?.divisionId ?? null}
        onSelect={store.setSelectedDivisionId}
      >
        {newDivision ? (
          <NameForm
            label="New division"
            placeholder="Division name…"
            text={newDivision.text}
            onChange={(text) => setNewDivision({ ...newDivision, text })}
            onSubmit={() => void addDivision()}
            onCancel={() => setNewDivision(null)}
            submit="Add"
            busy={newDivision.busy && 'Adding…'}
            cross
          />
        ) : (
          <Button kind="text" icon={icons.add} onClick={() => setNewDivision({ text: '', busy: false })}>
            New division
          </Button>
        )}
      </DivisionPicker>
      <div className="departments-board">
        {shown.map((department) => (
          <KanbanColumn
            key={department.id}
            department={department}
            agents={agents.filter(({ id }) => department.agentIds.includes(id))}
            drag={drag}
            arrangement={arrangement}
            onDragStart={startDrag}
            onAddAgents={setAddingToId}
            onDelete={deleteDepartment}
          />
        ))}
        {newUnit ? (
          <div className="departments-new">
            <NameForm
              label={`New ${unit}`}
              placeholder={division ? 'Department name…' : 'Division name…'}
              text={newUnit.text}
              onChange={(text) => setNewUnit({ ...newUnit, text })}
              onSubmit={() => void create()}
              onCancel={() => setNewUnit(null)}
              submit={`Add ${unit}`}
              busy={newUnit.busy && 'Adding…'}
              cross
            />
          </div>
        ) : shown.length > 0 ? (
          <div className="departments-new">
            <Button kind="text" icon={icons.add} onClick={openForm}>
              Add another {unit}
            </Button>
          </div>
        ) : (
          <EmptyState
            icon={icons.people}
            title={division ? `No departments in ${division.name} yet` : 'No divisions yet'}
            action={<Button onClick={openForm}>{division ? 'Add a department' : 'Create your first one'}</Button>}
          />
        )}
      </div>
      {dragged && <AgentGhost agent={dragged} at={drag!.from} />}
      {draggedDepartment && <DepartmentGhost department={draggedDepartment} at={drag!.from} />}
      {addingTo && (
        <AddAgentsModal
          department={addingTo}
          candidates={agents.filter(({ id }) => !addingTo.agentIds.includes(id))}
          onSave={(agentIds) => assign(addingTo, agentIds)}
          onClose={() => setAddingToId(null)}
        />
      )}
      <Toasts at="bottom-center">
        {error && (
          <BriefToast key={error.key} tone="error">
            {error.text}
          </BriefToast>
        )}
      </Toasts>
    </div>
  )
}

/**
 * What submit needs to know about a unit: the call that makes it, which gives null or the reason
 * for failing, a name for the log, and the sentence for errors that bring none.
 */
type Creation = { name: string; create: (name: string) => Promise<string | null>; fallback: string }
