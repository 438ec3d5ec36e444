/** Reads what Telegram hands out as a message. Kinds that say nothing to a model, such as stickers, are left out. */
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import { type InboundFile, type InboundMessage, joinParts, markForwarded } from './connector.ts'

export type TelegramBot = { id: number; username: string }

const SECOND_MS = 1_000

const FILE_KINDS = [
  ['voice', 'audio'],
  ['audio', 'audio'],
  ['video', 'video'],
  ['video_note', 'video'],
  ['animation', 'video'],
  ['document', 'doc'],
] as const

/** Apps cut a text of more than 4,096 characters into several messages, mostly at the end of a line. */
const MIN_CUT_TEXT_LENGTH = 3_500
const MAX_BETWEEN_PARTS_MS = 2_000

/** By which pictures are known that were sent together. */
function albumOf(message: unknown): string | null {
  return isRecord(message) && isText(message.media_group_id) ? message.media_group_id : null
}

/** Whether the rest of what was sent may only be on its way. */
export function isFirstPart(message: unknown): boolean {
  return albumOf(message) !== null || (isRecord(message) && textOf(message).length >= MIN_CUT_TEXT_LENGTH)
}

/** An album is one message, with the text of whichever picture has one, and so is a long text. */
export function readTelegramMessages(messages: unknown[], bot: TelegramBot): InboundMessage[] {
  const albums = new Map<string, InboundMessage>()
  const longTexts = new Map<string, { first: InboundMessage; endsAt: number }>()
  return messages.flatMap((given) => {
    const message = readTelegramMessage(given, bot)
    if (!message) return []
    const album = albumOf(given)
    const { sentAt = 0, threadKey, person } = message
    const writer = `${threadKey} ${person.id}`
    const long = longTexts.get(writer)
    const before = album ? albums.get(album) : long && sentAt - long.endsAt <= MAX_BETWEEN_PARTS_MS && long.first
    const first = before && before.sourceId !== message.sourceId && before // or it was edited twice
    longTexts.delete(writer)
    if (!album && isFirstPart(given)) longTexts.set(writer, { first: first || message, endsAt: sentAt })
    if (!first) {
      if (album) albums.set(album, message)
      return [message]
    }
    first.parts ??= [{ sourceId: first.sourceId, text: first.text }]
    first.parts.push({ sourceId: message.sourceId, text: message.text })
    first.text = joinParts(first.parts)
    first.files.push(...message.files)
    if (first.group) first.group.isMentioned ||= message.group?.isMentioned === true
    return []
  })
}

function readTelegramMessage(message: unknown, bot: TelegramBot): InboundMessage | null {
  if (!isRecord(message) || !isNumber(message.message_id)) return null
  const { from, chat, message_id } = message
  if (!isRecord(from) || !isNumber(from.id) || from.is_bot === true) return null
  if (!isRecord(chat) || !isNumber(chat.id)) return null
  const text = textOf(message)
  const files = readFiles(message)
  if (!text && files.length === 0) return null
  const topic = message.is_topic_message === true && isNumber(message.message_thread_id) ? message.message_thread_id : 0
  const isGroup = chat.type !== 'private'
  return {
    sourceId: `${bot.id}/${message_id}`, // each bot counts anew, and the user may connect another one
    ...(isNumber(message.date) && { sentAt: message.date * SECOND_MS }),
    threadKey: topic ? `${chat.id}:${topic}` : String(chat.id),
    person: { id: String(from.id), name: nameOf(from) },
    group: isGroup
      ? {
          id: String(chat.id),
          name: isText(chat.title) ? chat.title : null,
          isMentioned: isMentioned(text, message.reply_to_message, bot),
        }
      : null,
    text: isForwarded(message) ? markForwarded(text) : text,
    ...readQuote(message),
    files,
  }
}

function textOf({ text, caption, venue, location, contact }: Record<string, unknown>): string {
  if (isRecord(location)) {
    const { title, address } = isRecord(venue) ? venue : {}
    return `Location: ${[title, address, location.latitude, location.longitude].filter(Boolean).join(', ')}`
  }
  if (isRecord(contact)) return `Contact: ${nameOf(contact) ?? ''}, ${contact.phone_number}`
  return [text, caption].filter(isText).join('')
}

/** From somebody else: it is not the person who asks for what stands there. */
function isForwarded({ forward_origin: origin, from }: Record<string, unknown>): boolean {
  if (!isRecord(origin)) return false
  return !isRecord(origin.sender_user) || !isRecord(from) || origin.sender_user.id !== from.id
}

/** The part that the person has marked, or else all of it. */
function readQuote({ quote, reply_to_message: message }: Record<string, unknown>): Pick<InboundMessage, 'repliedTo'> {
  const repliedTo = isRecord(quote) && isText(quote.text) ? quote.text : isRecord(message) ? textOf(message) : ''
  return repliedTo ? { repliedTo } : {}
}

function isMentioned(text: string, repliedTo: unknown, { id, username }: TelegramBot): boolean {
  if (isRecord(repliedTo) && isRecord(repliedTo.from) && repliedTo.from.id === id) return true
  const mentions: string[] = text.toLowerCase().match(/@\w+/g) ?? []
  return mentions.includes(`@${username.toLowerCase()}`)
}

function readFiles(message: Record<string, unknown>): InboundFile[] {
  if (Array.isArray(message.photo)) {
    const largest: unknown = message.photo.at(-1)
    return isRecord(largest) && isText(largest.file_id)
      ? [{ kind: 'image', mimeType: 'image/jpeg', reference: largest.file_id }]
      : []
  }
  for (const [field, kind] of FILE_KINDS) {
    const file = message[field]
    if (!isRecord(file) || !isText(file.file_id)) continue
    const { file_id: reference, file_name: filename, mime_type: mimeType } = file
    const isPicture = kind === 'doc' && isText(mimeType) && mimeType.startsWith('image/')
    return [
      {
        kind: isPicture ? 'image' : kind,
        reference,
        ...(isText(filename) && { filename }),
        ...(isText(mimeType) && { mimeType }),
      },
    ]
  }
  return []
}

function nameOf({ first_name, last_name, username }: Record<string, unknown>): string | null {
  const name = [first_name, last_name].filter(isText).join(' ').trim()
  return name || (isText(username) ? username : null)
}
