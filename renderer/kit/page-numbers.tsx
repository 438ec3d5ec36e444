/*
 * Draws a row of page buttons between two arrows. It keeps no page of its own: a click reports the
 * wanted number through onChange, and the highlight moves only when the parent passes that number
 * back as page.
 */
import { IconButton } from './icon-button.tsx'
import * as icons from './icons.ts'
import { listedPages } from './listed-pages.ts'
import './page-numbers.css'

type PageNumbersProps = {
  /** From 1. */
  page: number
  pageCount: number
  onChange: (page: number) => void
}

/** Below a list that is shown in pages; nothing where all fits on one. */
export function PageNumbers({ page, pageCount, onChange }: PageNumbersProps) {
  // A count of 0 draws nothing either. From here on there are at least two pages, so on page 1 of
  // 2 only the back arrow is disabled.
  if (pageCount <= 1) return null
  return (
    <nav className="kit-page-numbers" aria-label="Pages">
      <IconButton
        place="row"
        icon={icons.back}
        label="Previous page"
        disabled={page === 1}
        onClick={() => onChange(page - 1)}
      />
      {listedPages(page, pageCount).map(({ number, follows }) => (
        <span key={number}>
          {!follows && <i>…</i>}
          <button
            type="button"
            aria-label={`Page ${number}`}
            aria-current={number === page ? 'page' : undefined}
            onClick={() => onChange(number)}
          >
            {number}
          </button>
        </span>
      ))}
      <IconButton
        place="row"
        icon={icons.closed}
        label="Next page"
        disabled={page === pageCount}
        onClick={() => onChange(page + 1)}
      />
    </nav>
  )
}
