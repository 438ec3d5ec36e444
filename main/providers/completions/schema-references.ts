import { isRecord, isText } from '../../../window-bridge/shapes.ts'

const MAX_REFERENCES = 100
/** Within each other. */
const MAX_DEPTH = 5

/**
 * A JSON schema with what its references lead to in their places: not everybody who reads it follows them. One that leads back
 * to itself, and one of too many, allows anything.
 */
export function withoutReferences(schema: unknown): unknown {
  let room = MAX_REFERENCES
  const replace = (part: unknown, within: string[]): unknown => {
    if (Array.isArray(part)) return part.map((each) => replace(each, within))
    if (!isRecord(part)) return part
    const { $ref: reference, ...rest } = part
    if (!isText(reference)) return replaceMembers(part, within)
    const isFollowed = !within.includes(reference) && within.length < MAX_DEPTH && room-- > 0
    const target = isFollowed && replace(findTarget(schema, reference), [...within, reference])
    return { ...(isRecord(target) && target), ...replaceMembers(rest, within) }
  }
  const replaceMembers = (part: object, within: string[]) =>
    Object.fromEntries(Object.entries(part).map(([name, member]) => [name, replace(member, within)]))

  if (!isRecord(schema)) return schema
  const { $defs: _, definitions: __, ...used } = schema
  return replace(used, [])
}

/** A schema without references that does not even say of which type a value is. */
export function allowsAnything(schema: object): boolean {
  return !['type', 'enum', 'anyOf', 'oneOf', 'allOf'].some((name) => name in schema)
}

/** `reference` is such as "#/$defs/Colour" or "#/properties/from". */
function findTarget(schema: unknown, reference: string): unknown {
  const names = reference.split('/').slice(1)
  return names
    .map((name) => name.replaceAll('~1', '/').replaceAll('~0', '~'))
    .reduce((part, name) => (part && Object.hasOwn(part, name) ? Reflect.get(Object(part), name) : undefined), schema)
}
