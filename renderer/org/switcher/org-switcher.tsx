/*
 * Shows the active organisation on a button and lists all of them in a popover, where each row is
 * a list entry, a rename form or a delete form. The organisations and the actions on them come
 * from the department store; which form is open and what is typed there is local state. A single
 * `rowForm` serves all rows, so opening a form in one row closes that in another. The form for a
 * new organisation stands in the footer and has its own state.
 */
import { useEffect, useState } from 'react'
import type { OrgRecord } from '../../../window-bridge/organisation.ts'
import { Button, IconButton, icons, ListRow, PickerButton, Popover, usePopUp, useRequest } from '../../kit/index.ts'
import { useDepartmentStore } from '../../stores.ts'
import { NameForm } from '../name-form.tsx'
import { DeleteForm } from './delete-form.tsx'
import './org-switcher.css'

/** What the user is doing to an organisation in the list. It stays when the menu closes. */
type RowForm = { kind: 'rename' | 'delete'; orgId: string; text: string }

/** The organisation that every page of the dashboard shows; its menu switches to others, and makes, renames and deletes them. */
export function OrgSwitcher() {
  const orgs = useDepartmentStore((state) => state.orgs)
  const activeOrgId = useDepartmentStore((state) => state.activeOrgId)
  // Read without subscribing, since these are actions and not values to show.
  const { refreshOrgs, setActiveOrgId, createOrg, renameOrg, deleteOrg } = useDepartmentStore.getState()
  const { trigger, popUp } = usePopUp('dialog')
  // Null means that the form is closed; '' is an open form with nothing typed yet.
  const [newName, setNewName] = useState<string | null>(null)
  const [rowForm, setRowForm] = useState<RowForm | null>(null)
  // One request for each action, so that progress and error appear at the form they belong to.
  const creation = useRequest('Failed to create org')
  const renaming = useRequest('Failed to rename org')
  const deletion = useRequest('Failed to delete org')
  const hasNone = orgs.length === 0
  // Runs on mounting with an empty list and again whenever the list becomes empty, not on each
  // render.
  useEffect(() => {
    if (hasNone) void refreshOrgs()
  }, [hasNone, refreshOrgs])

  const clearErrors = () => {
    for (const request of [creation, renaming, deletion]) request.clearError()
  }
  const leaveCreation = () => {
    setNewName(null)
    clearErrors()
  }
  // Drops the unfinished new name but leaves `rowForm`, so a half-typed rename is there again at
  // the next opening.
  const close = () => {
    popUp.onClose()
    leaveCreation()
  }
  const toggle = () => {
    // `open` still has the value from before the click, so this refreshes on opening and not on
    // closing.
    if (!popUp.open) void refreshOrgs()
    trigger.onClick()
    leaveCreation()
  }
  // Serves opening, typing and leaving alike; in each case an error from the last try no longer
  // fits and goes.
  const openForm = (form: RowForm | null) => {
    setRowForm(form)
    clearErrors()
  }

  const row = (org: OrgRecord) => {
    const { id, name } = org
    const form = rowForm?.orgId === id ? rowForm : null
    // `form` is set whenever this runs, as just the two forms below receive it, and they are
    // rendered for a form of this row.
    const change = (text: string) => openForm({ ...form!, text })
    const cancel = () => openForm(null)
    if (form?.kind === 'rename') {
      const save = () => renaming.run(() => renameOrg(id, form.text.trim()), cancel)
      return (
        <NameForm
          key={id}
          label="Name"
          text={form.text}
          onChange={change}
          onSubmit={() => void save()}
          onCancel={cancel}
          submit="Save"
          busy={renaming.busy && 'Saving…'}
          error={renaming.error}
        />
      )
    }
    if (form?.kind === 'delete') {
      // Closing alone would keep `rowForm`, which would then point to an organisation that is
      // gone.
      const done = () => {
        cancel()
        close()
      }
      return (
        <DeleteForm
          key={id}
          name={name}
          text={form.text}
          onChange={change}
          onConfirm={() => void deletion.run(() => deleteOrg(id), done)}
          onCancel={cancel}
          busy={deletion.busy}
          error={deletion.error}
        />
      )
    }
    const isActive = id === activeOrgId
    // Choosing the active organisation merely closes the menu.
    const choose = () => {
      close()
      if (!isActive) void setActiveOrgId(id)
    }
    const rename = () => openForm({ kind: 'rename', orgId: id, text: name })
    // Starts empty, so the word has to be typed anew each time, whereas a rename starts from the
    // current name.
    const askToDelete = () => openForm({ kind: 'delete', orgId: id, text: '' })
    // The default organisation and the last one left get no Delete button.
    return (
      <ListRow
        key={id}
        title={name}
        selected={isActive}
        trailing={isActive && <icons.check size={12} weight="bold" />}
        actions={
          <>
            <IconButton place="row" icon={icons.edit} label="Rename" onClick={rename} />
            {!org.isDefault && orgs.length > 1 && (
              <IconButton place="row" icon={icons.remove} label="Delete" tone="danger" onClick={askToDelete} />
            )}
          </>
        }
        onOpen={choose}
      />
    )
  }

  // `onClick` and `onClose` stand after the spreads and replace the handlers in them. That is why
  // `toggle` and `close` call the originals themselves; without those calls the popover would not
  // react.
  return (
    <>
      <PickerButton
        {...trigger}
        onClick={toggle}
        title="Switch organization"
        label={orgs.find(({ id }) => id === activeOrgId)?.name ?? (hasNone ? 'Loading…' : 'Select org')}
      />
      <Popover
        {...popUp}
        onClose={close}
        label="Organizations"
        heading="Organizations"
        width={260}
        place={{ side: 'below', align: 'start', gap: 6 }}
        footer={
          newName === null ? (
            <div className="org-add">
              <Button kind="text" icon={icons.add} onClick={() => setNewName('')}>
                New organization
              </Button>
            </div>
          ) : (
            <NameForm
              label="New organization"
              placeholder="Organization name…"
              text={newName}
              onChange={(text) => {
                // Does not go through `openForm`, so typing a new name leaves a form open in a row
                // as it is.
                setNewName(text)
                creation.clearError()
              }}
              onSubmit={() => void creation.run(() => createOrg(newName.trim()), close)}
              onCancel={leaveCreation}
              submit="Create org"
              busy={creation.busy && 'Creating…'}
              error={creation.error}
              cross
            />
          )
        }
      >
        {hasNone ? <p className="org-none">No organizations yet</p> : orgs.map(row)}
      </Popover>
    </>
  )
}
