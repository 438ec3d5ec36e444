import { existsSync } from 'node:fs'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

/** A file whose being there means that a job has run. */
export function isDone(marker: string): boolean {
  return existsSync(marker)
}

export function markDone(marker: string): void {
  writeFileAtomically(marker, new Date().toISOString())
}
