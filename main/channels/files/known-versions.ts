import { readFileVersion } from '../../files/file-version.ts'

const MAX_KNOWN = 1_000

/** Which version of a file each agent has last seen: who writes the whole text would undo what others have written since. */
export class KnownVersions {
  readonly #versions = new Map<string, string>()

  note(agentId: string, path: string, version = readFileVersion(path)): void {
    const key = keyOf(agentId, path)
    this.#versions.delete(key) // it becomes the newest
    this.#versions.set(key, version)
    if (this.#versions.size > MAX_KNOWN) this.#versions.delete(this.#versions.keys().next().value!)
  }

  /** False for a file that the agent has not seen. */
  isOutdated(agentId: string, path: string): boolean {
    const known = this.#versions.get(keyOf(agentId, path))
    return known !== undefined && known !== readFileVersion(path)
  }
}

const keyOf = (agentId: string, path: string) => JSON.stringify([agentId, path])
