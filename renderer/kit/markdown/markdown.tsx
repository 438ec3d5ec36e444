import type { Root } from 'hast'
import { lazy, type ReactNode, Suspense } from 'react'
import type { Components } from 'react-markdown'
import type { Code } from './markdown-blocks.ts'
import './markdown.css'

/** Loaded with the first text, since it weighs more than the rest of the kit. */
const MarkdownText = lazy(() => import('./markdown-text.tsx'))

export type MarkdownElements = Components

export type MarkdownProps = {
  /** What a model wrote goes through `repairModelText` first. */
  text: string
  /** `quiet` is for what is said in passing, `compact` for whole texts among the rows of a list. */
  look?: 'plain' | 'quiet' | 'compact'
  /** These three must stay the same from one drawing to the next. This one draws single elements in another way. */
  elements?: MarkdownElements
  /** Draws a block of code in another way, or leaves it by answering nothing. */
  drawCode?: (code: Code) => ReactNode
  /** Formulas, colours in code, and the few tags of HTML that show as more than text. */
  extras?: boolean
  /** Changes the tree of elements before it is drawn. */
  refine?: (tree: Root) => void
}

/** Formatted text with tables, formulas and code. Links open outside, and HTML shows as it is written, but for a few plain tags. */
export function Markdown({ look = 'plain', ...content }: MarkdownProps) {
  return (
    <div className="kit-markdown" data-look={look}>
      <Suspense fallback={<p>{content.text}</p>}>
        <MarkdownText {...content} />
      </Suspense>
    </div>
  )
}
