import { dirname } from 'node:path'
import type { Check } from '../../window-bridge/shapes.ts'
import { keepDamagedCopy } from './damaged-copy.ts'
import { withFolderLock } from './folder-lock.ts'
import { readJsonFile } from './read-json-file.ts'
import { writeFileAtomically } from './write-file-atomically.ts'

/**
 * A JSON file that holds a list. A damaged one reads as empty, but a copy of it stays beside it when it is written again, and
 * items that are not understood stay in it.
 */
export class JsonListFile<Item> {
  readonly #path: string
  readonly #isItem: Check<Item>

  constructor(path: string, isItem: Check<Item>) {
    this.#path = path
    this.#isItem = isItem
  }

  read(): Item[] {
    return this.#load()?.filter(this.#isItem) ?? []
  }

  /** `change` edits the list that it is given; no other process writes meanwhile. */
  update<Answer>(change: (items: Item[]) => Answer): Answer {
    return withFolderLock(dirname(this.#path), () => {
      const stored = this.#load()
      const items = stored?.filter(this.#isItem) ?? []
      const foreign = stored?.filter((item) => !this.#isItem(item)) ?? []
      const answer = change(items)
      if (!stored) keepDamagedCopy(this.#path)
      writeFileAtomically(this.#path, JSON.stringify([...foreign, ...items], null, 2))
      return answer
    })
  }

  /** null for a file that is there but cannot be used. */
  #load(): unknown[] | null {
    const file = readJsonFile(this.#path)
    if (file.ok) return Array.isArray(file.value) ? file.value : null
    return file.reason === 'missing' ? [] : null
  }
}
