/**
 * Gives a value the form in which it crosses to a page: records, lists, plain values and byte buffers. Electron alone would
 * keep undefined fields, which then overwrite defaults where records are merged, and would refuse a record with a function.
 */
export function toPlainData(value: unknown): unknown {
  if (typeof value === 'function') return undefined
  if (typeof value !== 'object' || value === null) return value
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return value
  if (Array.isArray(value)) return value.map(toPlainData)
  if ('toJSON' in value && typeof value.toJSON === 'function') return value.toJSON()
  const fields = Object.entries(value).map(([name, field]) => [name, toPlainData(field)] as const)
  return Object.fromEntries(fields.filter(([, field]) => field !== undefined))
}
