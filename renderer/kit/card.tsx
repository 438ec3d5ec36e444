import type { ReactNode } from 'react'
import './card.css'

type CardProps = {
  /** Makes the whole card a button; `label` then names it. Buttons inside keep their own clicks. */
  onOpen?: () => void
  label?: string
  /** Chosen among its neighbours. Left out by cards that are no choice. */
  selected?: boolean
  children: ReactNode
}

export function Card({ onOpen, label, selected, children }: CardProps) {
  return (
    <div className="kit-card" data-selected={selected}>
      {onOpen && (
        <button type="button" className="kit-card-opener" aria-label={label} aria-pressed={selected} onClick={onOpen} />
      )}
      {children}
    </div>
  )
}
