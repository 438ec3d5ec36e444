/** Pictures of recorded steps. They are fetched one after the other, and those that were looked at last are kept. */
const MAX_KEPT = 200

type Load = (file: string) => Promise<string | null>
type Wish = { file: string; resolve: (picture: string | null) => void }

export class ReplayPictures {
  readonly #load: Load
  readonly #kept = new Map<string, string>()
  readonly #wishes: Wish[] = []
  #isLoading = false

  constructor(load: Load) {
    this.#load = load
  }

  /** `isNext`: the user looks at it now. null when it can't be had. */
  get(file: string, isNext = false): Promise<string | null> {
    const kept = this.#kept.get(file)
    if (kept) {
      this.#keep(file, kept)
      return Promise.resolve(kept)
    }
    const { promise, resolve } = Promise.withResolvers<string | null>()
    if (isNext) this.#wishes.unshift({ file, resolve })
    else this.#wishes.push({ file, resolve })
    void this.#loadAll()
    return promise
  }

  async #loadAll() {
    if (this.#isLoading) return
    this.#isLoading = true
    for (let wish = this.#wishes.shift(); wish; wish = this.#wishes.shift()) {
      const { file, resolve } = wish
      const picture = this.#kept.get(file) ?? (await this.#load(file).catch(() => null))
      if (picture) this.#keep(file, picture)
      resolve(picture)
    }
    this.#isLoading = false
  }

  #keep(file: string, picture: string) {
    this.#kept.delete(file)
    this.#kept.set(file, picture)
    const [oldest] = this.#kept.keys()
    if (this.#kept.size > MAX_KEPT && oldest) this.#kept.delete(oldest)
  }
}
