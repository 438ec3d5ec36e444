/** A phone opens a file by the type that comes with it, whatever its name says. */
import { extname } from 'node:path'
import type { AnyMediaMessageContent } from 'baileys'
import type { OutgoingFile } from './connector.ts'

/** What WhatsApp plays in the chat. */
const AUDIO_TYPES: Record<string, string> = {
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.ogg': 'audio/ogg; codecs=opus',
  '.opus': 'audio/ogg; codecs=opus',
}
/**
 * The spread lets an MP3 that cannot go as a recording still carry its proper type as a document.
 */
const DOCUMENT_TYPES: Record<string, string> = {
  ...AUDIO_TYPES,
  '.wav': 'audio/wav',
  '.pdf': 'application/pdf',
  '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  '.xlsx': 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  '.pptx': 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  '.txt': 'text/plain',
  '.md': 'text/plain',
  '.csv': 'text/csv',
  '.html': 'text/html',
  '.json': 'application/json',
  '.zip': 'application/zip',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.mp4': 'video/mp4',
}

/**
 * The kind decides first and the name's ending second. Audio goes as a recording only without a
 * caption and with an ending in AUDIO_TYPES, or else as a document: 'note.mp3' is sent as
 * audio/mpeg to play, 'note.wav' as a document of type audio/wav.
 */
export function whatsAppFile({ kind, name, caption, bytes }: OutgoingFile): AnyMediaMessageContent {
  const data = Buffer.from(bytes)
  // In lower case, as the tables' keys are: 'Plan.PDF' gives '.pdf'.
  const ending = extname(name).toLowerCase()
  if (kind === 'image') return { image: data, caption }
  if (kind === 'video') return { video: data, caption }
  // A recording shows no caption.
  if (kind === 'audio' && !caption && Object.hasOwn(AUDIO_TYPES, ending)) {
    return { audio: data, mimetype: AUDIO_TYPES[ending]! }
  }
  // A name without an ending, such as 'README', gives '' here, which the table does not have, so
  // it goes as application/octet-stream.
  const mimetype = Object.hasOwn(DOCUMENT_TYPES, ending) ? DOCUMENT_TYPES[ending]! : 'application/octet-stream'
  return { document: data, fileName: name, mimetype, caption }
}
