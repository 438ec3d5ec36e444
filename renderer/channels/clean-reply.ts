import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { cleanAgentText } from './transcript-messages.ts'

/** What an agent's run has answered, as the chat shows it. */
export function cleanReply(answer: unknown): string {
  const { output, result } = isRecord(answer) ? answer : {}
  const raw = [answer, output, result].find((text) => isText(text) && text !== '')
  return isText(raw) ? cleanAgentText(raw) : ''
}
