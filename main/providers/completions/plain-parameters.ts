import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { allowsAnything, withoutReferences } from './schema-references.ts'

const SIMPLE_TYPES = ['string', 'number', 'integer', 'boolean', 'null']

/**
 * What of a server's schema every model service understands. Formats, bounds and defaults are left out: some refuse a whole
 * request for one that they don't know.
 */
export function jsonSchemaToToolParameters(schema: unknown): object {
  const parameters = convertPart(withoutReferences(schema))
  return allowsAnything(parameters) ? { ...parameters, type: 'object', properties: {} } : parameters
}

function convertPart(schema: unknown): object {
  if (!isRecord(schema)) return {}
  const { description } = schema
  return { ...convertKind(schema), ...(isText(description) && description.trim() && { description }) }
}

function convertKind(schema: Record<string, unknown>): object {
  const { oneOf, anyOf, allOf, properties } = schema
  const alternatives = [oneOf, anyOf, allOf].find((list) => Array.isArray(list) && list.length > 0)
  // Beside properties, they mostly say which of those belong together.
  if (Array.isArray(alternatives) && !isRecord(properties)) {
    const converted = alternatives.map(convertPart)
    return converted.length === 1 ? converted[0]! : { anyOf: converted }
  }
  const values = readValues(schema['enum'] ?? [schema['const']])
  const [type, otherType] = new Set(values.map((value) => typeof value))
  return type ? { ...(!otherType && { type }), enum: values } : convertType(schema)
}

function convertType(schema: Record<string, unknown>): object {
  const { type, items, properties, required } = schema
  // What may be missing often has two types, such as "string" and "null".
  if (Array.isArray(type) && type.length > 0) {
    const converted = type.map((each) => convertType({ ...schema, type: each }))
    return converted.length === 1 ? converted[0]! : { anyOf: converted }
  }
  if (SIMPLE_TYPES.includes(type as string)) return { type }
  if (type === 'array') return { type, items: isRecord(items) ? convertPart(items) : {} }
  if (!isRecord(properties)) return type === 'object' ? { type, properties: {} } : {}
  const names = Array.isArray(required)
    ? required.filter((name) => isText(name) && Object.hasOwn(properties, name))
    : []
  return {
    type: 'object',
    properties: Object.fromEntries(Object.entries(properties).map(([name, part]) => [name, convertPart(part)])),
    ...(names.length > 0 && { required: names }),
  }
}

function readValues(values: unknown): unknown[] {
  return Array.isArray(values) ? values.filter((value) => ['string', 'number', 'boolean'].includes(typeof value)) : []
}
