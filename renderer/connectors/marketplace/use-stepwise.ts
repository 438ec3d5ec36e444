import { startTransition, useEffect, useState } from 'react'

/** So many cards are drawn between two frames. */
const STEP = 100

/**
 * The first of many things to draw, then more and more until all are there: the page answers meanwhile. It begins anew with
 * each search; what is added to a list or changes its place in it stays drawn.
 */
export function useStepwise<Item>(items: readonly Item[], search: string): readonly Item[] {
  const [drawn, setDrawn] = useState({ search, count: STEP })
  const count = drawn.search === search ? drawn.count : STEP
  useEffect(() => {
    if (count >= items.length) return
    const timer = setTimeout(() => startTransition(() => setDrawn({ search, count: count + STEP })))
    return () => clearTimeout(timer)
  }, [count, items, search])
  return items.length > count ? items.slice(0, count) : items
}
