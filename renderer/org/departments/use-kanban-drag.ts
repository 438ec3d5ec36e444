/*
 * Turns a press into a drag and reports where it ends. A press only sets up listeners on the
 * document; the drag becomes visible in `drag` once the pointer has moved far enough, and release
 * hands the target to `onDrop`. One abort controller per press removes its listeners together, and
 * a new press or unmounting aborts the one before.
 */
import { type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react'

export type Point = { x: number; y: number }
type Dragged = { kind: 'agent' | 'department'; id: string }
/** `overId` is the department that an agent, or the division that a department would be dropped on. */
export type Dropped = Dragged & { overId: string | null }
export type Drag = Dropped & { from: Point }
export type StartDrag = (dragged: Dragged, press: PointerEvent<HTMLElement>) => void

const DRAG_STARTS_AFTER = 4
const TARGETS = { agent: 'data-kanban-column', department: 'data-division-drop-target' }

/** Drags a card or a column with the pointer. Leaving the page ends it without a drop. */
export function useKanbanDrag(onDrop: (dropped: Dropped) => void) {
  const [drag, setDrag] = useState<Drag | null>(null)
  const following = useRef<AbortController | null>(null)
  const drop = useEffectEvent(onDrop)
  useEffect(() => () => following.current?.abort(), [])

  const startDrag: StartDrag = (dragged, press) => {
    if (press.button !== 0) return
    following.current?.abort()
    const listening = new AbortController()
    following.current = listening
    const { signal } = listening
    const { clientX, clientY } = press
    let isStarted = false
    const dropped = (point: Point) => ({ ...dragged, overId: targetAt(dragged.kind, point) })
    const end = () => {
      listening.abort()
      setDrag(null)
    }
    document.addEventListener(
      'pointermove',
      ({ clientX: x, clientY: y }) => {
        // The distances are added: 2 across and 1 down is 3 and still a click, 2 and 2 is 4 and
        // starts the drag. Once started, it stays so even if the pointer returns.
        isStarted ||= Math.abs(x - clientX) + Math.abs(y - clientY) >= DRAG_STARTS_AFTER
        if (!isStarted) return
        const next = dropped({ x, y })
        // Returning the same object spares a redraw while the target is unchanged. `from` keeps
        // the point at which the drag first showed.
        setDrag((shown) => (shown?.overId === next.overId ? shown : { ...next, from: shown?.from ?? { x, y } }))
      },
      { signal },
    )
    document.addEventListener(
      'pointerup',
      ({ clientX: x, clientY: y }) => {
        end()
        // The target is looked up anew at the point of release; a mere click drops nothing.
        if (isStarted) drop(dropped({ x, y }))
      },
      { signal },
    )
    document.addEventListener('pointercancel', end, { signal })
  }
  return { drag, startDrag }
}

function targetAt(kind: Dragged['kind'], { x, y }: Point): string | null {
  const mark = TARGETS[kind]
  // Topmost first, and each with its ancestors, so a card leads to its column.
  for (const element of document.elementsFromPoint(x, y)) {
    const target = element.closest(`[${mark}]`)
    if (target) return target.getAttribute(mark)
  }
  return null
}
