import type { ReactNode } from 'react'
import * as icons from './icons.ts'
import { OneLine } from './one-line.tsx'
import './chip.css'

type ChipProps = {
  name: string
  /** A small picture or icon before the name. */
  picture?: ReactNode
  onClick?: () => void
  onRemove?: () => void
  /** The accessible name of the remove mark. */
  removeLabel?: string
}

/** An attachment, a filter, a member: something named that can be taken away again. */
export function Chip({ name, picture, onClick, onRemove, removeLabel = `Remove ${name}` }: ChipProps) {
  const content = (
    <>
      {picture}
      <OneLine>{name}</OneLine>
    </>
  )
  return (
    <span className="kit-chip">
      {onClick ? (
        <button type="button" className="kit-chip-content" onClick={onClick}>
          {content}
        </button>
      ) : (
        <span className="kit-chip-content">{content}</span>
      )}
      {onRemove && (
        <button
          type="button"
          className="kit-chip-remove"
          aria-label={removeLabel}
          title={removeLabel}
          onClick={onRemove}
        >
          <icons.close size={10} weight="bold" />
        </button>
      )}
    </span>
  )
}
