import { isRecord } from '../../../../window-bridge/shapes.ts'
import { parseJson } from '../../../parse-json.ts'
import { jsonSchemaToToolParameters } from '../../../providers/completions/plain-parameters.ts'

const FIELD_NAME = /^\w{1,64}$/
const TYPES: unknown[] = ['string', 'number', 'integer', 'boolean', 'array', 'object']

/** What a model is told of the arguments of a tool that an agent has written, from the JSON schema beside its code. */
export function readToolParameters(params: string): object {
  const given = parseJson(params)
  const schema = isRecord(given) ? given : {}
  // Some models leave out what stands around the fields, or make up types, which no argument would fit.
  const fields = Object.entries(isRecord(schema.properties) ? schema.properties : schema).filter(
    ([name, field]) => FIELD_NAME.test(name) && isRecord(field) && TYPES.includes(field.type),
  )
  return jsonSchemaToToolParameters({ properties: Object.fromEntries(fields), required: schema.required })
}
