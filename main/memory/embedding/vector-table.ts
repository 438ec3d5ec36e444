import { cosineSimilarity, dotProduct } from './vectors.ts'

export type Match = { row: number; similarity: number }

/** Vectors lie side by side in blocks, so that a growing table is never copied. */
const VECTORS_IN_BLOCK = 64

/** Vectors of one length, each under the number of its row. */
export class VectorTable {
  readonly #length: number
  readonly #blocks: Float32Array[] = []
  readonly #rows: number[] = []
  /** One divided by the length of the vector, 0 for a zero vector. */
  readonly #scales: number[] = []
  readonly #placeOfRow = new Map<number, number>()

  constructor(length: number) {
    this.#length = length
  }

  has(row: number): boolean {
    return this.#placeOfRow.has(row)
  }

  add(row: number, vector: Float32Array): void {
    const place = this.#rows.length
    if (place % VECTORS_IN_BLOCK === 0) this.#blocks.push(new Float32Array(VECTORS_IN_BLOCK * this.#length))
    this.#vectorAt(place).set(vector)
    this.#rows.push(row)
    this.#scales.push(scaleOf(vector))
    this.#placeOfRow.set(row, place)
  }

  /** The last vector takes the place of the removed one. */
  remove(row: number): void {
    const place = this.#placeOfRow.get(row)
    if (place === undefined) return
    const last = this.#rows.length - 1
    const lastRow = this.#rows[last]!
    this.#vectorAt(place).set(this.#vectorAt(last))
    this.#rows[place] = lastRow
    this.#scales[place] = this.#scales[last]!
    this.#placeOfRow.set(lastRow, place)
    this.#placeOfRow.delete(row)
    this.#rows.pop()
    this.#scales.pop()
    if (last % VECTORS_IN_BLOCK === 0) this.#blocks.pop()
  }

  keepOnly(rows: ReadonlySet<number>): void {
    for (const row of [...this.#rows]) if (!rows.has(row)) this.remove(row)
  }

  similarity(row: number, vector: Float32Array): number {
    const place = this.#placeOfRow.get(row)
    return place === undefined ? 0 : cosineSimilarity(vector, this.#vectorAt(place))
  }

  /** At most `count`, the best first; the earlier row of two equals. */
  nearest(vector: Float32Array, leastSimilarity: number, count: number): Match[] {
    const best = new BestMatches(leastSimilarity, count)
    if (vector.length !== this.#length) {
      for (const [place, row] of this.#rows.entries()) best.offer(row, cosineSimilarity(vector, this.#vectorAt(place)))
      return best.list()
    }
    const scale = scaleOf(vector)
    for (const [number, block] of this.#blocks.entries()) {
      const first = number * VECTORS_IN_BLOCK
      const end = Math.min(this.#rows.length - first, VECTORS_IN_BLOCK)
      for (let index = 0; index < end; index++) {
        const product = dotProduct(vector, block, index * vector.length)
        best.offer(this.#rows[first + index]!, product * scale * this.#scales[first + index]!)
      }
    }
    return best.list()
  }

  #vectorAt(place: number): Float32Array {
    const start = (place % VECTORS_IN_BLOCK) * this.#length
    return this.#blocks[Math.floor(place / VECTORS_IN_BLOCK)]!.subarray(start, start + this.#length)
  }
}

/** Collects twice as many as wanted before it sorts, so that most candidates cost one comparison. */
class BestMatches {
  readonly #count: number
  #least: number
  #matches: Match[] = []

  constructor(least: number, count: number) {
    this.#least = least
    this.#count = count
  }

  offer(row: number, similarity: number) {
    if (!(similarity >= this.#least)) return
    this.#matches.push({ row, similarity })
    if (this.#matches.length < this.#count * 2) return
    this.#matches = this.list()
    this.#least = this.#matches.at(-1)!.similarity
  }

  list(): Match[] {
    return this.#matches.sort((a, b) => b.similarity - a.similarity || a.row - b.row).slice(0, this.#count)
  }
}

function scaleOf(vector: Float32Array): number {
  const norm = Math.sqrt(dotProduct(vector, vector))
  return norm === 0 ? 0 : 1 / norm
}
