/*
 * Sums up what goes with a division and leaves the work to a single call on the department store.
 * Unlike the dialog for a department, it moves nobody itself: the counts and the fallback found
 * here serve the text only. A failed answer goes back to the shared dialog, which then offers to
 * force the deletion.
 */
import { useDepartmentStore } from '../../../stores.ts'
import { staffOf } from '../../chart-view.ts'
import { counted } from '../../counted.ts'
import { divisionTemplateOrder, NO_TEMPLATE_PLACE } from '../board-model.ts'
import { findFallbackOfDivision } from '../fallback-department.ts'
import { DeleteDialog } from './delete-dialog.tsx'

type DeleteDivisionProps = { id: string; name: string; templateSlot: string | undefined; onClose: () => void }

export function DeleteDivisionDialog({ id, name, templateSlot, onClose }: DeleteDivisionProps) {
  // Subscribes to the whole store, because the search for a fallback takes the chart itself and
  // not just the departments.
  const chart = useDepartmentStore()
  const departments = chart.departments.filter(({ divisionId }) => divisionId === id)
  // Adds up the staff of the departments: 3 in one and 2 in another make 5.
  const agents = departments.flatMap(staffOf).length
  const fallback = findFallbackOfDivision(chart, id)
  return (
    <DeleteDialog
      name={name}
      canonical={
        divisionTemplateOrder(templateSlot) < NO_TEMPLATE_PLACE &&
        'This is a canonical division of the standard template — deleting it removes foundational org structure.'
      }
      effects={[
        <>
          Delete the channel <b>{name}</b> and all its messages
        </>,
        <>
          Migrate <b>{counted(agents, 'agent')}</b> to{' '}
          <b>{fallback ? `${fallback.divisionName} / ${fallback.name}` : 'another department'}</b>
        </>,
        <>
          Delete the division and its <b>{counted(departments.length, 'department')}</b>
        </>,
      ]}
      fallbackError="Could not delete division. Please try again."
      force={
        <>
          Force delete clears every layer (canonical, sections, legacy departments) even when migrations partially fail.
          Orphaned agents are moved to the legacy <i>general</i> bucket.
        </>
      }
      onConfirm={async (options) => {
        // The options are undefined on the first try and carry force once the user confirms again
        // after a failure.
        const answer = await useDepartmentStore.getState().deleteDivision(id, options)
        if (!answer.success) console.warn('[OrgBoard] deleteDivision failed', { id, force: options?.force ?? false })
        // The answer goes back unchanged, failures included, so that the dialog can deal with it.
        return answer
      }}
      onClose={onClose}
    />
  )
}
