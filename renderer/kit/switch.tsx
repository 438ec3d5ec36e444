/*
 * A switch that keeps no state: a press hands `onChange` the opposite of `checked`, and the
 * drawing follows once the parent passes the new value.
 */
import { useContext } from 'react'
import { availability } from './availability.ts'
import { RowLabelContext } from './settings-row.tsx'
import { SwitchTrack } from './switch-track.tsx'
import './switch.css'

type SwitchProps = {
  checked: boolean
  onChange: (checked: boolean) => void
  disabled?: boolean
  /** Not needed in a `SettingsRow`, whose label it takes. */
  label?: string
}

export function Switch({ checked, onChange, disabled, label }: SwitchProps) {
  // Used only without a `label`: `aria-labelledby` would win over `aria-label`, so one is left
  // out.
  const rowLabel = useContext(RowLabelContext)
  return (
    <button
      type="button"
      role="switch"
      className="kit-switch"
      aria-checked={checked}
      aria-label={label}
      aria-labelledby={label ? undefined : rowLabel}
      {...availability(disabled, () => onChange(!checked))}
    >
      <SwitchTrack kind="settings" on={checked} />
    </button>
  )
}
