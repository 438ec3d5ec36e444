import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseWrittenJson } from './json-reply.ts'

/**
 * Undefined for what is no JSON object, such as text that was cut off. Some models write the object as a text once more, or
 * a null for no arguments.
 */
export function parseToolArguments(text: string): Record<string, unknown> | undefined {
  const value = parseWrittenJson(text)
  const args = isText(value) ? parseWrittenJson(value || '{}') : value
  return args === null ? {} : isRecord(args) ? args : undefined
}
