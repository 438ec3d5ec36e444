import type { MouseEvent, ReactNode } from 'react'
import type { IconDrawing } from './icons.ts'
import * as icons from './icons.ts'
import { OneLine } from './one-line.tsx'
import './tree-row.css'

type TreeRowProps = {
  /** 0 for the outermost. */
  depth: number
  icon: IconDrawing
  name: string
  /** The tooltip, where it says more than the name. */
  title?: string | undefined
  /** Of a folder: whether its content follows. */
  isOpen?: boolean | undefined
  selected?: boolean
  /** Of little interest. */
  faint?: boolean
  /** A text field in place of the name, while that is changed. */
  nameField?: ReactNode
  /** At the right edge: a size, a badge. */
  trailing?: ReactNode
  /** Buttons that are seen while the row is pointed at or has the focus. */
  actions?: ReactNode
  /** Long lists lead Tab to some of their rows alone, and the arrow keys to all. */
  isTabStop?: boolean
  onClick: () => void
  onContextMenu?: (event: MouseEvent<HTMLButtonElement>) => void
}

/** A file or folder among others. All rows are equally high. */
export function TreeRow(props: TreeRowProps) {
  const { depth, icon: Icon, name, title, isOpen, selected = false, faint = false } = props
  const { nameField, trailing, actions, isTabStop = true, onClick, onContextMenu } = props
  const Mark = isOpen ? icons.opened : icons.closed
  const marks = (
    <>
      {isOpen === undefined ? <span /> : <Mark size={10} weight="bold" />}
      <Icon size={14} />
    </>
  )
  const style = { paddingLeft: 8 + depth * 14 }
  if (nameField) {
    return (
      <div className="kit-tree-row" data-selected={selected}>
        <div className="kit-tree-row-name" style={style}>
          {marks}
          {nameField}
        </div>
      </div>
    )
  }
  return (
    <div className="kit-tree-row" data-selected={selected} data-faint={faint && !selected}>
      <button
        type="button"
        className="kit-tree-row-name"
        style={style}
        title={title}
        tabIndex={isTabStop ? 0 : -1}
        aria-expanded={isOpen}
        aria-current={selected}
        onClick={onClick}
        onContextMenu={onContextMenu}
      >
        {marks}
        <OneLine>{name}</OneLine>
      </button>
      {trailing && <div className="kit-tree-row-trailing">{trailing}</div>}
      {actions && <div className="kit-tree-row-actions">{actions}</div>}
    </div>
  )
}
