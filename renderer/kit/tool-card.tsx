import type { ReactNode } from 'react'
import './tool-card.css'

type ToolCardProps = {
  /** A line that says what the card is about, with its actions at the right end. */
  head?: ReactNode
  /** Figures about the result, in the fixed-width type. */
  footer?: ReactNode
  children?: ReactNode
}

/** What came of something that a tool or an agent did. */
export function ToolCard({ head, footer, children }: ToolCardProps) {
  return (
    <div className="kit-tool-card">
      {head && <div className="kit-tool-card-head">{head}</div>}
      {children}
      {footer && <div className="kit-tool-card-footer">{footer}</div>}
    </div>
  )
}
