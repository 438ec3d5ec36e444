import type { ReactNode } from 'react'
import './section-heading.css'

type SectionHeadingProps = {
  title: string
  description?: ReactNode
  /** At the right edge. */
  action?: ReactNode
}

/** Above a group of rows or cards. */
export function SectionHeading({ title, description, action }: SectionHeadingProps) {
  return (
    <div className="kit-section-heading">
      <div>
        <h3>{title}</h3>
        {description && <p>{description}</p>}
      </div>
      {action}
    </div>
  )
}
