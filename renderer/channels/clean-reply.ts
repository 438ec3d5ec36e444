import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { stripAttachMarkers } from './transcript-messages.ts'

/** Agents note what they have learnt at the end of a run, and sometimes tell of it. The rest of such an answer is for nobody. */
const REFLECTIONS = [/Recorded reflection via the \*{0,2}reflect\*{0,2} tool:/i, /Got it — I recorded a reflection/i]

/** What an agent's run has answered, as the chat shows it. */
export function cleanReply(answer: unknown): string {
  const { output, result } = isRecord(answer) ? answer : {}
  const raw = [answer, output, result].find((text) => isText(text) && text !== '')
  const text = isText(raw) ? raw : ''
  const ends = REFLECTIONS.map((reflection) => text.search(reflection)).filter((index) => index !== -1)
  return stripAttachMarkers(text.slice(0, Math.min(text.length, ...ends)))
}
