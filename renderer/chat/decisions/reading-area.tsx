import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { ScrollArea } from '../../kit/index.ts'
import './reading-area.css'

type ReadingAreaProps = {
  look: 'plan' | 'tool-input'
  label: string
  children: (isExpanded: boolean) => ReactNode
}

/** What the user decides about. It is low at first and scrolls; a press, or Enter, shows all of it. */
export function ReadingArea({ look, label, children }: ReadingAreaProps) {
  const [isExpanded, setExpanded] = useState(false)
  return (
    <div className="reading-area" data-look={look} data-expanded={isExpanded}>
      <ScrollArea
        role="region"
        aria-label={label}
        title={isExpanded ? undefined : 'Show all'}
        tabIndex={0}
        onClick={() => setExpanded(true)}
        onKeyDown={({ key }: KeyboardEvent) => key === 'Enter' && setExpanded(true)}
      >
        {children(isExpanded)}
      </ScrollArea>
    </div>
  )
}
