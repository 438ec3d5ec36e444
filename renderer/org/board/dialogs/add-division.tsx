import { type FormEvent, useState } from 'react'
import { Button, Field, Modal, Note } from '../../../kit/index.ts'
import { useDepartmentStore } from '../../../stores.ts'

export function AddDivisionDialog({ onClose }: { onClose: () => void }) {
  const [name, setName] = useState('')
  const [isBusy, setIsBusy] = useState(false)
  const [error, setError] = useState('')
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (!name.trim() || isBusy) return
    setIsBusy(true)
    setError('')
    const answer = await useDepartmentStore.getState().createDivision(name.trim(), { leadId: null })
    setIsBusy(false)
    if (answer.success) onClose()
    else setError(answer.error || 'Could not create division')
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
          <Button disabled={isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button kind="primary" type="submit" form="add-division" disabled={!name.trim()} busy={isBusy && 'Creating…'}>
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
          disabled={isBusy}
          autoFocus
          onChange={(event) => setName(event.target.value)}
        />
        {error && <Note tone="warn">{error}</Note>}
      </form>
    </Modal>
  )
}
