import { chmodSync, copyFileSync, statSync } from 'node:fs'

/** Before a damaged file is written anew: somebody may still repair the copy. */
export function keepDamagedCopy(path: string): void {
  const copy = `${path}.damaged-${Math.round(statSync(path).mtimeMs)}`
  copyFileSync(path, copy)
  chmodSync(copy, 0o600)
}
