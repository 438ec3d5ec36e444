/**
 * What a model is told of the arguments of a tool that an agent has written, from the JSON schema beside its code. Only what all
 * services understand is passed on: they refuse a whole request for one schema that they don't.
 */
import { isRecord, isText, listOf } from '../../../../window-bridge/shapes.ts'
import { parseJson } from '../../../parse-json.ts'

const FIELD_NAME = /^\w{1,64}$/
const PLAIN_TYPES = ['string', 'number', 'integer', 'boolean']
const isTextList = listOf(isText)

export function readToolParameters(params: string): object {
  return readObject(parseJson(params)) ?? { type: 'object', properties: {} }
}

/** null without any field. Some models leave out what stands around the fields. */
function readObject(schema: unknown): object | null {
  if (!isRecord(schema)) return null
  const given = isRecord(schema.properties) ? schema.properties : schema
  const fields = Object.entries(given).flatMap(([name, value]) => {
    const field = FIELD_NAME.test(name) ? readField(value) : null
    return field ? [[name, field] as const] : []
  })
  const required = isTextList(schema.required)
    ? schema.required.filter((name) => fields.some(([own]) => own === name))
    : []
  return fields.length > 0 ? { type: 'object', properties: Object.fromEntries(fields), required } : null
}

function readField(schema: unknown): object | null {
  if (!isRecord(schema)) return null
  const { type, description, enum: values, items } = schema
  const about = isText(description) ? { description } : {}
  if (type === 'object') {
    const object = readObject(schema)
    return object && { ...object, ...about }
  }
  if (type === 'array') return { type, items: readField(items) ?? { type: 'string' }, ...about }
  if (!isText(type) || !PLAIN_TYPES.includes(type)) return null
  return { type, ...(type === 'string' && isTextList(values) && values.length > 0 && { enum: values }), ...about }
}
