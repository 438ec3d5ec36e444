import { Tensor } from '@huggingface/transformers'

/** What a model has answered, as an orb can read it. */
export function toPlainJson(value: unknown): unknown {
  if (value instanceof Tensor) {
    const { type, dims, data, size } = value // it has no members of its own, but finds them when it is asked
    return toPlainJson({ type, dims, data, size })
  }
  if (ArrayBuffer.isView(value)) return Array.from(value as unknown as Iterable<number | bigint>, Number)
  if (Array.isArray(value)) return value.map(toPlainJson)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, toPlainJson(field)]))
}
