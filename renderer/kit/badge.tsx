import type { ReactNode } from 'react'
import './badge.css'

type BadgeProps = {
  /** `refused` tells of what was tried and not done. */
  tone?: 'plain' | 'accent' | 'caution' | 'success' | 'error' | 'refused'
  children: ReactNode
}

/** A count or a short word beside a name. */
export function Badge({ tone = 'plain', children }: BadgeProps) {
  return (
    <span className="kit-badge" data-tone={tone}>
      {children}
    </span>
  )
}
