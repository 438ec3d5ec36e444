import type { ReactNode } from 'react'
import './menu-row.css'

type MenuGroupProps = {
  label: string
  /** Its rows stand back behind those of other groups. */
  quiet?: boolean
  children: ReactNode
}

/** `MenuRow`s under a small heading. */
export function MenuGroup({ label, quiet = false, children }: MenuGroupProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms.
    <div className="kit-menu-group" role="group" aria-label={label} data-quiet={quiet}>
      <div aria-hidden="true">{label}</div>
      {children}
    </div>
  )
}
