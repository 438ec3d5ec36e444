import { realpathSync } from 'node:fs'

const PICKED_PATH_GRANT_MS = 600_000

/**
 * Pages may read a file only for a while after the user picked it. Grants belong to the real path, so that a link cannot
 * lead to another file later.
 */
export class PickedPaths {
  readonly #now: () => number
  readonly #expiryTimes = new Map<string, number>()

  constructor(now: () => number) {
    this.#now = now
  }

  grantPickedPath(path: string): void {
    const realPath = resolveRealPath(path)
    if (realPath) this.#expiryTimes.set(realPath, this.#now() + PICKED_PATH_GRANT_MS)
  }

  /** For the next user, who has picked nothing yet. */
  forgetPickedPaths(): void {
    this.#expiryTimes.clear()
  }

  isPickedPathGranted(path: string): boolean {
    const realPath = resolveRealPath(path)
    const expiresAt = realPath && this.#expiryTimes.get(realPath)
    if (!realPath || !expiresAt) return false
    if (expiresAt >= this.#now()) return true
    this.#expiryTimes.delete(realPath)
    return false
  }
}

function resolveRealPath(path: string): string | null {
  try {
    return realpathSync(path)
  } catch {
    return null
  }
}
