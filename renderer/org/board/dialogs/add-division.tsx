/*
 * Asks for a name and creates a division with it through the department store. The Create button
 * sits in the footer, outside the form, and is tied to it by the form's id, so a click and Enter
 * both arrive at the same submit handler. The request hook supplies the busy state and the error
 * shown below the field.
 */
import { type FormEvent, useState } from 'react'
import { Button, Field, Modal, Note, useRequest } from '../../../kit/index.ts'
import { useDepartmentStore } from '../../../stores.ts'

export function AddDivisionDialog({ onClose }: { onClose: () => void }) {
  const [name, setName] = useState('')
  const { busy, error, run } = useRequest('Could not create division')
  const submit = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault()
    if (!name.trim()) return
    // The name is sent without the spaces around it, and the division starts with no lead.
    void run(() => useDepartmentStore.getState().createDivision(name.trim(), { leadId: null }), onClose)
  }
  return (
    <Modal
      width={380}
      backdrop="dim"
      title="Add division"
      onClose={onClose}
      onEscape={onClose}
      onBackdropClick={onClose}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button kind="primary" type="submit" form="add-division" disabled={!name.trim()} busy={busy && 'Creating…'}>
            Create
          </Button>
        </>
      }
    >
      <form id="add-division" onSubmit={submit}>
        <Field
          label="Division name"
          placeholder="Research"
          hint="Reports directly to Owner."
          value={name}
          readOnly={busy} // and not disabled, or the focus would be gone when the name is refused
          autoFocus
          onChange={(event) => setName(event.target.value)}
        />
        {error && <Note tone="warn">{error}</Note>}
      </form>
    </Modal>
  )
}
