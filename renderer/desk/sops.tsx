/*
 * Keeps written procedures per department or agent and lets the user add and edit them. The list
 * on the left sets `selected`; from it come the key into `sopMap` and the procedures on the right.
 * Two forms share `SopForm`: `added` holds the text of a new procedure and `editing` a copy of an
 * existing one, and neither reaches `sopMap` before `add` or `save`. Every way of opening one form
 * closes the other.
 */
import { useState } from 'react'
import { Button, Card, EmptyState, Field, icons, ListRow, ScrollArea, TextArea } from '../kit/index.ts'
import { type DepartmentView, getDepartmentDisplayName, useTarvioAgents } from '../org/index.ts'
import { useDepartmentStore } from '../stores.ts'
import './desk.css'

/**
 * The kind belongs to the identity: the same id may stand for a department and for an agent.
 */
type Selection = { kind: 'department' | 'agent'; id: string }
type Sop = { id: string; title: string; content: string }
/**
 * A `Sop` has these fields too, so one being edited can go to `SopForm` as it is.
 */
type Draft = { title: string; content: string }

const EMPTY: Draft = { title: '', content: '' }
const PREVIEW_LINES = 3

/** Procedures for a department or an agent, for as long as the page is open. */
export function SOPs() {
  const { agents } = useTarvioAgents()
  const departments = useDepartmentStore((state) => state.departments)
  // Several departments may be open at once, while only one thing is selected.
  const [openIds, setOpenIds] = useState<ReadonlySet<string>>(new Set())
  const [selected, setSelected] = useState<Selection | null>(null)
  // Keyed by kind and id, such as `agent:7`. An entry appears with the first procedure added.
  const [sopMap, setSopMap] = useState<Record<string, Sop[]>>({})
  const [editing, setEditing] = useState<Sop | null>(null)
  const [isAdding, setAdding] = useState(false)
  const [added, setAdded] = useState(EMPTY)

  // The kind in front keeps `department:7` and `agent:7` apart. Without a selection the key is
  // `null`, and `add` and `save` do nothing.
  const key = selected && `${selected.kind}:${selected.id}`
  // Nothing selected and nothing written yet both give an empty list, so the code below needs no
  // check.
  const sops = (key && sopMap[key]) || []
  // An edit belongs to the old selection and is dropped; saved under the new key it would match no
  // procedure. The text in `added` stays and can be added to the next selection.
  const select = (selection: Selection) => {
    setSelected(selection)
    setEditing(null)
    setAdding(false)
  }
  const toggle = (id: string) => {
    // Both ways build a new set, because React takes the same object for no change.
    setOpenIds(openIds.has(id) ? new Set([...openIds].filter((open) => open !== id)) : new Set([...openIds, id]))
    // Closing a department selects it as well, so a selected agent inside gives way to it.
    select({ kind: 'department', id })
  }
  const add = () => {
    if (!key || !added.title.trim()) return
    // The trimmed title comes after the spread and so replaces the typed one: " Refunds " is
    // stored as "Refunds". The content is kept exactly as written.
    setSopMap({ ...sopMap, [key]: [...sops, { ...added, id: `s${Date.now()}`, title: added.title.trim() }] })
    setAdded(EMPTY)
    setAdding(false)
  }
  const save = () => {
    if (!key || !editing) return
    // The edited copy takes the place of the procedure with its id, so the order stays.
    setSopMap({ ...sopMap, [key]: sops.map((sop) => (sop.id === editing.id ? editing : sop)) })
    setEditing(null)
  }

  const row = (department: DepartmentView) => {
    const { id, agentIds } = department
    // Stopped and failed agents are left out. The rest stand in the order of `agents`, not of
    // `agentIds`.
    const members = agents.filter(
      ({ id: agentId, status }) => agentIds.includes(agentId) && status !== 'stopped' && status !== 'failed',
    )
    const isOpen = openIds.has(id)
    return (
      <div key={id}>
        <ListRow
          picture={isOpen ? <icons.opened size={10} /> : <icons.closed size={10} />}
          title={getDepartmentDisplayName(department)}
          selected={selected?.kind === 'department' && selected.id === id}
          onOpen={() => toggle(id)}
        />
        {isOpen && (
          <div className="desk-members">
            {members.map((agent) => (
              <ListRow
                key={agent.id}
                title={agent.name}
                selected={selected?.kind === 'agent' && selected.id === agent.id}
                onOpen={() => select({ kind: 'agent', id: agent.id })}
              />
            ))}
          </div>
        )}
      </div>
    )
  }
  // Worked out even with nothing selected, hence `selected?.id`, though the heading shows only
  // with a selection. The search goes through all agents, so one that stops while selected keeps
  // its name; one that is gone is called "Agent".
  const name =
    selected?.kind === 'agent'
      ? (agents.find(({ id }) => id === selected.id)?.name ?? 'Agent')
      : getDepartmentDisplayName(departments.find(({ id }) => id === selected?.id))
  return (
    <div className="desk">
      <ScrollArea className="desk-list">
        <h3>Divisions</h3>
        {departments.length === 0 && <p>No divisions</p>}
        {departments.map(row)}
      </ScrollArea>
      {!selected ? (
        <EmptyState icon={icons.textFile} title="Select a division or agent to manage SOPs" />
      ) : (
        <ScrollArea className="desk-content">
          <header>
            <h2>SOPs for {name}</h2>
            <Button
              kind={isAdding ? 'secondary' : 'accent'}
              icon={isAdding ? icons.close : icons.add}
              onClick={() => {
                // Closes an open edit without saving it, so the two forms never stand together.
                setAdding(!isAdding)
                setEditing(null)
              }}
            >
              {isAdding ? 'Cancel' : 'Add SOP'}
            </Button>
          </header>
          {isAdding && (
            <SopForm draft={added} rows={6} onChange={setAdded}>
              <Button kind="accent" disabled={!added.title.trim()} onClick={add}>
                Add SOP
              </Button>
            </SopForm>
          )}
          {editing ? (
            <SopForm draft={editing} rows={10} onChange={(draft) => setEditing({ ...editing, ...draft })}>
              <Button kind="primary" onClick={save}>
                Save
              </Button>
              <Button onClick={() => setEditing(null)}>Cancel</Button>
            </SopForm>
          ) : (
            sops.map((sop) => (
              <Card key={sop.id}>
                <header>
                  <b>{sop.title}</b>
                  <Button
                    size="small"
                    icon={icons.edit}
                    onClick={() => {
                      // The form gets the stored object, but each change makes a copy, so Cancel
                      // leaves the procedure as it was.
                      setEditing(sop)
                      setAdding(false)
                    }}
                  >
                    Edit
                  </Button>
                </header>
                <p>{sop.content.split('\n').filter(Boolean).slice(0, PREVIEW_LINES).join(' ')}</p>
              </Card>
            ))
          )}
          {sops.length === 0 && !isAdding && <EmptyState icon={icons.textFile} title="No SOPs defined yet" />}
        </ScrollArea>
      )}
    </div>
  )
}

type SopFormProps = { draft: Draft; rows: number; onChange: (draft: Draft) => void; children: React.ReactNode }

/**
 * Holds nothing itself: each keystroke hands a whole draft up, with the other field unchanged.
 * That draft has no id, which is why an edit is spread over the procedure and doesn't replace it.
 */
function SopForm({ draft: { title, content }, rows, onChange, children }: SopFormProps) {
  return (
    <div className="desk-form">
      <Field
        label="Title"
        placeholder="SOP title"
        value={title}
        onChange={(event) => onChange({ title: event.target.value, content })}
      />
      <TextArea
        label="Content"
        rows={rows}
        placeholder="Write SOP content (Markdown supported)..."
        value={content}
        onChange={(event) => onChange({ title, content: event.target.value })}
      />
      <div>{children}</div>
    </div>
  )
}
