/** What an agent does about a message of a channel, as a model answers it. */
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { parseJsonReply } from '../../model-text/json-reply.ts'
import { CHANNEL_REACTION_PALETTE } from './reaction-palette.ts'

export type ClassifierDecision =
  | { decision: 'respond'; reason: string }
  | { decision: 'ignore'; reason: string }
  | { decision: 'react'; emoji: string; targetMessageId?: string; reason: string }

/** Null for what is no decision. Text around the JSON does no harm. */
export function parseClassifierDecision(text: string): ClassifierDecision | null {
  const answer = parseJsonReply(text, isRecord)
  if (!answer || !isText(answer['reason'])) return null
  const { emoji, targetMessageId } = answer
  const decision = isText(answer['decision']) && answer['decision'].toLowerCase() // the choices are explained in capitals
  const reason = answer['reason'].trim()
  if (!reason) return null
  if (decision === 'respond' || decision === 'ignore') return { decision, reason }
  if (decision !== 'react' || !isText(emoji) || !CHANNEL_REACTION_PALETTE.includes(emoji)) return null
  const target = isText(targetMessageId) ? targetMessageId.trim() : ''
  return { decision, emoji, ...(target && { targetMessageId: target }), reason }
}
