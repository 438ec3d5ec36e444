/** Ids for what the user adds to a list that is stored in a JSON file. */
import { isRecord } from '../../window-bridge/shapes.ts'

const MAX_SLUG_LENGTH = 40

/** Empty for a name without Latin letters and digits. */
export function slugOf(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_LENGTH)
}

/** Several are often added within one millisecond. */
export function freeId(start: string, time: number, records: unknown[]): string {
  const id = `${start}-${time.toString(36)}`
  return records.some((record) => hasId(record, id)) ? freeId(start, time + 1, records) : id
}

export function hasId(record: unknown, id: string): record is Record<string, unknown> {
  return isRecord(record) && record['id'] === id
}
