/*
 * Fills the place of absent content with an icon, a title and, where given, a hint and an action.
 */
import type { ReactNode } from 'react'
import type { IconDrawing } from './icons.ts'
import './empty-state.css'

type EmptyStateProps = {
  icon: IconDrawing
  title: string
  hint?: ReactNode
  action?: ReactNode
  /** Nothing is there because something failed; the title says what. */
  failed?: boolean
}

export function EmptyState({ icon: Icon, title, hint, action, failed = false }: EmptyStateProps) {
  // Only a failure is an alert, which screen readers announce unasked.
  return (
    <div className="kit-empty-state" data-failed={failed} role={failed ? 'alert' : undefined}>
      <Icon size={28} />
      <h3>{title}</h3>
      {hint && <p>{hint}</p>}
      {action}
    </div>
  )
}
