/*
 * Lets KaTeX fill an empty span, which React itself gives no children, and does so again whenever
 * the source or the display mode changes.
 */
import katex from 'katex'
import { useLayoutEffect, useRef } from 'react'
import 'katex/dist/katex.min.css'

type TypesetFormulaProps = { source: string; isBlock: boolean }

/** One that makes no sense shows its source. */
export default function TypesetFormula({ source, isBlock }: TypesetFormulaProps) {
  const place = useRef<HTMLSpanElement>(null)
  // A layout effect runs before the browser paints, so the empty span is not seen.
  useLayoutEffect(() => {
    const options = {
      displayMode: isBlock,
      throwOnError: false,
      errorColor: 'currentColor',
      strict: false,
      maxSize: 50,
    }
    if (place.current) katex.render(source, place.current, options)
  }, [source, isBlock])
  const mark = isBlock ? '$$' : '$'
  return <span className="kit-formula" data-block={isBlock} data-source={mark + source + mark} ref={place} />
}
