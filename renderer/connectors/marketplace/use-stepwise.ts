import { startTransition, useEffect, useState } from 'react'

/** So many cards are drawn between two frames. */
const STEP = 100

/** The first of many things to draw, then more and more until all are there: the page answers meanwhile. */
export function useStepwise<Item>(items: readonly Item[]): readonly Item[] {
  const [count, setCount] = useState(STEP)
  useEffect(() => {
    if (count >= items.length) return
    const timer = setTimeout(() => startTransition(() => setCount(count + STEP)))
    return () => clearTimeout(timer)
  }, [count, items])
  return items.length > count ? items.slice(0, count) : items
}
