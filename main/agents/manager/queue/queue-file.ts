import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { keepDamagedCopy } from '../../../files/damaged-copy.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'

type Dependencies = {
  /** null keeps the state in memory only. */
  agentDir: string | null
  name: string
  log: (message: string) => void
}

type Content = object | Uint8Array[]

/** Those that are to be written when all the runs are there which are just being asked for. */
let waiting: Map<QueueFile, () => Content> | undefined

/** For thousands of runs that `work` asks for at once. Written for each of them, the files would hold the app up for minutes. */
export function writeQueuesOnce(work: () => void): void {
  const files = new Map<QueueFile, () => Content>()
  waiting = files
  try {
    work()
  } finally {
    waiting = undefined
    for (const [file, getContent] of files) file.write(getContent)
  }
}

/**
 * A file that holds the state of an agent's runs. The state lives on in memory when it can't be written, and the next change
 * tries again. A damaged file reads as missing, but a copy of it stays; a deleted agent gets no folder back.
 */
export class QueueFile {
  readonly #dependencies: Dependencies
  #isDamaged = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  read(): unknown {
    const { agentDir, name } = this.#dependencies
    if (agentDir === null) return undefined
    const file = readJsonFile(join(agentDir, name))
    if (file.ok) return file.value
    this.#isDamaged = file.reason === 'unreadable'
    return undefined
  }

  /** Pieces are those of its text. */
  write(getContent: () => Content): void {
    if (waiting) return void waiting.set(this, getContent)
    const { agentDir, name, log } = this.#dependencies
    if (agentDir === null || !existsSync(agentDir)) return
    const path = join(agentDir, name)
    try {
      if (this.#isDamaged) keepDamagedCopy(path)
      this.#isDamaged = false
      const content = getContent()
      writeFileAtomically(path, Array.isArray(content) ? content : JSON.stringify(content, null, 2))
    } catch (error) {
      log(`[agent-queue] ${path} was not written: ${errorMessage(error)}`)
    }
  }
}
