import type { ReactNode } from 'react'
import { OneLine } from './one-line.tsx'
import './connection-card.css'

type ConnectionCardProps = {
  /** 22 px large. */
  logo: ReactNode
  title: string
  /** Follows the title in parentheses. */
  sub?: string
  /** A `StatusDot` and its word. */
  state?: ReactNode
  caption?: ReactNode
  /** A large `Button`, or the menu of a connection that stands. */
  action?: ReactNode
  /** Below a line, over the whole width. */
  children?: ReactNode
}

/** An outside account, program or service, whether it is connected, and the one step that comes next. */
export function ConnectionCard({ logo, title, sub, state, caption, action, children }: ConnectionCardProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms.
    <div className="kit-connection" role="group" aria-label={title}>
      <div className="kit-connection-head">
        <div className="kit-connection-logo">
          <span>{logo}</span>
        </div>
        <div className="kit-connection-text">
          <div className="kit-connection-title">
            <OneLine>{title}</OneLine>
            {sub && <span>({sub})</span>}
          </div>
          {state && <div className="kit-connection-state">{state}</div>}
          {caption && <OneLine>{caption}</OneLine>}
        </div>
        {action}
      </div>
      {children && <div className="kit-connection-more">{children}</div>}
    </div>
  )
}
