import { statSync } from 'node:fs'

/** Keeps what was found out from a file until the file changes. Costs one look at it. */
export class FileMemo<Value> {
  readonly #known = new Map<string, { version: string; value: Value }>()

  get(path: string, findOut: () => Value): Value {
    const version = versionOf(path)
    const known = this.#known.get(path)
    if (known?.version === version) return known.value
    const value = findOut()
    this.#known.set(path, { version, value })
    return value
  }
}

function versionOf(path: string): string {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats ? `${stats.ino} ${stats.mtimeMs} ${stats.size}` : ''
}
