import type { ReactNode } from 'react'
import { tellCoveredTexts } from './one-line.tsx'
import './card.css'

type CardProps = {
  /** Makes the whole card a button; `label` then names it. Buttons inside keep their own clicks. */
  onOpen?: () => void
  label?: string
  /** Chosen among its neighbours. Left out by cards that are no choice. */
  selected?: boolean
  /** For a card that shows more in its place, whether it does. */
  expanded?: boolean
  /** The user has it already. */
  dimmed?: boolean
  /** It can't be opened for a while. */
  busy?: boolean
  children: ReactNode
}

export function Card({ onOpen, label, selected, expanded, dimmed = false, busy = false, children }: CardProps) {
  return (
    <div className="kit-card" data-selected={selected} data-expanded={expanded} data-dimmed={dimmed} aria-busy={busy}>
      {onOpen && !busy && (
        <button
          type="button"
          className="kit-card-opener"
          aria-label={label}
          aria-pressed={selected ?? expanded}
          onClick={onOpen}
          onPointerEnter={tellCoveredTexts}
        />
      )}
      {children}
    </div>
  )
}
