import { isRecord, isText } from '../../window-bridge/shapes.ts'

/** Most services answer with a text. Mistral's models that reason answer with a list, in which their thoughts stand too. */
export function splitContent(content: unknown): { text: string; thought: string } {
  if (!Array.isArray(content)) return { text: isText(content) ? content : '', thought: '' }
  const parts = content.filter(isRecord)
  const texts = parts.filter(({ type }) => type === 'text')
  return { text: joinTexts(texts), thought: joinTexts(parts.flatMap(({ thinking }) => thinking)) }
}

function joinTexts(parts: unknown[]): string {
  return parts.map((part) => (isRecord(part) && isText(part.text) ? part.text : '')).join('')
}
