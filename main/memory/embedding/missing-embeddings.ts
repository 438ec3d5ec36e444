import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Knows whether memories of a folder may lack their embedding: while one is being made, and for good when a crash, the end
 * of the app or a missing model has kept it away. A file beside them says so to the next start.
 */
export class MissingEmbeddings {
  readonly #flag: string
  #inTheMaking = 0
  #any: boolean

  constructor(folder: string) {
    this.#flag = join(folder, '.embeddings-missing')
    this.#any = existsSync(this.#flag)
  }

  get any(): boolean {
    return this.#any
  }

  /** Each call is followed by one of `stored` or `missed`, unless the process ends before. */
  begin(): void {
    if (this.#inTheMaking === 0 && !this.#any) writeFileSync(this.#flag, '')
    this.#inTheMaking++
  }

  stored(): void {
    this.#inTheMaking--
    this.#updateFlag()
  }

  missed(): void {
    this.#inTheMaking--
    this.#any = true
  }

  /** Somebody has gone through all memories and made what was missing. */
  caughtUp(): void {
    this.#any = false
    this.#updateFlag()
  }

  #updateFlag() {
    if (this.#inTheMaking === 0 && !this.#any) rmSync(this.#flag, { force: true })
  }
}
