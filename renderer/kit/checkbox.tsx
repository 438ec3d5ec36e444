import type { ComponentPropsWithRef, KeyboardEvent, ReactNode } from 'react'
import './checkbox.css'

type CheckboxProps = Omit<ComponentPropsWithRef<'input'>, 'type' | 'onChange' | 'size'> & {
  checked: boolean
  onChange: (checked: boolean) => void
  /** Without a visible one, give an `aria-label`. */
  label?: ReactNode
  /** Round in lists of people and agents. */
  shape?: 'square' | 'round'
}

export function Checkbox({ onChange, label, shape = 'square', ...rest }: CheckboxProps) {
  return (
    <label className="kit-checkbox" data-shape={shape}>
      <input type="checkbox" onKeyDown={tickWithEnter} onChange={(event) => onChange(event.target.checked)} {...rest} />
      {label}
    </label>
  )
}

/** In a form, Enter would complete the whole of it, while the user is still choosing. */
function tickWithEnter(event: KeyboardEvent<HTMLInputElement>) {
  if (event.key !== 'Enter') return
  event.preventDefault()
  if (!event.repeat) event.currentTarget.click()
}
