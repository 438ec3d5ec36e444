import { type KeyboardEvent, type ReactNode, useRef } from 'react'
import { IconButton } from './icon-button.tsx'
import type { IconDrawing } from './icons.ts'

export type RowAction = { icon: IconDrawing; label: string; title?: string; onChoose: () => void }

type RowWithActionProps = {
  action: RowAction
  onPointerEnter: (() => void) | undefined
  onPointerLeave: (() => void) | undefined
  /** The row's button. */
  children: ReactNode
}

/**
 * A `MenuRow` with a button at its end, which no button could hold inside. Where it removes its row, the next one comes
 * to the same place: the second click of a double click must not remove that too.
 */
export function RowWithAction({ action, children, ...pointer }: RowWithActionProps) {
  const { icon, label, title = label, onChoose } = action
  const frame = useRef<HTMLDivElement>(null)
  const onKeyDown = (event: KeyboardEvent) => {
    const [row, button] = frame.current!.children as unknown as HTMLElement[]
    const isOnRow = event.target === row
    if (!isOnRow && event.target !== button) return
    if (event.key === 'Tab' && event.shiftKey !== isOnRow) {
      event.preventDefault()
      event.stopPropagation()
      ;(isOnRow ? button : row)!.focus()
    } else if (!isOnRow && event.key.startsWith('Arrow')) row!.focus() // the menu goes on from there
  }
  return (
    <div ref={frame} className="kit-menu-row-frame" role="none" onKeyDown={onKeyDown} {...pointer}>
      {children}
      <IconButton
        place="mark"
        tone="danger"
        icon={icon}
        label={label}
        title={title}
        tabIndex={-1}
        onMouseDown={(event) => event.preventDefault()}
        data-once
        onClick={onChoose}
      />
    </div>
  )
}
