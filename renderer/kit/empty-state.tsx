import type { ReactNode } from 'react'
import type { IconDrawing } from './icons.ts'
import './empty-state.css'

type EmptyStateProps = { icon: IconDrawing; title: string; hint?: ReactNode; action?: ReactNode }

export function EmptyState({ icon: Icon, title, hint, action }: EmptyStateProps) {
  return (
    <div className="kit-empty-state">
      <Icon size={28} />
      <h3>{title}</h3>
      {hint && <p>{hint}</p>}
      {action}
    </div>
  )
}
