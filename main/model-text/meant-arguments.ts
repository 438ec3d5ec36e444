/**
 * Reads the arguments of a tool call as its schema means them. Models write lists, numbers and flags as text, where "false" would
 * count as a yes, a text of digits as a number, and null or an empty text for what they leave out. They also take a name or a
 * choice from their instructions, which spell some in another way: `channelId` for `channel_id`, SUPPORT for "support".
 */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseJson } from '../parse-json.ts'

/** What can't be read so stays as it was written. */
export function readMeantArguments(args: Record<string, unknown>, parameters: object): Record<string, unknown> {
  const { properties } = parameters as { properties?: unknown }
  const schemas = isRecord(properties) ? properties : {}
  const read = Object.entries(args).flatMap(([written, given]) => {
    const name = findName(written, args, schemas)
    const schema = Object.hasOwn(schemas, name) ? schemas[name] : undefined
    const types = typesOf(schema)
    if (types.length === 0) return [[name, given]]
    const value = isOnlyText(types) && ['number', 'boolean'].includes(typeof given) ? String(given) : given
    if (value === null && !types.includes('null')) return []
    if (!isText(value)) return [[name, value]]
    if (types.includes('string')) {
      const choices = choicesOf(schema)
      const isLeftOut = value === '' && choices.length > 0 && !choices.includes('')
      return isLeftOut ? [] : [[name, readChoice(value, choices)]]
    }
    return value.trim() ? [[name, readText(value, types)]] : []
  })
  return Object.fromEntries(read)
}

function findName(written: string, args: object, schemas: object): string {
  if (Object.hasOwn(schemas, written)) return written
  const meant = Object.keys(schemas).find((name) => withoutSpelling(name) === withoutSpelling(written))
  return meant && !Object.hasOwn(args, meant) ? meant : written
}

function isOnlyText(types: unknown[]): boolean {
  return types.includes('string') && types.every((type) => type === 'string' || type === 'null')
}

/** Empty where any text will do. */
function choicesOf(schema: unknown): string[] {
  return isRecord(schema) && Array.isArray(schema['enum']) ? schema['enum'].filter(isText) : []
}

function readChoice(text: string, choices: string[]): string {
  if (choices.includes(text)) return text
  return choices.find((choice) => withoutSpelling(choice) === withoutSpelling(text)) ?? text
}

const withoutSpelling = (word: string) => word.replace(/[\s_-]/g, '').toLowerCase()

function typesOf(schema: unknown): unknown[] {
  if (!isRecord(schema)) return []
  const { type, anyOf, oneOf, nullable, enum: choices } = schema
  const mayBeNull = nullable === true || (Array.isArray(choices) && choices.includes(null))
  if (type !== undefined) return [type, mayBeNull ? 'null' : []].flat()
  return [anyOf, oneOf].flatMap((branches) => (Array.isArray(branches) ? branches.flatMap(typesOf) : []))
}

function readText(text: string, types: unknown[]): unknown {
  const value = parseJson(/^\s*(true|false)\s*$/i.test(text) ? text.toLowerCase() : text)
  const type = Array.isArray(value) ? 'array' : typeof value
  const isMeant = types.includes(type) || (type === 'number' && types.includes('integer'))
  const isExact = typeof value !== 'number' || Math.abs(value) <= Number.MAX_SAFE_INTEGER // longer ids would change
  if (isMeant && isExact && value !== null) return value
  const isOnlyEntry = types.includes('array') && value !== null && !text.includes(',')
  return isOnlyEntry ? [text] : text
}
