/** What models read of the answers of MCP tools. */
import { isDeepStrictEqual } from 'node:util'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseJson } from '../parse-json.ts'

export type McpPicture = { type: 'image'; data: string; mimeType?: unknown }

type ReadResult = {
  text: string
  /** The same as data where it is some: when a long list is shortened, something can then be left of each entry. */
  data: unknown
  pictures: McpPicture[]
}

export function readMcpResult(result: unknown): ReadResult {
  if (!isRecord(result))
    return { text: isText(result) ? result : `${JSON.stringify(result)}`, data: result, pictures: [] }
  const { content, structuredContent } = result
  const items = (Array.isArray(content) ? content : []).filter(isRecord)
  const others = items.filter((item) => !isPicture(item))
  const texts = others.map((item) => readItem(item).trim()).filter(Boolean)
  const isRepeated = isRecord(structuredContent) && repeats(texts, structuredContent)
  if (structuredContent && !isRepeated) texts.push(JSON.stringify(structuredContent))
  const text = texts.join('\n\n')
  const values = texts.map(parseJson)
  const isData = values.every((value) => typeof value === 'object')
  return { text, data: isData ? values.flat() : text, pictures: items.filter(isPicture) }
}

/** In base64, a recording or a file tells a model nothing, and costs as much as pages of text. */
function readItem({ data: _data, ...item }: Record<string, unknown>): string {
  const { text, resource } = item
  if (isText(text)) return text
  if (!isRecord(resource)) return JSON.stringify(item)
  return isText(resource['text']) ? resource['text'] : JSON.stringify({ ...resource, blob: '[left out]' })
}

function isPicture(item: Record<string, unknown>): item is McpPicture {
  return item['type'] === 'image' && isText(item['data']) && item['data'] !== ''
}

/** Most servers say everything twice: as data, and for older clients as text, in Python with a text for each entry of a list. */
function repeats(texts: string[], data: Record<string, unknown>): boolean {
  const told = Object.keys(data).join() === 'result' ? data['result'] : data
  return isDeepStrictEqual(
    texts.flatMap((text) => parseJson(text) ?? text),
    [told].flat(),
  )
}
