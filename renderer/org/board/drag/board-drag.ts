/** The drag of an agent over the chart. The cards learn of it by themselves, so that only those light up that it concerns. */
import { create } from 'zustand'
import type { DepartmentStore } from '../../department-store.ts'
import { dispatchIntent } from './dispatch-intent.ts'
import { type DragPayload, type DropTarget, resolveDragIntent } from './drag-intent.ts'
import { readShownWorkers, readTargetFromElement } from './drop-target.ts'

type Point = { x: number; y: number }
type Preview = { name: string; role: string }

type BoardDrag = {
  /** Until the drop has been carried out; null while nobody is dragged. */
  drag: (Preview & { agentId: string }) | null
  /** Of the pointer. */
  position: Point
  /** What the agent would be dropped on: a seat as its scope and id, or a department's workers. */
  overSeat: string | null
  overDeptId: string | null
  start(payload: DragPayload, preview: Preview, press: Point): void
}

const NOTHING = { drag: null, overSeat: null, overDeptId: null }

export function createBoardDrag(departments: DepartmentStore) {
  let isHeld = false

  return create<BoardDrag>((set, get) => ({
    ...NOTHING,
    position: { x: 0, y: 0 },
    start(payload, preview, press) {
      if (isHeld) return
      isHeld = true
      const drag = { ...preview, agentId: payload.agentId }
      const listening = new AbortController()
      const options = { signal: listening.signal }
      set({ drag, position: press, overSeat: null, overDeptId: null })
      const release = () => {
        isHeld = false
        listening.abort()
      }
      /** The next one may have begun. */
      const settle = () => {
        if (get().drag === drag) set(NOTHING)
      }
      const cancel = () => {
        release()
        settle()
      }
      document.addEventListener(
        'pointermove',
        ({ clientX: x, clientY: y, isPrimary, buttons }) => {
          if (!isPrimary) return // a second finger
          if (buttons === 0) return cancel() // the release went to another window
          set({ position: { x, y }, ...marksOf(targetAt({ x, y })) })
        },
        options,
      )
      document.addEventListener(
        'pointerup',
        ({ clientX: x, clientY: y, isPrimary }) => {
          if (!isPrimary) return
          const target = targetAt({ x, y })
          release()
          if (!target) return settle()
          const shown = target.kind === 'manager-seat' ? [] : readShownWorkers(target.deptId)
          void dispatchIntent(resolveDragIntent(payload, target, shown), departments).then(settle)
        },
        options,
      )
      document.addEventListener('pointercancel', cancel, options)
      document.addEventListener(
        'keydown',
        (event) => {
          if (event.key !== 'Escape') return
          event.preventDefault()
          event.stopPropagation()
          cancel()
        },
        { ...options, capture: true },
      )
    },
  }))
}

function targetAt({ x, y }: Point): DropTarget | null {
  return readTargetFromElement(document.elementFromPoint(x, y))
}

function marksOf(target: DropTarget | null) {
  const isSeat = target?.kind === 'manager-seat'
  return {
    overSeat: isSeat ? seatKey(target.scope, target.scopeId) : null,
    overDeptId: target && !isSeat ? target.deptId : null,
  }
}

export function seatKey(scope: string, scopeId: string): string {
  return `${scope}:${scopeId}`
}
