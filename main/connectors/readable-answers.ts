/**
 * What some services answer, as a person reads it. Notion, Slack and Google Docs put a dozen remarks around each sentence, most on
 * its looks: of a page or a channel, a model would get no more than the beginning.
 */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseJson } from '../parse-json.ts'
import { isGmailAddress, withReadableMails } from './google/readable-mails.ts'

const WORDY_HOSTS = ['api.notion.com', 'slack.com', 'docs.googleapis.com']
/** In Google Docs. */
const LOOKS = ['textStyle', 'documentStyle', 'namedStyles']

/** Whether the answer gets much shorter. */
export function isWordy(url: string): boolean {
  return isGmailAddress(url) || WORDY_HOSTS.includes(URL.parse(url)?.hostname ?? '')
}

export function withReadableAnswer(url: string, answer: string): string {
  if (isGmailAddress(url)) return withReadableMails(answer)
  return isWordy(url) && parseJson(answer) !== undefined ? JSON.stringify(JSON.parse(answer, toPlain)) : answer
}

/** Called for the innermost values first. */
function toPlain(name: string, value: unknown): unknown {
  if (LOOKS.includes(name)) return undefined
  if (name === 'paragraphStyle' && isRecord(value)) return value.namedStyleType // tells the headings
  if (Array.isArray(value) && value.length > 0) {
    if (value.every((piece) => isRecord(piece) && isText(piece.plain_text))) return value.map(writePiece).join('')
    if (value.every((piece) => isRecord(piece) && isRecord(piece.textRun))) {
      return value.map(({ textRun }) => textRun.content).join('')
    }
  }
  if (!isRecord(value)) return value
  // Typed by a person in Slack: its text says all. Those of programs may have none.
  if (value.client_msg_id) return { ...value, client_msg_id: undefined, blocks: undefined }
  if (value.object !== 'block' || !isText(value.type)) return value
  const { id, type, has_children } = value
  return { id, ...(has_children === true && { has_children }), type, [type]: value[type] }
}

function writePiece({ plain_text: text, href }: Record<string, unknown>) {
  return href ? `[${text}](${href})` : text
}
