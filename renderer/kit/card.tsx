import type { ReactNode } from 'react'
import './card.css'

type CardProps = {
  /** Makes the whole card a button; `label` then names it. Buttons inside keep their own clicks. */
  onOpen?: () => void
  label?: string
  children: ReactNode
}

export function Card({ onOpen, label, children }: CardProps) {
  return (
    <div className="kit-card">
      {onOpen && <button type="button" className="kit-card-opener" aria-label={label} onClick={onOpen} />}
      {children}
    </div>
  )
}
