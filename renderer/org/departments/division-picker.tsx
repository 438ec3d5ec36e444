import { motion } from 'motion/react'
import type { ReactNode } from 'react'
import { appearances, OneLine, ScrollArea } from '../../kit/index.ts'
import type { DivisionView } from '../chart-view.ts'

type DivisionPickerProps = {
  divisions: DivisionView[]
  selectedId: string | null
  /** Under the pointer while a department is dragged. */
  dropTargetId: string | null
  /** The division of the department that is dragged. */
  draggedFromId: string | null
  onSelect: (divisionId: string) => void
  /** The form in which a division is added, or the button that opens it. */
  children: ReactNode
}

export function DivisionPicker(props: DivisionPickerProps) {
  const { divisions, selectedId, dropTargetId, draggedFromId, onSelect, children } = props
  return (
    <ScrollArea className="division-picker">
      <h3>Divisions</h3>
      {divisions.map(({ id, name }) => (
        <motion.button
          key={id}
          layout="position"
          transition={appearances.GLIDE}
          type="button"
          data-division-drop-target={id}
          data-over={id === dropTargetId}
          data-dragged={id === draggedFromId}
          aria-current={id === selectedId}
          onClick={() => onSelect(id)}
        >
          <OneLine>{name}</OneLine>
        </motion.button>
      ))}
      {divisions.length === 0 && <p>No divisions yet</p>}
      {children}
    </ScrollArea>
  )
}
