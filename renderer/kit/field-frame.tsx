import { type ReactNode, useId } from 'react'
import './field-frame.css'

export type FieldFrameProps = {
  /** The caption above the field. */
  label: string
  hint?: ReactNode
  error?: string | null | undefined
}

type Described = { id: string; 'aria-describedby': string; 'aria-invalid': boolean }

/** The caption above a field and the hint or error below it. */
export function FieldFrame(props: FieldFrameProps & { children: (described: Described) => ReactNode }) {
  const { label, hint, error, children } = props
  const id = useId()
  const noteId = useId()
  return (
    <div className="kit-field">
      <label className="kit-field-caption" htmlFor={id}>
        {label}
      </label>
      {children({ id, 'aria-describedby': noteId, 'aria-invalid': Boolean(error) })}
      <div id={noteId} className="kit-field-note" aria-live="polite" role={error ? 'alert' : undefined}>
        {error || hint}
      </div>
    </div>
  )
}
