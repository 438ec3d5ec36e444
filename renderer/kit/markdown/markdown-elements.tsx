/*
 * Draws links, pictures, checkboxes, tables and formulas in place of the plain elements.
 * `MarkdownText` lays a caller's own elements over these, so single ones can be replaced. Fenced
 * formulas reach `Formula` through its handling of `pre`, the others through `code` here.
 */
import { lazy, Suspense } from 'react'
import { ScrollArea, scrollByKeyboard } from '../scroll-area.tsx'
import { ImageCard } from './image-card.tsx'
import { Link } from './link.tsx'
import type { MarkdownElements } from './markdown.tsx'

const TypesetFormula = lazy(() => import('./typeset-formula.tsx'))

/** Shows its source until it can be typeset. */
export function Formula({ source, isBlock }: { source: string; isBlock: boolean }) {
  return (
    <Suspense fallback={<span className="kit-formula">{source}</span>}>
      <TypesetFormula source={source} isBlock={isBlock} />
    </Suspense>
  )
}

/** How the elements are drawn that need more than a style. */
export const BASIC_ELEMENTS: MarkdownElements = {
  a: ({ href = '', children }) => <Link address={href}>{children}</Link>,
  // A source that is no string becomes undefined, for which the card says that the image is
  // unavailable.
  img: ({ src, alt }) => <ImageCard src={typeof src === 'string' ? src : undefined} alt={alt} />,
  input: ({ checked = false }) => (
    <input type="checkbox" checked={checked} disabled aria-label={checked ? 'Done' : 'To do'} />
  ),
  // `node` is the syntax tree's element and must not end up as an attribute of the table.
  table: ({ node: _, ...table }) => (
    <ScrollArea axis="horizontal" ref={scrollByKeyboard} className="kit-markdown-table">
      <table {...table} />
    </ScrollArea>
  ),
  // The math plugin marks formulas as code with these classes, and `math-display` sets one apart
  // as a block.
  code: ({ className = '', children }) =>
    className.includes('language-math') ? (
      <Formula source={String(children)} isBlock={className.includes('math-display')} />
    ) : (
      <code>{children}</code>
    ),
}
