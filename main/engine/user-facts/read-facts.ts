import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { parseJsonReply, parseListReply } from '../../model-text/json-reply.ts'

export type UserFact = { key: string; value: string }

const KEY = /^[a-z]+:[a-z0-9-]{1,60}$/
const MIN_VALUE_LENGTH = 10
export const MAX_FACT_LENGTH = 500

/** The usable facts of a model's reply. */
export function readFacts(reply: string): UserFact[] {
  const answer = parseJsonReply(reply, isRecord)
  const items = answer ? answer.memories : parseListReply(reply)
  if (!Array.isArray(items)) return []
  return items.flatMap((item: unknown): UserFact[] => {
    const { key, value } = isRecord(item) ? item : {}
    const name = isText(key) ? key.trim().toLowerCase().replaceAll('_', '-') : '' // so many models write keys
    const fact = { key: name, value: isText(value) ? value.trim() : '' }
    return KEY.test(fact.key) && isSentence(fact.value) ? [fact] : []
  })
}

/** Models also answer settings and constants, which say nothing about the user. Some scripts have no spaces. */
function isSentence(value: string): boolean {
  return value.length >= MIN_VALUE_LENGTH && value.length <= MAX_FACT_LENGTH && /\s|\P{ASCII}/u.test(value)
}
