import type { ReactNode } from 'react'
import './badge.css'

/** A count or a short word beside a name. */
export function Badge({ children }: { children: ReactNode }) {
  return <span className="kit-badge">{children}</span>
}
