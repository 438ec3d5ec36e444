/*
 * Carries out what a drop on the chart means through the calls of the department store, and turns
 * their differing answers into one kind of outcome. Taking a manager down into a department needs
 * two calls in a row, of which the first is undone when the second fails.
 */
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { ChartOutcome, DepartmentStore } from '../../department-store.ts'
import { type DragIntent, withHiddenWorkers } from './drag-intent.ts'

/** Never rejects. What is refused leaves the chart as it is stored. */
export async function dispatchIntent(intent: DragIntent, store: DepartmentStore): Promise<ChartOutcome> {
  const { assignManager, assignAgent, reorderDeptWorkers, departments } = store.getState()
  try {
    switch (intent.kind) {
      case 'assign-manager':
        return await assignManager(intent.scope, intent.scopeId, intent.agentId)
      case 'move-worker':
        return moved(await assignAgent(intent.deptId, intent.agentId))
      case 'reorder-worker': {
        // The drag knows only the workers with a card. With a, b, c, d stored and c, a shown in
        // that order, c, b, a, d is sent.
        const stored = departments.find(({ id }) => id === intent.deptId)?.agentIds ?? []
        return await reorderDeptWorkers(intent.deptId, withHiddenWorkers(stored, intent.agentIds))
      }
      case 'demote-manager-to-worker': {
        const { scope, scopeId, deptId, agentId } = intent
        const left = await assignManager(scope, scopeId, null)
        if (!left.success) return left
        // A rejection counts as false here. If it went to the outer catch, the seat would stay
        // empty.
        const arrived = moved(await assignAgent(deptId, agentId).catch(() => false))
        // Nobody is left without a place.
        if (!arrived.success) await assignManager(scope, scopeId, agentId)
        return arrived
      }
      case 'noop':
        return { success: true }
    }
  } catch (error) {
    return { success: false, error: errorMessage(error) }
  }
}

function moved(success: boolean): ChartOutcome {
  return success ? { success } : { success, error: 'moveAgentToSection failed' }
}
