/** Slack's way of writing a message. */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import type { InboundFile, InboundMessage } from './connector.ts'
import { SINGLE_STARS, writeServiceMarkup } from './service-markup.ts'

const SECOND_MS = 1_000

/** Null for what is no message of a person: the bot's own answers come back as events, too. */
export function readSlackMessage(payload: unknown, botId: string): InboundMessage | null {
  if (!isRecord(payload) || !isRecord(payload.event)) return null
  const { event } = payload
  const { subtype, channel, channel_type, message, previous_message } = event
  // The inner message is read like a fresh one, but the channel is taken from the event around it.
  // Without that, readEvent could find no channel and would return null.
  const read = (message: unknown) =>
    isRecord(message) ? readEvent({ ...message, channel, channel_type }, payload.team_id, botId) : null
  if (subtype === 'message_changed') return changed(read(message), 'edited')
  // A deletion is read from previous_message, so the result still holds the text that was there.
  if (subtype === 'message_deleted') return changed(read(previous_message), 'deleted')
  return readEvent(event, payload.team_id, botId)
}

function changed(message: InboundMessage | null, change: 'edited' | 'deleted'): InboundMessage | null {
  return message && { ...message, change }
}

function readEvent(event: Record<string, unknown>, workspaceId: unknown, botId: string): InboundMessage | null {
  const { type, subtype, channel, channel_type, user, bot_id, ts, thread_ts, text, files } = event
  if (type !== 'message' && type !== 'app_mention') return null
  // A message with files has a subtype of its own and must pass; other subtypes are dropped here,
  // after the two kinds of change have been unwrapped above.
  if (subtype !== undefined && subtype !== 'file_share') return null
  if (bot_id !== undefined || user === botId) return null
  if (!isText(user) || !isText(channel) || !isText(ts)) return null
  const isDirect = channel_type === 'im'
  const written = isText(text) ? text : ''
  const mention = `<@${botId}>`
  // Outside a direct chat, a message without a thread becomes the root of one: channel C1 with ts
  // 5.1 gives the key C1:5.1, which SlackConnector.send splits at the colon to answer in that
  // thread. A direct message without a thread has the bare channel as its key.
  const thread = isText(thread_ts) ? thread_ts : isDirect ? null : ts
  return {
    // A mention in a public channel is told twice, both times with this time.
    sourceId: ts,
    sentAt: Number(ts) * SECOND_MS,
    threadKey: thread ? `${channel}:${thread}` : channel,
    person: { id: user, name: null },
    group: isDirect ? null : { id: channel, name: null, isMentioned: written.includes(mention) },
    ...(isText(workspaceId) && { workspaceId }),
    text: unescapeSlackText(written.replaceAll(mention, '').trim()),
    files: Array.isArray(files) ? files.filter(isRecord).map(readFile) : [],
  }
}

/** Without tags, or an answer could call everybody in the channel. */
export function writeSlackText(text: string): string {
  return writeServiceMarkup(text, { ...SINGLE_STARS, readsTags: true })
}

function unescapeSlackText(text: string): string {
  // The ampersand comes last: a typed &lt; arrives as &amp;lt; and must end as &lt; again, not as
  // a bare bracket.
  return text.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&')
}

function readFile({ name, mimetype }: Record<string, unknown>): InboundFile {
  const kinds = { image: 'image', audio: 'audio', video: 'video' } as const
  // The part before the slash decides: image/png gives image, while application/pdf or a missing
  // type falls back to doc. Object.hasOwn keeps inherited names such as constructor from counting
  // as kinds.
  const start = isText(mimetype) ? mimetype.split('/', 1)[0]! : ''
  return {
    kind: Object.hasOwn(kinds, start) ? kinds[start as keyof typeof kinds] : 'doc',
    ...(isText(name) && { filename: name }),
    ...(isText(mimetype) && { mimeType: mimetype }),
  }
}
