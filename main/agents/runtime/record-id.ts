/*
 * Joins prefix, time and a random base-36 tail: 35 becomes `00000z`.
 */
import { randomInt } from 'node:crypto'

/** Of the form `task-1767225600000-k3x9ab`. */
export function createRecordId(prefix: string, time: number): string {
  return `${prefix}-${time}-${randomInt(36 ** 6)
    .toString(36)
    .padStart(6, '0')}`
}
