import { createContext } from 'react'

/** How large the chart is drawn now. What belongs to a card has the same scale. */
export const BoardZoomContext = createContext<() => number>(() => 1)
