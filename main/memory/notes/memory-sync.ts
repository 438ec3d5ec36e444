/** Tells whoever copies notes to the cloud about each one that is written or deleted. */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { MemorySyncRecord } from '../../../window-bridge/memory.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isText, mapOf } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { redactMemorySecrets } from '../../redact-secrets.ts'
import type { MemoryNote } from './structured-memory.ts'

const KINDS = { feedback: 'preference', user: 'episode', project: 'note', reference: 'fact' } as const
const isIdMap = mapOf(isText, isText)

type Dependencies = { now: () => number; log: (message: string) => void }

export class MemorySync {
  readonly #dependencies: Dependencies
  #hook: ((record: MemorySyncRecord) => void) | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Without a receiver, records are dropped. */
  setMemorySyncHook(run: (record: MemorySyncRecord) => void): void {
    this.#hook = run
  }

  noteSaved(folder: string, { filename, name, description, type, content }: MemoryNote): void {
    this.#attempt(() => {
      const ids = readIds(folder)
      const id = ids[filename] ?? randomUUID()
      if (!ids[filename]) writeIds(folder, { ...ids, [filename]: id })
      const now = this.#dependencies.now()
      this.#hook?.({
        memory_id: id,
        kind: KINDS[type],
        content: redactMemorySecrets(content),
        metadata: { filename, name: redactMemorySecrets(name), description: redactMemorySecrets(description), type },
        created_at: now,
        updated_at: now,
      })
    })
  }

  noteDeleted(folder: string, filename: string): void {
    this.#attempt(() => {
      const { [filename]: id, ...others } = readIds(folder)
      if (!id) return
      writeIds(folder, others)
      this.#announceDeletion(filename, id)
    })
  }

  /** Before the folder goes, with all its notes. */
  folderDeleted(folder: string): void {
    this.#attempt(() => {
      for (const [filename, id] of Object.entries(readIds(folder))) this.#announceDeletion(filename, id)
    })
  }

  #announceDeletion(filename: string, id: string) {
    const now = this.#dependencies.now()
    const times = { created_at: now, updated_at: now, deleted_at: now }
    this.#hook?.({ memory_id: id, kind: 'note', content: '', metadata: { filename }, ...times })
  }

  /** The note itself is safe by now. */
  #attempt(run: () => void) {
    try {
      run()
    } catch (error) {
      this.#dependencies.log(`[memory-sync] note not announced: ${errorMessage(error)}`)
    }
  }
}

/** Which note is which for the cloud, also after it was written again. */
function readIds(folder: string): Record<string, string> {
  const file = readJsonFile(idFile(folder))
  return file.ok && isIdMap(file.value) ? file.value : {}
}

function writeIds(folder: string, ids: Record<string, string>) {
  writeFileAtomically(idFile(folder), JSON.stringify(ids))
}

function idFile(folder: string): string {
  return join(folder, '.sync-ids.json')
}
