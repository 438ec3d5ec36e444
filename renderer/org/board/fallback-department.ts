import type { DepartmentView } from '../chart-view.ts'

/** Where the workers go when their department is deleted: "Coordination", else the first of the division. */
export function findFallback(departments: DepartmentView[], departmentId: string) {
  const target = departments.find(({ id }) => id === departmentId)
  const siblings = departments.filter(({ id, divisionId }) => id !== departmentId && divisionId === target?.divisionId)
  const coordination = siblings.find(
    ({ templateSlot, name }) => templateSlot === 'coordination' || name.trim().toLowerCase() === 'coordination',
  )
  const place = ({ position = Number.POSITIVE_INFINITY }: DepartmentView) => position
  const first = siblings.reduce<DepartmentView | undefined>(
    (best, department) => (!best || place(department) < place(best) ? department : best),
    undefined,
  )
  return { target, isLast: target !== undefined && siblings.length === 0, fallback: coordination ?? first }
}

export const LAST_DEPARTMENT =
  'Cannot delete the last department in a division. Add another or delete the whole division.'
