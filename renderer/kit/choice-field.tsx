/*
 * Shows choices as radio buttons inside a `FieldFrame`, which hands down the id and the ARIA
 * attributes for the group. The caller keeps the value: a click only reports through `onChange`.
 */
import { useId } from 'react'
import { FieldFrame, type FieldFrameProps } from './field-frame.tsx'
import './choice-field.css'

type ChoiceFieldProps<Value extends string> = FieldFrameProps & {
  /**
   * Each `value` is also the React key, so no two may be equal.
   */
  choices: readonly { value: Value; label: string }[]
  value: Value
  onChange: (value: Value) => void
}

/** A few choices side by side, of which one holds. For more of them there is `SelectField`. */
export function ChoiceField<Value extends string>(props: ChoiceFieldProps<Value>) {
  const { label, hint, error, choices, value: chosen, onChange } = props
  // Radio buttons exclude each other by name, so two fields must not share one.
  const group = useId()
  return (
    <FieldFrame label={label} hint={hint} error={error}>
      {(described) => (
        <div className="kit-choice" role="radiogroup" aria-label={label} {...described}>
          {choices.map(({ value, label }) => (
            <label key={value}>
              <input type="radio" name={group} checked={value === chosen} onChange={() => onChange(value)} />
              {label}
            </label>
          ))}
        </div>
      )}
    </FieldFrame>
  )
}
