import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import type { NearItems } from './near-items.ts'

/** Of an item that was never drawn. */
const EXPECTED_HEIGHT = 120

const LABELS = { user: 'You', 'assistant-turn': 'Tarvio', system: 'Notice' }

type ListItemProps = {
  kind: keyof typeof LABELS
  list: RefObject<Element | null>
  nearItems: NearItems
  /** It is to be seen at once. */
  isInView: boolean
  /** Is told whether the item comes back, which is no news. */
  children: (isReturning: boolean) => ReactNode
}

/** Holds the place of what is out of view. */
export function ListItem({ kind, list, nearItems, isInView, children }: ListItemProps) {
  const item = useRef<HTMLElement>(null)
  const [drawing, setDrawing] = useState({ isDrawn: isInView, isReturning: !isInView, height: EXPECTED_HEIGHT })
  useEffect(() => {
    if (!item.current || !list.current) return undefined
    return nearItems.follow(item.current, list.current, (isNear, height) =>
      setDrawing((before) => (before.isDrawn === isNear ? before : { isDrawn: isNear, isReturning: true, height })),
    )
  }, [list, nearItems])
  const { isDrawn, isReturning, height } = drawing
  return (
    <article
      ref={item}
      className="conversation-item"
      aria-label={LABELS[kind]}
      data-kind={kind}
      style={isDrawn ? undefined : { height }}
    >
      {isDrawn && children(isReturning)}
    </article>
  )
}
