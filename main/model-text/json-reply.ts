import { parseJson } from '../parse-json.ts'

/** What a model answers when it was asked for JSON, which many put into a code fence. Undefined when it is no JSON. */
export function parseJsonReply(text: string): unknown {
  const json = text
    .trim()
    .replace(/^```(?:json)?\s*/i, '')
    .replace(/```$/, '')
  return parseJson(json)
}
