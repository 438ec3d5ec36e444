/** Checks whether a value that came from another process has the shape that its type promises. */
export type Check<Value> = (value: unknown) => value is Value

export const isText: Check<string> = (value) => typeof value === 'string'
/**
 * NaN and the infinities pass too, since their `typeof` is also 'number'; `isTime` refuses them.
 */
export const isNumber: Check<number> = (value) => typeof value === 'number'
/** Milliseconds since the epoch, as far as a date can hold them. */
export const isTime: Check<number> = (value): value is number =>
  isNumber(value) && !Number.isNaN(new Date(value).getTime())
export const isBoolean: Check<boolean> = (value) => typeof value === 'boolean'
/**
 * `typeof` says 'object' for null and for arrays as well, so both are excluded by hand.
 */
export const isRecord: Check<Record<string, unknown>> = (value): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/**
 * The `const` parameter keeps literals: `oneOf('a', 'b')` checks for `'a' | 'b'`, not for
 * `string`. Objects match by identity only.
 */
export function oneOf<const Value>(...values: readonly Value[]): Check<Value> {
  return (value): value is Value => values.includes(value as Value)
}

export function either<First, Second>(isFirst: Check<First>, isSecond: Check<Second>): Check<First | Second> {
  return (value): value is First | Second => isFirst(value) || isSecond(value)
}

export const orNull = <Value>(check: Check<Value>) => either(check, oneOf(null))
/**
 * A missing field reads as undefined, so within `recordOf` this accepts a field that is left out.
 * It refuses null; wrap it around `orNull` where both may come.
 */
export const orAbsent = <Value>(check: Check<Value>) => either(check, oneOf(undefined))

export function listOf<Item>(isItem: Check<Item>): Check<Item[]> {
  return (value): value is Item[] => Array.isArray(value) && value.every(isItem)
}

/**
 * An empty record passes, even where `Key` is a fixed set: the entries present are checked, not
 * whether some are lacking.
 */
export function mapOf<Key extends string, Item>(isKey: Check<Key>, isItem: Check<Item>): Check<Record<Key, Item>> {
  return (value): value is Record<Key, Item> =>
    isRecord(value) && Object.entries(value).every(([key, item]) => isKey(key) && isItem(item))
}

/** Fields beyond those named are let through. */
export function recordOf<Shape extends object>(
  fields: {
    /**
     * The `-?` demands a check for optional fields too, so none can be forgotten.
     */
    [Field in keyof Shape]-?: Check<Shape[Field]>
  },
): Check<Shape> {
  const checks = Object.entries<Check<unknown>>(fields)
  return (value): value is Shape => isRecord(value) && checks.every(([field, check]) => check(value[field]))
}
