/*
 * Cuts a JSON schema of unknown shape down to types, properties, items, enums, alternatives and
 * descriptions. For each schema, alternatives win over an enum, and an enum over the declared
 * type. Nested schemas come back through convertPart to the same entry function, so the same cut
 * holds at every depth.
 */
import { isRecord, isText } from '../../../window-bridge/shapes.ts'

const SIMPLE_TYPES = ['string', 'number', 'integer', 'boolean', 'null']

/**
 * What of a server's schema every model service understands. Formats, bounds, defaults and references are left out: some
 * refuse a whole request for one that they don't know.
 */
export function jsonSchemaToToolParameters(schema: unknown): object {
  if (!isRecord(schema)) return { type: 'object', properties: {} }
  // An empty list is passed over, so a filled `anyOf` still counts beside an empty `oneOf`.
  const alternatives = [schema['oneOf'], schema['anyOf']].find((list) => Array.isArray(list) && list.length > 0)
  if (Array.isArray(alternatives)) {
    const converted = alternatives.map(convertPart)
    return converted.length === 1 ? converted[0]! : { anyOf: converted }
  }
  const values = readValues(schema['enum'])
  // ['a', null] arrives as ['a'] and gets type string; ['a', 3] has two types, so none is named.
  // With no values left, the schema's own type decides.
  const [type, otherType] = new Set(values.map((value) => typeof value))
  if (type) return { ...(!otherType && { type }), enum: values }
  return { ...convertType(schema), ...(isFilledText(schema['description']) && { description: schema['description'] }) }
}

function convertType(schema: Record<string, unknown>): object {
  const { type, items, properties, required } = schema
  // What may be missing often has two types, such as "string" and "null".
  if (Array.isArray(type) && type.length > 0) {
    // Each type keeps the rest of the schema, so ["array", "null"] still has its items.
    const converted = type.map((each) => convertType({ ...schema, type: each }))
    return converted.length === 1 ? converted[0]! : { anyOf: converted }
  }
  if (SIMPLE_TYPES.includes(type as string)) return { type }
  if (type === 'array') return { type, items: isRecord(items) ? convertPart(items) : {} }
  if (!isRecord(properties)) return { type: 'object', properties: {} }
  // A required name without a property of its own is dropped.
  const names = Array.isArray(required)
    ? required.filter((name) => isText(name) && Object.hasOwn(properties, name))
    : []
  return {
    type: 'object',
    properties: Object.fromEntries(Object.entries(properties).map(([name, part]) => [name, convertPart(part)])),
    ...(names.length > 0 && { required: names }),
  }
}

function convertPart(part: unknown): object {
  return jsonSchemaToToolParameters(isRecord(part) ? part : {})
}

function readValues(values: unknown): unknown[] {
  return Array.isArray(values) ? values.filter((value) => ['string', 'number', 'boolean'].includes(typeof value)) : []
}

function isFilledText(value: unknown): boolean {
  return isText(value) && value.trim() !== ''
}
