import type { ReactNode } from 'react'
import { OneLine } from './one-line.tsx'
import './list-row.css'

type ListRowProps = {
  /** 20 to 24 px wide. */
  picture?: ReactNode
  title: ReactNode
  detail?: ReactNode
  /** At the right edge: a time, a count, a badge. */
  trailing?: ReactNode
  /** Buttons that take the place of `trailing` while the row is pointed at or has the focus. */
  actions?: ReactNode
  selected?: boolean
  onOpen?: () => void
}

/** One thing in a list. Enter opens it, Tab goes on to its actions. */
export function ListRow({ picture, title, detail, trailing, actions, selected, onOpen }: ListRowProps) {
  const text = (
    <>
      <OneLine>{title}</OneLine>
      {detail && <OneLine>{detail}</OneLine>}
    </>
  )
  return (
    <div className="kit-list-row" data-selected={selected} data-two-lines={detail !== undefined}>
      {picture}
      {onOpen ? (
        <button type="button" className="kit-list-row-text" aria-current={selected} onClick={onOpen}>
          {text}
        </button>
      ) : (
        <div className="kit-list-row-text">{text}</div>
      )}
      <div className="kit-list-row-end">
        <div className="kit-list-row-trailing">{trailing}</div>
        {actions && <div className="kit-list-row-actions">{actions}</div>}
      </div>
    </div>
  )
}
