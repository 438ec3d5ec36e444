/** The cards carry in their markup what is dropped on them, so that a drag finds it under the pointer. */
import type { DropTarget } from './drag-intent.ts'

export function markTarget(target: DropTarget) {
  const { kind, ...payload } = target
  return { 'data-drop-target-kind': kind, 'data-drop-target-payload': JSON.stringify(payload) }
}

const KINDS = ['manager-seat', 'worker-slot', 'worker-list-end']

export function readTargetFromElement(element: Element | null): DropTarget | null {
  for (let marked = element?.closest('[data-drop-target-kind]'); marked; ) {
    const kind = marked.getAttribute('data-drop-target-kind') ?? ''
    if (kind === 'division') return null
    try {
      const payload = JSON.parse(marked.getAttribute('data-drop-target-payload') ?? '{}')
      if (KINDS.includes(kind)) return { insertIndex: 0, ...payload, kind }
    } catch {
      // What lies around it may be a target.
    }
    marked = marked.parentElement?.closest('[data-drop-target-kind]') ?? null
  }
  return null
}

/** The workers of a department as they stand on screen. */
export function readShownWorkers(deptId: string): string[] {
  const cards = document.querySelectorAll(`[data-dept-id="${CSS.escape(deptId)}"] [data-worker-card]`)
  return Array.from(cards, (card) => card.getAttribute('data-agent-id') ?? '').filter(Boolean)
}
