/*
 * Draws a block of code under a caption with its language and a copy button, in a frame that
 * scrolls sideways. The colouring is loaded on demand, and the plain text stands in its place
 * until then. Code without a language stays plain.
 */
import { lazy, Suspense } from 'react'
import { CopyButton } from '../copy-button.tsx'
import { ScrollArea, scrollByKeyboard } from '../scroll-area.tsx'
import type { Code } from './markdown-blocks.ts'
import './code-block.css'

const ColouredCode = lazy(() => import('./coloured-code.tsx'))

/** A text this long stays plain, since nobody reads it for its colours. */
const MAX_COLOURED_LENGTH = 60_000

type CodeBlockProps = Code & { isColoured?: boolean }

export function CodeBlock({ language, code, isColoured = true }: CodeBlockProps) {
  // One line break at the end goes, so "a\n" is drawn and copied as "a", while "a\n\n" keeps one.
  const text = code.replace(/\n$/, '')
  return (
    <figure className="kit-code">
      <figcaption>
        <span>{language ?? 'code'}</span>
        <CopyButton text={text} label="Copy" kind="text" />
      </figcaption>
      <ScrollArea axis="horizontal" ref={scrollByKeyboard}>
        <pre>
          <code>
            {isColoured && language && text.length < MAX_COLOURED_LENGTH ? (
              <Suspense fallback={text}>
                <ColouredCode language={language} code={text} />
              </Suspense>
            ) : (
              text
            )}
          </code>
        </pre>
      </ScrollArea>
    </figure>
  )
}
