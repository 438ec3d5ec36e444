import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import type { NearItems } from './near-items.ts'

type NearItemProps = {
  /** What scrolls. */
  list: RefObject<Element | null>
  nearItems: NearItems
  /** In pixels, until it is known. */
  height: number
  /** It is to be seen at once. */
  isInView: boolean
  children: () => ReactNode
}

/** A part of a long list, drawn only near the view. Its place is kept. */
export function NearItem({ list, nearItems, height, isInView, children }: NearItemProps) {
  const item = useRef<HTMLDivElement>(null)
  const [drawing, setDrawing] = useState({ isDrawn: isInView, lastHeight: 0 })
  useEffect(
    () =>
      nearItems.follow(item.current!, list.current!, (isDrawn, lastHeight) =>
        setDrawing((before) =>
          before.isDrawn === isDrawn ? before : { isDrawn, lastHeight: isDrawn ? 0 : lastHeight },
        ),
      ),
    [nearItems, list],
  )
  const { isDrawn, lastHeight } = drawing
  return (
    <div ref={item} style={isDrawn ? undefined : { height: lastHeight || height }}>
      {isDrawn && children()}
    </div>
  )
}
