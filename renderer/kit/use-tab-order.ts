import { type MouseEvent, type PointerEvent, useEffect, useRef, useState } from 'react'

/** A hand that trembles while it clicks moves nothing. */
const MIN_DRAG_PX = 4

type Drag = { id: string; startX: number; order: string[]; hasMoved: boolean }

/** Lets the user drag tabs to other places. They follow at once, and `onReorder` gets the order in which they were let go. */
export function useTabOrder(ids: string[], onReorder: ((ids: string[]) => void) | undefined) {
  const [order, setOrder] = useState<string[] | null>(null)
  const [draggedId, setDraggedId] = useState<string | null>(null)
  const drag = useRef<Drag | null>(null)
  const wasDragged = useRef(false)
  const given = ids.join('\n')
  // biome-ignore lint/correctness/useExhaustiveDependencies: what comes from outside is how they stand now.
  useEffect(() => setOrder(null), [given])

  const end = () => {
    drag.current = null
    setDraggedId(null)
  }
  const dragging = (id: string) => ({
    'data-tab': id,
    'data-dragged': id === draggedId,
    onPointerDown(event: PointerEvent) {
      wasDragged.current = false
      const isOnTab = event.target instanceof Element && event.target.closest('[role="tab"]') // not its close button
      if (event.button === 0 && isOnTab) {
        drag.current = { id, startX: event.clientX, order: order ?? ids, hasMoved: false }
      }
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      const moved = drag.current
      if (!moved || moved.id !== id) return
      if (event.buttons === 0) return end() // it was let go of beside the tab
      if (!moved.hasMoved) {
        if (Math.abs(event.clientX - moved.startX) < MIN_DRAG_PX) return
        moved.hasMoved = true
        event.currentTarget.setPointerCapture(event.pointerId)
        setDraggedId(id)
      }
      const next = orderAt(moved, event.currentTarget.parentElement!, event.clientX)
      if (next.join('\n') === moved.order.join('\n')) return
      moved.order = next
      setOrder(next)
    },
    onPointerUp() {
      if (drag.current?.hasMoved) {
        wasDragged.current = true
        onReorder?.(drag.current.order)
      }
      end()
    },
    onPointerCancel() {
      setOrder(null)
      end()
    },
    onClickCapture(event: MouseEvent) {
      if (wasDragged.current) event.stopPropagation()
      wasDragged.current = false
    },
  })
  return { order: order ?? ids, dragging: onReorder ? dragging : () => ({}) }
}

/** Before the first of the others whose middle lies to the right. */
function orderAt({ id, order }: Drag, strip: Element, x: number): string[] {
  const others = order.filter((other) => other !== id)
  const next = others.findIndex((other) => {
    const box = strip.querySelector(`[data-tab="${CSS.escape(other)}"]`)?.getBoundingClientRect()
    return box && box.left + box.width / 2 > x
  })
  return next < 0 ? [...others, id] : others.toSpliced(next, 0, id)
}
