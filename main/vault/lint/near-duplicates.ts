import { cosineSimilarity, dotProduct } from '../../memory/index.ts'

export type SimilarPair<Item> = { a: Item; b: Item; similarity: number }

/** So much of two vectors mostly shows already that they are far apart. */
const HEAD_LENGTH = 64

/**
 * The pairs whose vectors are at least so similar: the most similar first, and the earlier of two equals. Every pair is
 * compared, which takes seconds for ten thousand vectors, but no more pairs are held than asked for.
 */
export function findNearDuplicates<Item>(
  vectors: { item: Item; vector: Float32Array }[],
  leastSimilarity: number,
  most: number,
): SimilarPair<Item>[] {
  const measured = vectors.map(measure)
  const best: SimilarPair<Item>[] = []
  let least = leastSimilarity
  for (const [index, a] of measured.entries()) {
    for (let other = index + 1; other < measured.length; other++) {
      const b = measured[other]!
      const similarity = similarityAbove(least, a, b)
      const isAmongBest = best.length < most ? similarity >= least : similarity > least
      if (!isAmongBest) continue
      const place = best.findLastIndex((pair) => pair.similarity >= similarity) + 1
      best.splice(place, 0, { a: a.item, b: b.item, similarity })
      if (best.length > most) best.pop()
      if (best.length === most) least = best.at(-1)!.similarity
    }
  }
  return best
}

type Measured<Item> = ReturnType<typeof measure<Item>>

function measure<Item>({ item, vector }: { item: Item; vector: Float32Array }) {
  const head = vector.subarray(0, HEAD_LENGTH)
  const tail = vector.subarray(HEAD_LENGTH)
  const tailSquares = dotProduct(tail, tail)
  const squares = dotProduct(head, head) + tailSquares
  return { item, vector, head, tail, tailLength: Math.sqrt(tailSquares), length: Math.sqrt(squares), squares }
}

/** The cosine similarity, or -1 where the heads show that it cannot reach `least`, however alike the tails are. */
function similarityAbove(least: number, a: Measured<unknown>, b: Measured<unknown>): number {
  if (a.vector.length !== b.vector.length) return cosineSimilarity(a.vector, b.vector)
  const ofHeads = dotProduct(a.head, b.head)
  if (ofHeads + a.tailLength * b.tailLength < least * a.length * b.length) return -1
  return (ofHeads + dotProduct(a.tail, b.tail)) / Math.sqrt(a.squares * b.squares)
}
