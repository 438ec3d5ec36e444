import { readFileVersion } from '../../files/file-version.ts'

const MAX_KNOWN = 1_000

/** Which version of a file each agent has last seen: who writes the whole text would undo what others have written since. */
export class KnownVersions {
  readonly #files = new Map<string, { version: string; isWhole: boolean }>()

  /** Who has seen all of a version before may look at a part of it again. */
  note(agentId: string, path: string, { version = readFileVersion(path), isWhole = true } = {}): void {
    const key = keyOf(agentId, path)
    const known = this.#files.get(key)
    this.#files.delete(key) // it becomes the newest
    this.#files.set(key, { version, isWhole: isWhole || (known?.version === version && known.isWhole) })
    if (this.#files.size > MAX_KNOWN) this.#files.delete(this.#files.keys().next().value!)
  }

  /** False for a file that the agent has not seen, as below. */
  isOutdated(agentId: string, path: string): boolean {
    const known = this.#files.get(keyOf(agentId, path))
    return known !== undefined && known.version !== readFileVersion(path)
  }

  isKnownInPart(agentId: string, path: string): boolean {
    return this.#files.get(keyOf(agentId, path))?.isWhole === false
  }
}

const keyOf = (agentId: string, path: string) => JSON.stringify([agentId, path])
