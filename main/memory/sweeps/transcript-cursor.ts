import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

/** How far the transcript of an agent has been turned into notes. It stands in two small files beside the transcript. */
export class TranscriptCursor {
  readonly #agentDir: string
  readonly #cursor: string
  /** What a look led to nothing at: the size that the transcript had, and where the next look begins. */
  readonly #fruitless: string

  constructor(agentDir: string) {
    this.#agentDir = agentDir
    this.#cursor = join(agentDir, '.distill-cursor')
    this.#fruitless = join(agentDir, '.distill-fruitless')
  }

  /** Null when there is nothing new to look at. */
  findStart(size: number): number | null {
    const [fruitlessSize, resumeAt = 0] = readNumbers(this.#fruitless)
    const start = Math.max(readNumbers(this.#cursor)[0] ?? 0, resumeAt)
    if (size === fruitlessSize || size === start) return null
    if (start <= size) return start
    this.advance(0) // a shorter transcript is another one
    return 0
  }

  /** A note was made of what stands before this place. */
  advance(cursorEnd: number): void {
    this.#write(this.#cursor, `${cursorEnd}`)
    rmSync(this.#fruitless, { force: true })
  }

  /** The same look would lead to nothing again, and may have been paid for. It waits for a transcript of another size. */
  wait(size: number, resumeAt: number): void {
    this.#write(this.#fruitless, `${size} ${resumeAt}`)
  }

  /** Of an agent that was deleted meanwhile, nothing is to come back. */
  #write(path: string, text: string) {
    if (existsSync(this.#agentDir)) writeFileAtomically(path, text)
  }
}

/** None when the file is missing or says something else. */
function readNumbers(path: string): number[] {
  try {
    const text = readFileSync(path, 'utf8').trim()
    return /^\d{1,15}( \d{1,15})?$/.test(text) ? text.split(' ').map(Number) : []
  } catch {
    return []
  }
}
