/*
 * Lays out a label, an optional description and a control, and hands the label's id down through
 * context, so that the control can refer to that text as its name. Outside a row the context gives
 * undefined.
 */
import { createContext, type ReactNode, useId } from 'react'
import './settings-row.css'

/** The id of the text that names the row's control. */
export const RowLabelContext = createContext<string | undefined>(undefined)

type SettingsRowProps = { label: string; description?: ReactNode; control: ReactNode }

export function SettingsRow({ label, description, control }: SettingsRowProps) {
  // Unique to each row, so equal labels do not clash.
  const labelId = useId()
  return (
    <div className="kit-settings-row">
      <div className="kit-settings-row-text">
        <div id={labelId} className="kit-settings-row-label">
          {label}
        </div>
        {description && <div className="kit-settings-row-description">{description}</div>}
      </div>
      <RowLabelContext value={labelId}>{control}</RowLabelContext>
    </div>
  )
}
