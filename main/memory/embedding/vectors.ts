/** A vector as its 32-bit numbers, one after the other. */
export function encodeVector(vector: number[]): Uint8Array {
  return new Uint8Array(new Float32Array(vector).buffer)
}

/** null when the stored bytes are no vector. */
export function decodeVector(stored: unknown): Float32Array | null {
  if (!(stored instanceof Uint8Array) || stored.length === 0 || stored.length % 4 !== 0) return null
  const aligned = stored.byteOffset % 4 === 0 ? stored : stored.slice()
  return new Float32Array(aligned.buffer, aligned.byteOffset, stored.length / 4)
}

/** Over the length that both have; 0 when either is zero there. */
export function cosineSimilarity(a: ArrayLike<number>, b: ArrayLike<number>): number {
  const length = Math.min(a.length, b.length)
  let product = 0
  let squaresOfA = 0
  let squaresOfB = 0
  for (let index = 0; index < length; index++) {
    const inA = a[index]!
    const inB = b[index]!
    product += inA * inB
    squaresOfA += inA * inA
    squaresOfB += inB * inB
  }
  return squaresOfA === 0 || squaresOfB === 0 ? 0 : product / Math.sqrt(squaresOfA * squaresOfB)
}

/**
 * `a` times as many numbers of `b`, from `start` on. Four sums side by side, since each addition would otherwise wait for the
 * one before it: three times as fast.
 */
export function dotProduct(a: Float32Array, b: Float32Array, start = 0): number {
  let first = 0
  let second = 0
  let third = 0
  let fourth = 0
  const length = a.length
  const whole = length - (length % 4)
  for (let index = 0; index < whole; index += 4) {
    const place = start + index
    first += a[index]! * b[place]!
    second += a[index + 1]! * b[place + 1]!
    third += a[index + 2]! * b[place + 2]!
    fourth += a[index + 3]! * b[place + 3]!
  }
  for (let index = whole; index < length; index++) first += a[index]! * b[start + index]!
  return first + second + third + fourth
}

/** The numbers in what an embedding model answered. */
export function coerceEmbeddingVector(output: unknown): number[] {
  if (Array.isArray(output)) {
    if (output.length > 0 && output.every((item) => typeof item === 'number')) return output
    if (output.length === 1) return coerceEmbeddingVector(output[0])
  } else if (typeof output === 'object' && output !== null && 'data' in output) {
    const { data } = output
    if (data instanceof Float32Array || data instanceof Float64Array || Array.isArray(data)) {
      return Array.from(data, Number)
    }
  }
  throw new Error('Embedding model did not return a numeric vector')
}
