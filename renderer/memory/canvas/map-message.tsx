import type { ReactNode } from 'react'
import { darkColors } from '../../state/design-tokens.ts'
import { cssVariables } from '../../state/theme-store.ts'
import './map-message.css'

/** Stands where the map would be, whose ground is dark in both themes. */
export function MapMessage({ isFailure = false, children }: { isFailure?: boolean; children: ReactNode }) {
  return (
    <div
      className="memory-map-message"
      style={cssVariables(darkColors)}
      data-failure={isFailure}
      role={isFailure ? 'alert' : 'status'}
    >
      {children}
    </div>
  )
}
