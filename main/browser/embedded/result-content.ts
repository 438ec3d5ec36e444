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
  if (!isRecord(record) || !toPicture(record['screenshot'])) return { rest: data }
  const { screenshot, ...rest } = record
  return { rest, picture: toPicture(screenshot)! }
}

function toPicture(data: unknown): ImagePart | null {
  const [, mimeType, content] = (typeof data === 'string' && /^data:(image\/\w+);base64,(.+)$/.exec(data)) || []
  return mimeType && content ? { type: 'image', data: content, mimeType } : null
}
