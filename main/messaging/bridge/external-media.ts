/** Makes of the files of a message what models can take in: pictures, transcripts and the text of documents. */
import { readFile } from 'node:fs/promises'
import { basename, extname, resolve, sep } from 'node:path'
import type { ChatDocumentAttachment, ChatImageAttachment } from '../../../window-bridge/chat.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { PickedPaths } from '../../app/picked-paths.ts'
import type { DocumentTexts } from '../../attachments/document-texts.ts'
import { requireRegularFile } from '../../files/regular-file.ts'
import { isMediaFailure } from '../../media/media-result.ts'
import type { MediaServices } from '../../media/media-services.ts'
import type { CreditTracker } from '../../providers/usage/credit-tracker.ts'
import type { ExternalMediaItem } from '../daemon-contract.ts'

/**
 * Keys are lower case and keep their dot, as the lookup produces them. JPEG has no entry because
 * it is what the fallback gives.
 */
const IMAGE_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.heic': 'image/heic',
  '.heif': 'image/heif',
}

export type PreparedExternalMedia = {
  /**
   * The whole list as it came, with the files that were left out, so that a note can still be
   * written on each.
   */
  media: ExternalMediaItem[]
  imageAttachments: ChatImageAttachment[]
  documentAttachments: ChatDocumentAttachment[]
  /**
   * Keyed by the item object itself, not by its path. A lookup finds a transcript only with the
   * same objects that `media` holds; a copy of an item would miss.
   */
  transcripts: Map<ExternalMediaItem, string>
}

type Dependencies = {
  media: Pick<MediaServices, 'canMake'> & { transcription: Pick<MediaServices['transcription'], 'transcribeAudio'> }
  creditTracker: Pick<CreditTracker, 'beginCall'>
  documentTexts: Pick<DocumentTexts, 'extractFileText'>
  pickedPaths: Pick<PickedPaths, 'grantPickedPath'>
  /** Where the messaging daemon puts what it downloads. */
  locateDownloads: () => string
  log: (message: string) => void
}

type ReadableItem = ExternalMediaItem & { filePath: string }

/** A file that can't be used is left out, and the text still tells of it. */
export async function prepareExternalMedia(
  media: ExternalMediaItem[],
  dependencies: Dependencies,
): Promise<PreparedExternalMedia> {
  const prepared: PreparedExternalMedia = {
    media,
    imageAttachments: [],
    documentAttachments: [],
    transcripts: new Map(),
  }
  // The separator at the end keeps a neighbour such as `downloads-old` from passing as the folder
  // itself. As resolved paths are compared with this text, the folder must be given as an
  // absolute, normalized path.
  const folder = `${dependencies.locateDownloads()}${sep}`
  // `resolve` folds `..` before the comparison, so `/d/downloads/../key.png` is judged as
  // `/d/key.png` and dropped. An item without a path is dropped too.
  const isReadable = (item: ExternalMediaItem): item is ReadableItem =>
    item.filePath !== undefined && resolve(item.filePath).startsWith(folder)
  // Asked once for the whole message, and not at all when it has no files.
  const canTranscribe = media.length > 0 && dependencies.media.canMake('transcription')
  // One file after another, so attachments keep the order of the message. A kind without a branch
  // below, such as video, adds nothing here and is only told of in the text.
  for (const item of media.filter(isReadable)) {
    // Inside the loop, so a file that fails costs only itself and the next ones are still read.
    try {
      if (item.kind === 'image') prepared.imageAttachments.push(await readImage(item))
      if (item.kind === 'audio' && canTranscribe) {
        const transcript = await transcribe(item, dependencies)
        // An empty transcript is not kept, and the note on the file then gives its path instead.
        if (transcript) prepared.transcripts.set(item, transcript)
      }
      if (item.kind === 'doc') {
        const document = await readDocument(item, dependencies)
        if (document) prepared.documentAttachments.push(document)
      }
    } catch (error) {
      dependencies.log(`[external-bridge] a file could not be read: ${errorMessage(error)}`)
    }
  }
  return prepared
}

/**
 * Goes by the ending alone, in any case: `CAT.PNG` gives `image/png`, while `photo.jpg` or a name
 * without an ending gives `image/jpeg`.
 */
export function guessImageMimeType(path: string): string {
  return IMAGE_TYPES[extname(path).toLowerCase()] ?? 'image/jpeg'
}

async function readImage({ filename, filePath, mimeType }: ReadableItem): Promise<ChatImageAttachment> {
  // Comes before the read, so that a path it rejects is never loaded into memory. The error ends
  // in the catch of the loop.
  await requireRegularFile(filePath)
  const data = (await readFile(filePath)).toString('base64')
  return {
    name: filename || basename(filePath),
    dataUrl: `data:${mimeType || guessImageMimeType(filePath)};base64,${data}`,
  }
}

async function transcribe({ filePath }: ReadableItem, { media, creditTracker, log }: Dependencies): Promise<string> {
  // Begun before the request and recorded only after a success, so a failed transcription books no
  // cost. A failure is logged and becomes an empty text, which the caller treats as no transcript.
  const record = creditTracker.beginCall()
  const result = await media.transcription.transcribeAudio({ audioPath: filePath })
  if (!isMediaFailure(result)) {
    const { text, model, providerId, costUsd } = result
    record({ feature: 'stt', model, providerId, costUsdOverride: costUsd })
    return text.trim()
  }
  log(`[external-bridge] a voice note could not be transcribed: ${result.error}`)
  return ''
}

async function readDocument(
  { filename, filePath, mimeType }: ReadableItem,
  { pickedPaths, documentTexts }: Dependencies,
): Promise<ChatDocumentAttachment | null> {
  pickedPaths.grantPickedPath(filePath) // the user's own people have sent it
  const extractedText = await documentTexts.extractFileText(filePath)
  // Without readable text there is nothing to attach, and the model has only the path in the note
  // to go by.
  if (!extractedText?.trim()) return null
  return { name: filename || basename(filePath), mimeType: mimeType ?? '', extractedText }
}
