import { useEffect, useState } from 'react'
import { Markdown } from './markdown.tsx'

/** Stands in a page that will show texts. What draws them is loaded in an idle moment, so the first one need not wait. */
export function MarkdownAhead() {
  const [isIdle, setIdle] = useState(false)
  useEffect(() => {
    const waiting = requestIdleCallback(() => setIdle(true))
    return () => cancelIdleCallback(waiting)
  }, [])
  return (
    isIdle && (
      <div hidden>
        <Markdown text="" />
      </div>
    )
  )
}
