/**
 * Agents ask Gmail itself. It answers the texts of mails in base64, after thousands of characters of signatures, and wants them
 * so; no model reads or writes that without mistakes.
 */
import { looksBinary } from '../../../window-bridge/binary-text.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { encodingOf } from '../../../window-bridge/text-encoding.ts'
import { extractTextOfBytes } from '../../files/document-text.ts'
import { withoutGaps } from '../../model-text/html-text.ts'
import { parseToolArguments } from '../../model-text/tool-arguments.ts'
import { parseJson } from '../../parse-json.ts'
import { listAttachments, readMailBody } from './mail-body.ts'
import { completeMailText } from './mail-text.ts'
import { recordOf, recordsOf, textOf } from './tool-arguments.ts'

const GMAIL = /^https:\/\/(?:gmail|www)\.googleapis\.com\/gmail\//
const READ_HEADERS = /^(?:from|to|cc|bcc|reply-to|subject|date|message-id|in-reply-to|references|list-unsubscribe)$/i

export function isGmailAddress(url: string): boolean {
  return GMAIL.test(url)
}

/** Gmail's answer with each mail, or the file of one, as a person reads it. */
export async function withReadableMails(answer: string): Promise<string> {
  const data = parseJson(answer)
  if (isRecord(data) && isText(data.data)) return JSON.stringify({ ...data, data: await readAttachment(data.data) })
  return data === undefined ? answer : JSON.stringify(readable(data))
}

/** A request to Gmail with the mail in it as Gmail wants it. One that is encoded stays. */
export function withEncodedMail(body: string): string {
  const request = parseToolArguments(body)
  if (!request) return body
  const encode = (mail: Record<string, unknown>) => {
    const text = textOf(mail.raw)
    return text.includes(':') ? { ...mail, raw: Buffer.from(completeMailText(text)).toString('base64url') } : mail
  }
  const { message } = request // of a draft
  return JSON.stringify(isRecord(message) ? { ...request, message: encode(message) } : encode(request))
}

function readable(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(readable)
  if (!isRecord(value)) return value
  const { payload, ...rest } = value
  const others = Object.fromEntries(Object.entries(rest).map(([name, part]) => [name, readable(part)]))
  return isRecord(payload) ? { ...others, ...describeMail(payload) } : others
}

async function readAttachment(data: string): Promise<string> {
  const text = await extractTextOfBytes(Buffer.from(data, 'base64url')).catch(() => null)
  return text?.trim() || readEncodedFile(data)
}

/** In base64, one picture would use up an agent's budget of a day. */
export function readEncodedFile(data: string): string {
  const bytes = Buffer.from(data, 'base64url')
  if (looksBinary(bytes)) return '(This file holds no plain text, so it cannot be read with this tool.)'
  return new TextDecoder(encodingOf(bytes)).decode(bytes)
}

function describeMail(payload: Record<string, unknown>) {
  const headers = recordsOf(payload.headers).filter(({ name }) => READ_HEADERS.test(textOf(name)))
  const attachments = listAttachments(payload).map(({ filename, mimeType, body }) => {
    const { size, attachmentId } = recordOf(body)
    return { filename, mimeType, size, attachmentId }
  })
  const text = withoutGaps(readMailBody(payload))
  return {
    headers: Object.fromEntries(headers.map(({ name, value }) => [textOf(name), value])),
    ...(text && { text }),
    ...(attachments.length > 0 && { attachments }),
  }
}
