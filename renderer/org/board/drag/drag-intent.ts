/** What it means when an agent is dropped on the chart. */
export type SeatScope = 'org' | 'division' | 'department'

/** The agent that is dragged, and where it comes from. */
export type DragPayload = { agentId: string } & (
  | { source: 'manager-seat'; sourceScope: SeatScope; sourceScopeId: string }
  | { source: 'worker-list'; sourceDeptId: string }
)

export type DropTarget =
  | { kind: 'manager-seat'; scope: SeatScope; scopeId: string }
  /** The place of the worker before whom the agent is put. */
  | { kind: 'worker-slot'; deptId: string; insertIndex: number }
  | { kind: 'worker-list-end'; deptId: string }

export type DragIntent =
  | { kind: 'assign-manager'; scope: SeatScope; scopeId: string; agentId: string }
  | { kind: 'demote-manager-to-worker'; scope: SeatScope; scopeId: string; deptId: string; agentId: string }
  | { kind: 'reorder-worker'; deptId: string; agentIds: string[] }
  | { kind: 'move-worker'; deptId: string; agentId: string }
  | { kind: 'noop' }

/** `shownWorkers` are those of the target's department, in their order on screen. */
export function resolveDragIntent(payload: DragPayload, target: DropTarget, shownWorkers: string[]): DragIntent {
  const { agentId } = payload
  if (target.kind === 'manager-seat') {
    return { kind: 'assign-manager', scope: target.scope, scopeId: target.scopeId, agentId }
  }
  const { deptId } = target
  if (payload.source === 'manager-seat') {
    const { sourceScope: scope, sourceScopeId: scopeId } = payload
    return { kind: 'demote-manager-to-worker', scope, scopeId, deptId, agentId }
  }
  if (payload.sourceDeptId !== deptId) return { kind: 'move-worker', deptId, agentId }

  const place = target.kind === 'worker-slot' ? target.insertIndex : shownWorkers.length
  const current = shownWorkers.indexOf(agentId)
  const agentIds = shownWorkers.filter((id) => id !== agentId)
  agentIds.splice(current >= 0 && current < place ? place - 1 : place, 0, agentId)
  const isSame = agentIds.every((id, index) => id === shownWorkers[index])
  return isSame ? { kind: 'noop' } : { kind: 'reorder-worker', deptId, agentIds }
}

/** Who has no card keeps its place: the main process wants the whole list. */
export function withHiddenWorkers(stored: string[], shown: string[]): string[] {
  const inOrder = [...shown]
  const isShown = new Set(shown)
  return stored.map((id) => (isShown.has(id) ? inOrder.shift()! : id))
}
