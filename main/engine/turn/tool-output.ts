/** Takes apart what a tool answered: what the model reads, and what is shown. */
import type { ToolAttachment } from '../../../window-bridge/chat.ts'
import { isRecord, isText, oneOf, orAbsent, recordOf } from '../../../window-bridge/shapes.ts'
import { markCut } from '../../cut-text.ts'

const SHORTER_TEXTS = [4_000, 2_000, 1_000, 500, 300]
const MIN_TEXT_LENGTH = 150

const isAttachment = recordOf<ToolAttachment>({
  type: oneOf('image', 'audio', 'video'),
  name: isText,
  mimeType: isText,
  dataUrl: isText,
  path: orAbsent(isText),
})

export type SeparatedOutput = { text: unknown; screenshot?: string; attachments: ToolAttachment[] }

export function separatePictures(output: unknown): SeparatedOutput {
  if (!isRecord(output)) return { text: output, attachments: [] }
  const { __screenshot_dataUrl: screenshot, __image_attachments: files, ...text } = output
  const attachments = Array.isArray(files) ? files.filter(isAttachment) : []
  const mcp = separateMcpImages(text['content'])
  return {
    text: mcp ? { ...text, content: mcp.content } : text,
    screenshot: isText(screenshot) && screenshot ? screenshot : undefined,
    attachments: [...attachments, ...(mcp?.images ?? [])],
  }
}

/** The content of an MCP result with a line of text in the place of each picture; null when there is none. */
function separateMcpImages(content: unknown) {
  if (!Array.isArray(content)) return null
  const images: ToolAttachment[] = []
  const texts = content.map((item: unknown) => {
    if (isRecord(item) && item['type'] === 'image' && isText(item['data']) && item['data']) {
      const mimeType = isText(item['mimeType']) && item['mimeType'] ? item['mimeType'] : 'image/png'
      const number = images.length + 1
      const name = `mcp-image-${number}.${extensionOf(mimeType)}`
      images.push({ type: 'image', name, mimeType, dataUrl: `data:${mimeType};base64,${item['data']}` })
      return { type: 'text', text: `[image #${number} attached — ${mimeType}]` }
    }
    if (isRecord(item) && item['type'] === 'text') return { type: 'text', text: item['text'] ?? '' }
    return { type: 'text', text: JSON.stringify(item) }
  })
  return images.length > 0 ? { content: texts, images } : null
}

function extensionOf(mimeType: string): string {
  if (mimeType.includes('png')) return 'png'
  if (mimeType.includes('jpeg') || mimeType.includes('jpg')) return 'jpg'
  return mimeType.includes('webp') ? 'webp' : 'bin'
}

/**
 * As JSON. What is longer than `room` will be cut at its end, and of a list of mails only the first two would be left: there each
 * text gives up a part instead, as far as that is enough.
 */
export function toFittingJson(output: unknown, room: number): string {
  const whole = JSON.stringify(output) ?? 'null'
  if (whole.length <= room) return whole
  const data: unknown = JSON.parse(whole)
  const withTexts = (length: number) => JSON.stringify(shortenInLists(data, length))
  const shortest = withTexts(MIN_TEXT_LENGTH)
  if (shortest.length > room) return shortest // of many megabytes, each further try would hold up all windows
  for (const length of SHORTER_TEXTS) {
    const shorter = withTexts(length)
    if (shorter.length <= room) return shorter
  }
  return shortest
}

function shortenInLists(value: unknown, length: number, isInList = false): unknown {
  if (isText(value)) return isInList ? markCut(value, length) : value
  if (Array.isArray(value)) return value.map((item) => shortenInLists(item, length, isInList || value.length > 1))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, shortenInLists(part, length, isInList)]))
}

/** Every text in the output, each for itself: in JSON, an escaped line break would join the words around it. */
export function textsIn(value: unknown): string[] {
  if (isText(value)) return [value]
  if (typeof value !== 'object' || value === null) return []
  return Object.values(value).flatMap(textsIn)
}
