import type { ReactNode } from 'react'
import './badge.css'

/** A count or a short word beside a name. */
export function Badge({ tone = 'plain', children }: { tone?: 'plain' | 'caution'; children: ReactNode }) {
  return (
    <span className="kit-badge" data-tone={tone}>
      {children}
    </span>
  )
}
