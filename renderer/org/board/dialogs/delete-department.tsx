/*
 * Tells what deleting a department does, and carries it out in steps when confirmed. The dialog
 * and the deletion use the same search for a fallback department, so the text names the place the
 * agents are sent to as long as the chart stays the same. Agents are moved first and the
 * department is removed last.
 */
import { useDepartmentStore } from '../../../stores.ts'
import { staffOf } from '../../chart-view.ts'
import { counted } from '../../counted.ts'
import type { ChartOutcome } from '../../department-store.ts'
import { findFallback, LAST_DEPARTMENT } from '../fallback-department.ts'
import { DeleteDialog } from './delete-dialog.tsx'

/**
 * A slot that is missing or blank means that no warning about the template is shown.
 */
type DeleteDepartmentProps = { id: string; name: string; templateSlot: string | undefined; onClose: () => void }

export function DeleteDepartmentDialog({ id, name, templateSlot, onClose }: DeleteDepartmentProps) {
  const departments = useDepartmentStore((state) => state.departments)
  // The target can be missing if the department has gone while the dialog is open; the text then
  // counts 0 agents.
  const { target, isLast, fallback } = findFallback(departments, id)
  return (
    <DeleteDialog
      name={name}
      canonical={
        Boolean(templateSlot?.trim()) &&
        'This is a canonical department of the standard template — deleting it removes foundational org structure.'
      }
      refusal={isLast && LAST_DEPARTMENT}
      effects={[
        <>
          Move <b>{counted(target ? staffOf(target).length : 0, 'agent')}</b> to{' '}
          <b>{fallback?.name ?? 'the fallback department'}</b>
        </>,
        'Delete the department',
      ]}
      fallbackError="Could not delete department"
      onConfirm={() => deleteDepartment(id)}
      onClose={onClose}
    />
  )
}

/** First its people go, one after the other, to where the dialog has said. */
async function deleteDepartment(departmentId: string): Promise<ChartOutcome> {
  // Reads the chart afresh at the moment of confirming, as it may have changed since the dialog
  // was drawn.
  const { departments, assignAgent, removeDepartment } = useDepartmentStore.getState()
  const { target, isLast, fallback } = findFallback(departments, departmentId)
  if (!target) return { success: false, error: 'Department not found' }
  // Someone has to receive the agents, so the last department is refused here as well as in the
  // dialog.
  if (isLast || !fallback) return { success: false, error: LAST_DEPARTMENT }
  for (const agentId of staffOf(target)) {
    const hasMoved = await assignAgent(fallback.id, agentId)
    // One agent that can't be moved doesn't hold up those after it.
    if (!hasMoved) console.warn('[OrgBoard] migrate agent failed', { agentId, from: departmentId, to: fallback.id })
  }
  if (await removeDepartment(departmentId)) return { success: true }
  console.warn('[OrgBoard] removeDepartment failed', { departmentId })
  return { success: false, error: `Could not delete department "${target.name || departmentId}". Try again.` }
}
