import type { FormEvent, KeyboardEvent } from 'react'
import { Button, Field, IconButton, icons } from '../kit/index.ts'
import './name-form.css'

type NameFormProps = {
  label: string
  placeholder?: string
  text: string
  onChange: (text: string) => void
  onSubmit: () => void
  onCancel: () => void
  /** What the button says. */
  submit: string
  busy: string | false
  error?: string
  /** A cross in place of the word. */
  cross?: boolean
}

/** A name in one field, in the place of what it belongs to. Enter takes it, Escape leaves it. */
export function NameForm(props: NameFormProps) {
  const { label, placeholder, text, onChange, onSubmit, onCancel, submit, busy, error, cross = false } = props
  const isReady = text.trim() !== '' && !busy
  const submitForm = (event: FormEvent) => {
    event.preventDefault()
    if (isReady) onSubmit()
  }
  return (
    <form className="name-form" onSubmit={submitForm} onKeyDown={(event) => leaveWithEscape(event, onCancel)}>
      <Field
        label={label}
        placeholder={placeholder}
        value={text}
        error={error}
        autoFocus
        onChange={(event) => onChange(event.target.value)}
      />
      <div className="name-form-actions">
        <Button kind="primary" size="small" type="submit" disabled={!isReady} busy={busy}>
          {submit}
        </Button>
        {cross ? (
          <IconButton place="row" icon={icons.close} label="Cancel" onClick={onCancel} />
        ) : (
          <Button size="small" onClick={onCancel}>
            Cancel
          </Button>
        )}
      </div>
    </form>
  )
}

/** The menu around the form stays open. */
export function leaveWithEscape(event: KeyboardEvent, onCancel: () => void) {
  if (event.key !== 'Escape' || event.nativeEvent.isComposing) return
  event.preventDefault()
  onCancel()
}
