/*
 * Asks for a typed word before it passes a deletion on to its caller. It keeps no state: the text,
 * the progress and the error come in as props, and each keystroke goes out through `onChange`. One
 * condition, worked out on each render, governs the button, the submit handler and the
 * `data-confirmed` attribute.
 */
import type { FormEvent } from 'react'
import { Button, Field } from '../../kit/index.ts'
import { leaveWithEscape } from '../name-form.tsx'

type DeleteFormProps = {
  name: string
  text: string
  onChange: (text: string) => void
  onConfirm: () => void
  onCancel: () => void
  busy: boolean
  error: string
}

/** A whole organisation goes only when the user has written the word. */
export function DeleteForm({ name, text, onChange, onConfirm, onCancel, busy, error }: DeleteFormProps) {
  // Spaces around the word are forgiven, its case is not: ' DELETE ' passes, 'delete' does not.
  // While a deletion runs the form is unconfirmed again, which prevents a second one.
  const isConfirmed = text.trim() === 'DELETE' && !busy
  const confirm = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    if (isConfirmed) onConfirm()
  }
  return (
    <form
      className="name-form org-delete"
      onSubmit={confirm}
      onKeyDown={(event) => leaveWithEscape(event, onCancel)}
      data-confirmed={isConfirmed}
    >
      <h3>{`Delete "${name}"?`}</h3>
      <p>
        This permanently deletes every agent, division, department, channel, and chat in this organization. Cannot be
        undone.
      </p>
      <p>
        Type <strong>DELETE</strong> to confirm:
      </p>
      <Field
        label="Confirmation"
        placeholder="DELETE"
        value={text}
        error={error}
        spellCheck={false}
        autoFocus
        onChange={(event) => onChange(event.target.value)}
      />
      <div className="name-form-actions">
        <Button kind="destroy" size="small" type="submit" disabled={!isConfirmed} busy={busy && 'Deleting…'}>
          Delete everything
        </Button>
        <Button size="small" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </form>
  )
}
