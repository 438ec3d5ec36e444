import { type DragEvent, type ReactNode, useState } from 'react'
import { dropZoneMark } from './overlay-marks.ts'
import './drop-zone.css'

type DropZoneProps = {
  /** Folders are told from files by the `items`. */
  onDropped: (dropped: DataTransfer) => void
  /** Consumes what is dropped, and does nothing with it. */
  disabled?: boolean
  /** A `column` goes from edge to edge and has no border of its own. */
  look?: 'box' | 'column'
  children: ReactNode
}

/** Takes files for itself. While a dialog holds one, files that are dropped beside it go nowhere. */
export function DropZone({ onDropped, disabled = false, look = 'box', children }: DropZoneProps) {
  const [isOver, setOver] = useState(false)
  const take = (event: DragEvent) => {
    event.preventDefault()
    setOver(false)
    if (!disabled) onDropped(event.dataTransfer)
  }
  const over = (event: DragEvent) => {
    event.preventDefault()
    if (!disabled) setOver(event.dataTransfer.types.includes('Files'))
  }
  const leave = ({ currentTarget, relatedTarget }: DragEvent) => {
    if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false)
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: whoever can't drag uses the button inside.
    <div
      className="kit-drop-zone"
      data-look={look}
      data-over={isOver}
      onDragEnter={over}
      onDragOver={over}
      onDragLeave={leave}
      onDrop={take}
      {...dropZoneMark}
    >
      {children}
    </div>
  )
}
