/** What models find worth remembering, as they answer when asked for a list of facts in JSON. */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { cutText } from '../cut-text.ts'
import { parseListReply } from '../model-text/json-reply.ts'
import { withoutThoughts } from '../model-text/without-thoughts.ts'
import { SEARCH_EXCLUDED_TAGS } from './memory-tags.ts'

const MAX_KEY_LENGTH = 100
const MAX_VALUE_LENGTH = 500
const MAX_TAGS = 5

export type DreamFact = { key: string; value: string; tags?: string[] }

/** Null when the answer holds no list. */
export function parseDreamFacts(reply: string): DreamFact[] | null {
  return parseListReply(withoutThoughts(reply))?.flatMap((item) => readFact(item) ?? []) ?? null
}

function readFact(item: unknown): DreamFact | null {
  if (!isRecord(item) || !isText(item.key) || !isText(item.value)) return null
  const key = cutText(item.key.replace(/[\s[\]|]+/g, ' ').trim(), MAX_KEY_LENGTH) // others link to it with [[key]]
  const value = cutText(item.value, MAX_VALUE_LENGTH)
  if (!key || !value.trim()) return null
  return Array.isArray(item.tags) ? { key, value, tags: readTags(item.tags) } : { key, value }
}

/** A model's word must not hide the memory from the search. */
function readTags(tags: unknown[]): string[] {
  const words = tags.filter(isText).map((tag) => tag.replace(/[\s,]+/g, ' ').trim())
  return words.filter((tag) => tag && !SEARCH_EXCLUDED_TAGS.some((hidden) => tag.includes(hidden))).slice(0, MAX_TAGS)
}
