import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { cutText } from '../../cut-text.ts'
import { parseJson } from '../../parse-json.ts'

const MAX_WORDS = 200
const MAX_SUMMARY_LENGTH = 4_000
const MAX_TITLE_LENGTH = 200

export type DistilledNote = { title: string; summary: string }

/** Null when the model found nothing worth keeping, or did not answer as it was asked to. */
export function parseDistillReply(text: string): DistilledNote | null {
  const fenced = /```(?:json)?([\s\S]*?)```/i.exec(text)?.[1]
  for (const part of [fenced ?? '', text]) {
    const note = readNote(extractJsonObject(part))
    if (note) return note
  }
  return null
}

function readNote(json: string | null): DistilledNote | null {
  const answer = parseJson(json ?? '')
  if (!isRecord(answer) || !isText(answer.title) || !isText(answer.summary)) return null
  const title = cutText(answer.title.replace(/\s+/g, ' ').trim(), MAX_TITLE_LENGTH)
  const summary = cutText(capWords(answer.summary.trim()), MAX_SUMMARY_LENGTH)
  if (!title || !summary || !Array.isArray(answer.wikilinks)) return null
  return { title, summary }
}

/** The first one in the text; null when none ends. */
function extractJsonObject(text: string): string | null {
  const start = text.indexOf('{')
  let depth = 0
  let inString = false
  for (let at = start; at !== -1 && at < text.length; at++) {
    const character = text[at]
    if (character === '\\') at++
    else if (character === '"') inString = !inString
    else if (inString) continue
    else if (character === '{') depth++
    else if (character === '}' && --depth === 0) return text.slice(start, at + 1)
  }
  return null
}

function capWords(text: string): string {
  const words = text.split(/\s+/)
  return words.length > MAX_WORDS ? words.slice(0, MAX_WORDS).join(' ') : text
}
