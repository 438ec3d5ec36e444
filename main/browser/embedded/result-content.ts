/** What a model reads of an action's result. Pictures are shown to it: as text they would tell it nothing and fill its window. */
import { isRecord } from '../../../window-bridge/shapes.ts'
import { parseJson } from '../../parse-json.ts'
import type { BrowserToolResult } from './action-result.ts'

type TextPart = { type: 'text'; text: string }
type ImagePart = { type: 'image'; data: string; mimeType: string }
type Entry = Record<string, unknown>

/** Lists of which more than half is what the app keeps for itself. */
const SHORTENED: Record<string, (entry: Entry) => Entry> = {
  elements: withoutFingerprint,
  candidates: withoutFingerprint,
  results: ({ result, ...step }) => ({ ...step, result: isRecord(result) ? withoutRecords(result) : result }),
}

export function describeResult(result: BrowserToolResult): (TextPart | ImagePart)[] {
  const { rest, picture } = takePicture(result.data)
  const text =
    rest === undefined ? (picture ? '' : 'Action completed.') : typeof rest === 'string' ? rest : JSON.stringify(rest)
  const words = `${recentActions(result)}${text}${newPlace(result, text)}`
  return [...(words ? [{ type: 'text' as const, text: words }] : []), ...(picture ? [picture] : [])]
}

/** Where a click or a key has led. */
function newPlace({ observed_change: change, pageTitle, pageUrl }: BrowserToolResult, text: string): string {
  return change?.url_changed && pageUrl && !text.includes(pageUrl) ? `\nThe page is now: ${pageTitle} (${pageUrl})` : ''
}

/** What the agent did before, so that it sees when it goes in circles. */
export function recentActions({ recent_actions_summary: summary }: BrowserToolResult): string {
  return summary ? `[recent_actions]\n${summary}\n[/recent_actions]\n` : ''
}

function takePicture(data: BrowserToolResult['data']): { rest?: unknown; picture?: ImagePart } {
  const picture = toPicture(data)
  if (picture) return { picture }
  const record = typeof data === 'string' ? parseJson(data) : data
  if (!isRecord(record)) return { rest: data }
  const { screenshot, ...rest } = record
  const taken = toPicture(screenshot)
  const lists = Object.entries(SHORTENED).filter(([name]) => Array.isArray(rest[name]))
  if (!taken && lists.length === 0) return { rest: data }
  for (const [name, shorten] of lists) {
    rest[name] = (rest[name] as unknown[]).map((entry) => (isRecord(entry) ? shorten(entry) : entry))
  }
  return { rest, ...(taken && { picture: taken }) }
}

/** By it the app finds an element again. What is empty or false is half of a list, and says nothing. */
function withoutFingerprint({ fingerprint: _, ...element }: Entry): Entry {
  return Object.fromEntries(Object.entries(element).filter(([, value]) => value !== '' && value !== false))
}

/** Of a step in a batch. What was done before is told once, above them all. */
function withoutRecords({ target_fingerprint: _, debug: __, recent_actions_summary: ___, ...result }: Entry): Entry {
  return result
}

function toPicture(data: unknown): ImagePart | null {
  const [, mimeType, content] = (typeof data === 'string' && /^data:(image\/\w+);base64,(.+)$/.exec(data)) || []
  return mimeType && content ? { type: 'image', data: content, mimeType } : null
}
