import { useState, type WheelEvent } from 'react'
import './field-frame.css'

type NumberFieldProps = {
  /** The accessible name: words stand around it in a `FieldGroup`. */
  label: string
  value: number
  min: number
  max: number
  /** Always a whole number in the range; the lowest for what is none. */
  onChange: (value: number) => void
}

/** Keeps what is typed until it is left, or nobody could replace a 5 by a 30. */
export function NumberField({ label, value, min, max, onChange }: NumberFieldProps) {
  const [typed, setTyped] = useState<string | null>(null)
  const type = (text: string) => {
    setTyped(text)
    onChange(Math.min(max, Math.max(min, Math.round(Number(text) || 0))))
  }
  return (
    <input
      className="kit-input kit-number"
      type="number"
      aria-label={label}
      min={min}
      max={max}
      value={typed ?? value}
      onChange={(event) => type(event.target.value)}
      onBlur={() => setTyped(null)}
      onWheel={keepNumber}
    />
  )
}

/** Whoever only scrolls on would change the number of a field that has the focus. It gets that back for what is typed next. */
function keepNumber({ currentTarget: field }: WheelEvent<HTMLInputElement>) {
  if (document.activeElement !== field) return
  field.blur()
  requestAnimationFrame(() => document.activeElement === document.body && field.focus({ preventScroll: true }))
}
