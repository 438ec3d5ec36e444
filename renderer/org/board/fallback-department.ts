import type { DepartmentView, DivisionView } from '../chart-view.ts'

/** Where its people go when their department is deleted: "Coordination", else the first of the division. */
export function findFallback(departments: DepartmentView[], departmentId: string) {
  const target = departments.find(({ id }) => id === departmentId)
  const siblings = departments.filter(({ id, divisionId }) => id !== departmentId && divisionId === target?.divisionId)
  const coordination = siblings.find(isCoordination)
  const place = ({ position = Number.POSITIVE_INFINITY }: DepartmentView) => position
  const first = siblings.reduce<DepartmentView | undefined>(
    (best, department) => (!best || place(department) < place(best) ? department : best),
    undefined,
  )
  return { target, isLast: target !== undefined && siblings.length === 0, fallback: coordination ?? first }
}

/** Where its people go when a division is deleted. Without a "Coordination" elsewhere, the main process finds them a place. */
export function findFallbackOfDivision(
  { divisions, departments }: { divisions: DivisionView[]; departments: DepartmentView[] },
  divisionId: string,
): DepartmentView | undefined {
  const candidates = departments.filter(
    (department) => department.divisionId !== divisionId && isCoordination(department),
  )
  const leadership = new Set(divisions.filter(({ templateSlot }) => templateSlot === 'leadership').map(({ id }) => id))
  return candidates.find((department) => leadership.has(department.divisionId)) ?? candidates[0]
}

const isCoordination = ({ templateSlot, name }: DepartmentView) =>
  templateSlot === 'coordination' || name.trim().toLowerCase() === 'coordination'

export const LAST_DEPARTMENT =
  'Cannot delete the last department in a division. Add another or delete the whole division.'
