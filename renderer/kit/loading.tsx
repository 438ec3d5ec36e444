import type { CSSProperties } from 'react'
import './loading.css'

type LoadingProps = {
  text: string
  /** Shows ghosts of the rows to come instead of the text; give the height of the real ones. */
  rows?: { count: number; height: number; twoLines?: boolean; columns?: number }
}

export function Loading({ text, rows }: LoadingProps) {
  if (!rows) {
    return (
      <div className="kit-loading" role="status">
        {text}
      </div>
    )
  }
  return (
    <div
      className="kit-loading-rows"
      role="status"
      aria-label={text}
      style={{ '--columns': rows.columns ?? 1 } as CSSProperties}
    >
      {Array.from({ length: rows.count }, (_, row) => (
        <div
          // biome-ignore lint/suspicious/noArrayIndexKey: the rows are all alike and never move.
          key={row}
          className="kit-loading-row"
          data-lines={rows.twoLines ? 2 : 1}
          style={{ height: rows.height, '--row': row } as CSSProperties}
        />
      ))}
    </div>
  )
}
