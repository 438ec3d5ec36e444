import { statSync } from 'node:fs'

/** Keeps what was found out from a file until the file changes. Costs one look at it. */
export class FileMemo<Value> {
  readonly #path: string
  readonly #findOut: () => Value
  #known: { version: string; value: Value } | undefined

  constructor(path: string, findOut: () => Value) {
    this.#path = path
    this.#findOut = findOut
  }

  get value(): Value {
    const version = versionOf(this.#path)
    if (this.#known?.version !== version) this.#known = { version, value: this.#findOut() }
    return this.#known.value
  }
}

function versionOf(path: string): string {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats ? `${stats.ino} ${stats.mtimeMs} ${stats.size}` : ''
}
