/*
 * Builds a division's first department as a plain record and leaves the writing to the caller. The
 * id derives from the division's, so sales gets sales-general, and a missing orgId becomes the
 * default organisation.
 */
import { DEFAULT_ORG_ID, type DepartmentRecord, type DivisionRecord } from '../../../window-bridge/organisation.ts'

const DAILY_TOKENS = 200_000

/** The department with which a division begins. */
export function createGeneralDepartment({ id, orgId }: DivisionRecord, now: number): DepartmentRecord {
  return {
    id: `${id}-general`,
    name: 'General',
    divisionId: id,
    orgId: orgId ?? DEFAULT_ORG_ID,
    position: 0,
    description: 'Default department',
    managerId: null,
    sharedMemory: [],
    tokenBudget: { daily: DAILY_TOKENS, spent: 0, lastReset: new Date(now).toISOString().slice(0, 10) },
    roomletRoomId: null,
    createdAt: now,
  }
}
