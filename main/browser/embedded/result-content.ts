/** What a model reads of an action's result. Pictures are shown to it: as text they would tell it nothing and fill its window. */
import { isRecord } from '../../../window-bridge/shapes.ts'
import { parseJson } from '../../parse-json.ts'
import type { BrowserToolResult } from './action-result.ts'

type TextPart = { type: 'text'; text: string }
type ImagePart = { type: 'image'; data: string; mimeType: string }

export function describeResult(result: BrowserToolResult): (TextPart | ImagePart)[] {
  const { rest, picture } = takePicture(result.data)
  const text =
    rest === undefined ? (picture ? '' : 'Action completed.') : typeof rest === 'string' ? rest : JSON.stringify(rest)
  const words = `${recentActions(result)}${text}`
  return [...(words ? [{ type: 'text' as const, text: words }] : []), ...(picture ? [picture] : [])]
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
  const lists = ['elements', 'candidates'].filter((name) => Array.isArray(rest[name]))
  if (!taken && lists.length === 0) return { rest: data }
  for (const name of lists) rest[name] = (rest[name] as object[]).map(withoutFingerprint)
  return { rest, ...(taken && { picture: taken }) }
}

/** By it the app finds an element again. It is more than half of what there is to read of a page. */
function withoutFingerprint(element: object): object {
  return { ...element, fingerprint: undefined }
}

function toPicture(data: unknown): ImagePart | null {
  const [, mimeType, content] = (typeof data === 'string' && /^data:(image\/\w+);base64,(.+)$/.exec(data)) || []
  return mimeType && content ? { type: 'image', data: content, mimeType } : null
}
