/** What models read of the answers of MCP tools. */
import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { settle } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseJson } from '../parse-json.ts'

export type McpPicture = { type: 'image'; data: string; mimeType?: unknown }

type ReadResult = {
  text: string
  /** The same as data where it is some: when a long list is shortened, something can then be left of each entry. */
  data: unknown
  pictures: McpPicture[]
}

export async function readMcpResult(result: unknown): Promise<ReadResult> {
  if (!isRecord(result))
    return { text: isText(result) ? result : `${JSON.stringify(result)}`, data: result, pictures: [] }
  const { content, structuredContent } = result
  const items = (Array.isArray(content) ? content : []).filter(isRecord)
  const others = items.filter((item) => !isPicture(item))
  const texts = (await Promise.all(others.map(readItem))).map((text) => text.trim()).filter(Boolean)
  const isRepeated = isRecord(structuredContent) && repeats(texts, structuredContent)
  if (structuredContent && !isRepeated) texts.push(JSON.stringify(structuredContent))
  const text = texts.join('\n\n')
  const values = texts.map(parseJson)
  const isData = values.every((value) => typeof value === 'object')
  return { text, data: isData ? values.flat() : text, pictures: items.filter(isPicture) }
}

async function readItem(item: Record<string, unknown>): Promise<string> {
  const { text, blob, data = blob, ...file } = isRecord(item['resource']) ? item['resource'] : item
  if (isText(text)) return text
  return JSON.stringify(isText(data) ? { ...file, ...(await keepFile(data, file)) } : file)
}

/** In base64, a document or a recording tells a model nothing, and costs as much as pages of text. */
async function keepFile(data: string, { uri, mimeType }: Record<string, unknown>) {
  const [ending = 'bin'] = /(?<=^\.)\w+$/.exec(extname(String(uri))) ?? /(?<=\/)\w+$/.exec(String(mimeType)) ?? []
  const path = join(tmpdir(), `tarvio-file-${randomUUID()}.${ending}`)
  const kept = await settle(writeFile(path, data, { encoding: 'base64', mode: 0o600 }))
  return kept.ok ? { savedAs: path } : { notSaved: kept.error }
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
