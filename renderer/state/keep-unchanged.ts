/** Lists come anew from the main process all the time. What has not changed stays the same object, and is not drawn again. */
export function keepUnchanged<Item extends { id: string }>(shown: readonly Item[], next: Item[]): Item[] {
  const known = new Map(shown.map((item) => [item.id, item]))
  const kept = next.map((item) => {
    const earlier = known.get(item.id)
    return earlier && isSame(earlier, item) ? earlier : item
  })
  const isUnchanged = kept.length === shown.length && kept.every((item, index) => item === shown[index])
  return isUnchanged ? (shown as Item[]) : kept
}

function isSame(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  const [keys, otherKeys] = [Object.keys(one), Object.keys(other)]
  return (
    keys.length === otherKeys.length &&
    keys.every((key) => isSame((one as Record<string, unknown>)[key], (other as Record<string, unknown>)[key]))
  )
}

/** The same for what is made of such lists: each part that is as before stays the same object. */
export function keepUnchangedParts<Value>(shown: Value, next: Value): Value {
  if (Object.is(shown, next) || !isObject(shown) || !isObject(next)) return next
  const parts = Object.entries(next).map(([key, part]) => [key, keepUnchangedParts(shown[key], part)] as const)
  const isUnchanged = parts.length === Object.keys(shown).length && parts.every(([key, part]) => part === shown[key])
  if (isUnchanged) return shown
  return (Array.isArray(next) ? parts.map(([, part]) => part) : Object.fromEntries(parts)) as Value
}

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null
