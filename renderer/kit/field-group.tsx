import { type ReactNode, useId } from 'react'
import './field-frame.css'

/** Several small controls under one caption, with words between them. */
export function FieldGroup({ label, children }: { label: string; children: ReactNode }) {
  const id = useId()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out like the other fields.
    <div className="kit-field" role="group" aria-labelledby={id}>
      <span id={id} className="kit-field-caption">
        {label}
      </span>
      <div className="kit-field-row">{children}</div>
    </div>
  )
}
