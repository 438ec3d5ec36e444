/** Models write lists, numbers and flags as text, and null for what they leave out: "false" would count as a yes. */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseJson } from '../parse-json.ts'

/** The arguments of a tool call in the types that its schema names, as far as they can be read so. */
export function readMeantArguments(args: Record<string, unknown>, parameters: object): Record<string, unknown> {
  const { properties } = parameters as { properties?: unknown }
  const schemas = isRecord(properties) ? properties : {}
  const read = Object.entries(args).flatMap(([name, value]) => {
    const types = Object.hasOwn(schemas, name) ? typesOf(schemas[name]) : []
    if (types.length === 0) return [[name, value]]
    if (value === null && !types.includes('null')) return []
    if (!isText(value) || types.includes('string')) return [[name, value]]
    return value.trim() ? [[name, readText(value, types)]] : []
  })
  return Object.fromEntries(read)
}

function typesOf(schema: unknown): unknown[] {
  if (!isRecord(schema)) return []
  const { type, anyOf, oneOf } = schema
  if (type !== undefined) return [type].flat()
  return [anyOf, oneOf].flatMap((branches) => (Array.isArray(branches) ? branches.flatMap(typesOf) : []))
}

function readText(text: string, types: unknown[]): unknown {
  const value = parseJson(/^\s*(true|false)\s*$/i.test(text) ? text.toLowerCase() : text)
  const type = Array.isArray(value) ? 'array' : typeof value
  const isMeant = types.includes(type) || (type === 'number' && types.includes('integer'))
  return isMeant && value !== null ? value : text
}
